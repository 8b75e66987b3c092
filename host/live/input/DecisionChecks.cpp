/*
 * Judges a stored request before a decision on it goes to the agent, and names the reason when it
 * can't. Two of the checks need only the request and what the person sent; the third looks up the
 * command that decided it.
 */
#include "host/live/input/DecisionChecks.h"

#include "base/JsonValue.h"
#include "host/ingest/requests/RequestInput.h"
#include "host/request/CommandJournal.h"

namespace korvo::host {
namespace {

// The summary shows all of it.
bool isExactCommand(const StoredRequest& request)
{
    if (request.approvable != Approvable::FromOutside)
        return false;
    Arena arena;
    const auto input = json::parse(request.input, arena);
    return input && isExactCommandInput(*input, request.summary);
}

} // namespace

Outcome checkOutsideDecision(const StoredRequest& request, bool approves, std::optional<std::string_view> shown)
{
    // Stands before the look at `approves`, so a question is refused even when it is denied.
    if (request.kind == "question")
        return Error::OutsideDecisionQuestion;
    if (!approves)
        return {};
    if (request.risk == CommandRisk::Destructive)
        return Error::OutsideDecisionDestructive;
    // A request whose risk nobody has rated is treated as unreviewed, not as harmless.
    if (!request.risk || !isExactCommand(request))
        return Error::OutsideDecisionUnreviewed;
    // A missing `shown` equals no summary, so it is refused as well.
    return shown == request.summary ? Outcome() : Error::OutsideDecisionChanged;
}

Outcome checkConfirmationWord(const StoredRequest& request, std::optional<std::string_view> word)
{
    if (request.risk != CommandRisk::Destructive)
        return {};
    // Without a word of its own the request wants "approve". The comparison is exact, and no word
    // at all fails too.
    const std::string_view wanted = request.riskAction.empty() ? "approve" : std::string_view(request.riskAction);
    return word == wanted ? Outcome() : Error::ConfirmationRequired;
}

Error explainUncertainDecision(Store& store, const StoredRequest& request)
{
    if (request.state != RequestState::Uncertain)
        return Error::ApprovalAlreadyHandled;
    Arena arena;
    const auto command = findCommand(store, request.command, arena);
    if (!command)
        return command.error();
    // While the first answer waits or has just been dispatched, its outcome can still become
    // known. A command that isn't found counts as possibly sent.
    const bool isOnItsWay =
        *command && ((*command)->isPending() || (*command)->state == nameOf(CommandState::Dispatched));
    return isOnItsWay ? Error::ApprovalAlreadyHandled : Error::DecisionMayHaveBeenSent;
}

} // namespace korvo::host
