#pragma once

#include "core/SessionTarget.h"
#include "core/records/provider/ProviderRecord.h"
#include "host/session/StoredDigest.h"

#include <string>

namespace korvo {
class Store;
}

// The questions and approvals that agents ask for, as rows of `provider_requests`.
namespace korvo::host {

enum class RequestState : std::uint8_t {
    Pending,
    Uncertain, // an answer may have reached the agent
    Handled,
    Cancelled,
    Refused, // by the host; the agent is still to be told when there is a `decision`
};

constexpr auto names(Enumeration<RequestState>)
{
    using enum RequestState;
    return enumeration<RequestState>({{"pending", Pending},
                                      {"uncertain", Uncertain},
                                      {"handled", Handled},
                                      {"cancelled", Cancelled},
                                      {"refused", Refused}});
}

// From where a request can be approved.
enum class Approvable : std::uint8_t {
    Nowhere = 0,    // nobody could see what they would approve
    InSession = 1,  // where its whole input is shown
    FromOutside = 2 // also from a notification: the summary is all there is to see
};

struct StoredRequest {
    std::string kind; // "approval", "question", "status" or "refusal"
    std::string input;
    RequestState state{};
    std::string tool;
    std::string parent;
    std::string turn;
    std::string command; // that answers it
    std::string decision;
    std::optional<CommandRisk> risk;
    Approvable approvable{};
    std::string summary;
    std::string riskAction;
    std::string actionName;
};

// What is said of an approval's risk when no reason was kept.
inline constexpr std::string_view unknownRiskReason = "The original host review reason is unavailable.";

// `CorruptStorage` for a row that makes no sense.
Result<std::optional<StoredRequest>> readProviderRequest(Store& store, const core::SessionTarget& session,
                                                         std::string_view id);

// Names the request in the person's list and in the turn's tracker. Requests of sub-agents may outlive the turn in which
// they were made, and keep their name.
AttentionKey attentionKeyOf(const StoredRequest& request, std::string_view conversation, std::string_view id);

enum class RequestRecording : std::uint8_t {
    NoRequest, // the record asks for nothing, and nothing was written
    Recorded,
    Repeated, // it's stored already: the agent says it again
};

// Stores a request once, to be called within a write transaction. `turn` stands in when the record names none.
// `ProviderRequestConflict` when another request has this id, `InvalidIdentifier` for one without an id,
// `ResponseTooLarge`.
Result<RequestRecording> recordProviderRequestItem(Store& store, const core::SessionTarget& session,
                                                   ProviderRecord& record, std::string_view turn);

// The same for a request that the host refused as soon as it read it, whatever the record's kind. The record loses its
// request id, since nobody is to answer it.
Result<RequestRecording> recordRefusedRequest(Store& store, const core::SessionTarget& session, ProviderRecord& record,
                                              std::string_view turn);

} // namespace korvo::host
