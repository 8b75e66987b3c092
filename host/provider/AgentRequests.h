#pragma once

#include "core/records/provider/ProviderRecord.h"
#include "host/session/TurnTracker.h"

// What the host keeps of the requests that agents make, the same for all agent programs.
namespace korvo::host {

// Names a request in the store. An agent numbers its requests anew in each run, so its turn belongs to the name;
// questions that the host asks itself keep theirs.
AttentionKey requestDigest(const StoredDigest& turn, std::string_view nativeSession, std::string_view request);

// The request id of a question that the host asks itself: "a:" and 64 hexadecimal digits.
std::string asyncQuestionId(const StoredDigest& digest);

// Whether the agent waits for the answer, and whether the question outlives its turn. Only Codex says so.
bool isBlockingQuestion(const ProviderRecord& record);
bool isFollowupQuestion(const ProviderRecord& record);

// The agent took the host's own request for malformed.
bool isMalformedRequestError(const ProviderRecord& record);

// A turn under way waits as long as one of its requests does.
void refreshTurnActivity(TurnTracker& tracker);

struct RequestDecision {
    RequestOutcome outcome{}; // approved, denied or answered
    std::string_view policy;  // "policy rules", when no person decided
    bool local = false;       // on this computer
    std::optional<std::string_view> device;
    std::optional<std::string_view> answer;
    std::optional<std::string_view> reason; // of a denial
};

// How the request ended, for the clients. They read only so much of answer and name; more is cut.
void fillApprovalOutcome(ProviderRecord& record, const RequestDecision& decision);

} // namespace korvo::host
