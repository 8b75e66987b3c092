#pragma once

#include "base/JsonRecord.h"
#include "host/provider/AgentRequests.h"
#include "host/session/SendCheck.h"

// How an approval or a question was settled, as `decision` of its row keeps it once it's answered.
namespace korvo::host {

// What settled it: the owner, a grant, or the session's policy.
struct DecidingGrant {
    std::string_view grant = "own-agents";
    GrantOutcome outcome = GrantOutcome::Covered;
    std::string_view rule = "own tree";
};

constexpr auto members(Record<DecidingGrant>)
{
    return record(optional("grant", &DecidingGrant::grant), optional("outcome", &DecidingGrant::outcome),
                  optional("rule", &DecidingGrant::rule));
}

struct ApprovalResolution {
    std::optional<std::string_view> device = {}; // from which it was answered, or the agent that did
    bool local = false;                          // by the person, on this computer
    std::optional<std::string_view> answer = {};
    std::optional<DecidingGrant> decision = {};
    std::optional<std::string_view> shape = {}; // of the approval: once, or for more
    bool automatic = false;                     // no person had a part in it
};

constexpr auto members(Record<ApprovalResolution>)
{
    using R = ApprovalResolution;
    return record(optional("device", &R::device, nullWhenAbsent), optional("local", &R::local),
                  optional("answer", &R::answer, nullWhenAbsent), optional("decision", &R::decision, nullWhenAbsent),
                  optional("shape", &R::shape, nullWhenAbsent), optional("automatic", &R::automatic));
}

// `ResponseTooLarge`.
Result<std::string> writeApprovalResolution(const ApprovalResolution& resolution);

// Strict: `CorruptStorage` for anything that the host doesn't write. The texts lie in `text` or in the arena.
Result<ApprovalResolution> readApprovalResolution(std::string_view text, Arena& arena);

// The same as clients are told of it (`fillApprovalOutcome`).
RequestDecision decisionOf(const ApprovalResolution& resolution, RequestOutcome outcome);

} // namespace korvo::host
