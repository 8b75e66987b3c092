#include "host/live/LaunchSettlement.h"

#include "database/Store.h"
#include "host/live/LiveServices.h"
#include "host/live/LiveSession.h"
#include "host/platform/ErrorOutput.h"
#include "host/provider/ProviderText.h"
#include "host/request/CommandJournal.h"
#include "host/session/TurnCauses.h"
#include "host/store/Meta.h"

namespace korvo::host {
namespace {

constexpr std::size_t longestMessage = 1024;
constexpr std::int32_t killed = 137;

constexpr Sql makeAdoptable = "UPDATE runtime_checkpoints SET ready=1 WHERE session=? AND incarnation=?";

// The shape of a line may end with nothing.
std::string withoutTrailingSpaces(std::string text)
{
    text.resize(text.find_last_not_of(' ') + 1);
    return text;
}

ExitStatus statusOf(const LiveSession& session)
{
    return session.exit.value_or(std::nullopt);
}

LaunchFailure describeFailure(LiveSession& session, std::string_view message)
{
    LaunchFailure failure{.exitStatus = statusOf(session)};
    failure.errorOutput = agentStderrTail(session);
    if (!message.empty())
        failure.reason = message;
    if (session.startError) {
        failure.error = errorName(*session.startError);
        return failure;
    }
    if (!session.hasGreeted && session.startRefusal.empty())
        return failure;

    failure.error = errorName(Error::ProviderResumeFailed);
    if (!session.startRefusal.empty())
        failure.reason = session.startRefusal;
    else if (!failure.reason)
        failure.reason = failure.errorOutput.empty() ? "The provider exited before opening the saved thread."
                                                     : failure.errorOutput;
    failure.next = session.opening.resumes ? "session.resume" : "session.start";
    return failure;
}

Outcome settle(LiveServices& services, LiveSession& session)
{
    Store& store = services.store;
    auto change = TRY(Transaction::begin(store));
    Arena arena;
    const auto command = TRY(findCommand(store, session.startCommand, arena));
    if (session.runtime.isReady && session.firstPrompt.empty()) {
        const core::SessionTarget& target = session.slot.target;
        TRY(store.execute(makeAdoptable, target.session.text(), target.incarnation.text()));
        if (session.runtime.turn.empty()) // a prompt would say it
            TRY(applySessionEvent(store, target, *confirmationOf(TurnPhase::Finished),
                                  TRY(momentOf(services)).milliseconds));
        if (command && command->isPending())
            TRY(setCommandState(store, session.startCommand, CommandState::Dispatched));
    } else if (command && command->isPending()) {
        const std::string message = launchFailureMessage(session);
        TRY(setCommandState(store, session.startCommand, CommandState::Failed));
        TRY(recordLaunchFailure(store, session.startCommand, describeFailure(session, message)));
    }
    return change.commit();
}

} // namespace

Outcome settleLaunchCommand(LiveServices& services, LiveSession& session)
{
    if (session.isStartSettled || (!session.exit && !(session.runtime.isReady && session.firstPrompt.empty())))
        return {};
    TRY(settle(services, session));
    session.isStartSettled = true;
    services.commandSettled(session.startCommand);
    return {};
}

Outcome recordLaunchFailure(Store& store, std::string_view command, const LaunchFailure& failure)
{
    return writeMetaText(store, launchFailureKey(command), TRY(json::toText(failure)));
}

const std::string& agentStderrTail(LiveSession& session)
{
    if (!session.errorTail)
        session.errorTail = sanitizeProviderText(korvo_host_agent_stderr_take(session.errorPlace));
    return *session.errorTail;
}

std::string launchFailureMessage(const LiveSession& session)
{
    const std::string stopped = "Korvo stopped this agent before it started: ";
    if (!session.failure || session.runtime.isReady)
        return "";
    const ProviderFailure& failure = *session.failure;
    if (!failure.said.empty())
        return failure.said;
    if (failure.stage == FailureStage::Closed)
        return stopped + "it closed its conversation connection.";
    if (failure.stage == FailureStage::Transport)
        return statusOf(session) == killed ? stopped + "it did not complete its startup handshake." : "";
    const std::string message =
        withoutTrailingSpaces(fmt::format("{}it sent a {} record Korvo could not accept ({}). {}", stopped,
                                          nameOf(failure.record), failure.error, failure.shape));
    return message.size() <= longestMessage ? message : stopped + "it sent a record Korvo could not accept.";
}

} // namespace korvo::host
