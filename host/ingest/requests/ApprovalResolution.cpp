/*
 * Converts the settlement of a request to its stored JSON and back, and picks from it what clients
 * may learn.
 */
#include "host/ingest/requests/ApprovalResolution.h"

namespace korvo::host {
namespace {

constexpr std::size_t longest = 2'101'248;
constexpr std::string_view deniedWithoutReason = "person denied";

} // namespace

Result<std::string> writeApprovalResolution(const ApprovalResolution& resolution)
{
    return json::toText(resolution, {.limit = longest});
}

Result<ApprovalResolution> readApprovalResolution(std::string_view text, Arena& arena)
{
    const auto resolution = json::read<ApprovalResolution>(text, arena);
    // Lack of memory says nothing about the text, so that error is passed on as it is.
    if (!resolution && resolution.error() != Error::OutOfMemory)
        return Error::CorruptStorage;
    return resolution;
}

RequestDecision decisionOf(const ApprovalResolution& resolution, RequestOutcome outcome)
{
    RequestDecision decision{.outcome = outcome,
                             .local = resolution.local,
                             .device = resolution.device,
                             .answer = resolution.answer};
    if (const auto& by = resolution.decision) {
        // A grant is named only when no person took part.
        if (resolution.automatic)
            decision.policy = by->grant;
        // The stock rule stands for a denial without words, so `reason` stays unset.
        if (outcome == RequestOutcome::Denied && by->rule != deniedWithoutReason)
            decision.reason = by->rule;
    }
    return decision;
}

} // namespace korvo::host
