/*
 * Answers a request for the status of one session run, with its activity, open requests, notices,
 * settings and commands. replySessionStatus checks the target, then StatusReader fills one
 * StatusView part by part, the session's row first because later parts look at its provider,
 * project and state. If the commands from disk are worth waiting for, the answer is a wait instead
 * of the view. Otherwise writeStatus writes the view and cuts its lists when the reply is too
 * long. A request for the state log is answered before any of this reading starts.
 */
#include "host/view/SessionStatusReply.h"

#include "core/protocol/HostRequest.h"
#include "core/protocol/StatusView.h"
#include "host/provider/acp/AgentState.h"
#include "host/provider/acp/SettingChanges.h"
#include "host/request/Reply.h"
#include "host/session/SessionLookups.h"
#include "host/session/SessionTargets.h"
#include "host/session/StateLog.h"
#include "host/store/Meta.h"
#include "host/view/SessionList.h"
#include "host/view/SessionProjects.h"
#include "host/view/SessionRequests.h"
#include "host/view/SessionRow.h"
#include "host/view/SessionTexts.h"

namespace korvo::host {
namespace {

// readRow takes these columns by position, from 0 for the provider to 11 for the reviewed version,
// so the two have to change together.
constexpr Sql selectSession =
    "SELECT s.provider,s.executable,s.project,s.state,s.cursor,s.exit_status,COALESCE(p.provider_id,''),"
    "COALESCE(p.phase,''),COALESCE(p.turn_id,''),COALESCE(r.qualification,''),COALESCE(r.provider_version,''),"
    "COALESCE(r.reviewed_version,'') FROM sessions s LEFT JOIN provider_sessions p ON p.session=s.id LEFT JOIN "
    "session_runs r ON r.incarnation=s.incarnation WHERE s.id=? AND s.incarnation=?";
// The newest open notices come first. INDEXED BY makes SQLite refuse the statement when
// attention_open is gone or can't serve it, and the whole status fails with it.
constexpr Sql selectNotices =
    "SELECT id,sequence,COALESCE(summary,'') FROM attention INDEXED BY attention_open WHERE handled=0 AND session=? "
    "AND incarnation=? AND kind='notify' ORDER BY id DESC LIMIT 32";

// Clients read no longer one. What the agent asks has its room in it (see ReadableInputs).
constexpr std::size_t longestStatus = 1'048'576;

constexpr std::size_t mostCommands = 128;
constexpr std::size_t roomForOthers = 64; // beside what the agent announces

// Builds the view of one session, part by part.
class StatusReader {
public:
    StatusReader(const Call& call, const SessionSources& sources, const core::SessionTarget& run)
        : call_(call), sources_(sources), store_(sources.store), run_(run), session_(run.session.text()),
          incarnation_(run.incarnation.text()), wait_(call)
    {
    }

    Result<StatusView> read()
    {
        StatusView view{.target = textsOf(run_)};
        TRY(readRow(view));
        TRY(readActivity(view));
        TRY(readRequests(view));
        view.notices = TRY(readNotices());
        view.settings = TRY(readSessionSettings(store_, run_.session, call_.arena)).value_or(ProviderSettings());
        view.permissionMode = TRY(readPermissionMode(store_, run_, view.provider));
        if (view.provider == nameOf(ProviderKind::Acp))
            view.configuration = TRY(readConfiguration());
        // A terminal leaves the commands unset, and as they are the one part that uses wait_, its
        // status asks for no wait.
        if (view.provider != nameOf(ProviderKind::Terminal))
            view.commands = TRY(readCommands(view));
        view.queued = TRY(readQueuedInputs(store_, run_));
        return view;
    }

    const AnswerWait& wait() const { return wait_; }

private:
    Outcome readRow(StatusView& view)
    {
        std::optional<std::int64_t> exitStatus;
        {
            auto row = TRY(store_.prepare(selectSession, session_, incarnation_));
            // Both id and incarnation must match, so an incarnation other than the one in the
            // session's row is a wrong target.
            if (!TRY(row.step()))
                return Error::WrongTarget;
            view.provider = row.columnText(0);
            view.shell = shellOf(row.columnText(0), row.columnText(1));
            view.project = row.columnText(2);
            view.state = row.columnText(3);
            view.cursor = row.columnInteger(4);
            if (!row.columnIsNull(5))
                exitStatus = row.columnInteger(5);
            view.providerSession = row.columnText(6);
            view.agentState = row.columnText(7);
            view.turn = row.columnText(8);
            if (!row.columnText(9).empty())
                view.qualification = {std::string(row.columnText(9)), std::string(row.columnText(10)),
                                      std::string(row.columnText(11))};
        }
        if (view.state == "ended")
            view.end = TRY(readSessionEnd(store_, run_, exitStatus));
        if (isPracticeProject(view.project, sources_.practiceRoot)) {
            view.label = practiceLabel;
            view.practice = true;
        }
        return {};
    }

    Outcome readActivity(StatusView& view)
    {
        const SessionStatus status = TRY(readSessionStatus(store_, run_, view.state == "ended", call_.arena));
        view.activity = status.activity;
        view.stateSequence = status.sequence;
        view.idleOutcome = status.outcome;
        view.waitingInput = status.request;
        view.waitingSubagents = subagentsOf(status);
        if (view.agentState == nameOf(TurnPhase::Failed))
            view.lastFailure = TRY(readTurnFailure(store_, run_));
        if (view.activity == SessionActivity::Retrying)
            view.providerWait = TRY(readProviderWait(store_, run_));
        return {};
    }

    Outcome readRequests(StatusView& view)
    {
        // The view's requests refer to the strings in this member, so it mustn't change once they
        // have been added below.
        waiting_ = TRY(readWaitingRequests(store_, session_, incarnation_));
        const auto textIfAny = [](std::string_view text) { return text.empty() ? OptionalText() : text; };
        for (const WaitingRequest& request : waiting_)
            view.requests.push_back({.id = request.id,
                                     .kind = request.kind,
                                     .input = {request.input},
                                     .state = request.state,
                                     .confirmLabel = textIfAny(request.confirmLabel()),
                                     .riskReason = textIfAny(request.riskReason)});
        return {};
    }

    Result<std::vector<AgentNotice>> readNotices()
    {
        std::vector<AgentNotice> notices;
        auto row = TRY(store_.prepare(selectNotices, session_, incarnation_));
        while (TRY(row.step()))
            notices.push_back({row.columnInteger(0), row.columnInteger(1), std::string(row.columnText(2))});
        return notices;
    }

    Result<AgentConfiguration> readConfiguration()
    {
        AgentConfiguration configuration;
        configuration.state = TRY(acp::readAgentState(store_, run_, call_.arena)).value_or(acp::AgentState());
        if (const auto barrier = TRY(acp::readBarrier(store_, run_.incarnation))) {
            configuration.pending = TRY(acp::readSettingChange(store_, *barrier, call_.arena));
            // A barrier names a setting change, so one without its record means damaged storage
            // and not merely that nothing is pending.
            if (!configuration.pending)
                return Error::CorruptStorage;
        }
        if (const auto& asked = call_.request.configurationCommand) {
            configuration.operation = TRY(acp::readSettingChange(store_, *asked, call_.arena));
            // An unknown command leaves the operation unset, while one that belongs to another
            // session refuses the whole status.
            if (configuration.operation && configuration.operation->target.session != session_)
                return Error::WrongTarget;
        }
        return configuration;
    }

    // First what the agent has announced, then what it knows anyway, then what it finds on disk.
    Result<OfferedCommands> readCommands(const StatusView& view)
    {
        OfferedCommands offered;
        if (const auto stored = TRY(readMetaText(store_, "commands/v1/" + session_)))
            offered = TRY(json::read<OfferedCommands>(*stored, call_.arena));
        offered.source = nameOf(view.provider == nameOf(ProviderKind::Acp) ? ProviderKind::Acp : ProviderKind::Claude);
        SlashCommands& list = offered.commands;
        if (list.size() > mostCommands)
            list.resize(mostCommands);

        // Counted before other commands are added: 20 announced ones give a limit of 84, 100 give
        // 128 and so leave 28 places, and 128 leave none. Built-in commands come before those from
        // disk and so get the places first.
        const std::size_t most = std::min(list.size() + roomForOthers, mostCommands);
        for (const SlashCommand& command : builtInCommands(view.provider))
            addCommand(list, most, command);
        // The list is a copy, so its commands can be moved out without emptying the kept answer.
        // It is empty while that answer is outstanding.
        for (SlashCommand& command : sources_.projects.commands(view.provider, view.project, wait_))
            addCommand(list, most, std::move(command));
        return offered;
    }

    static SlashCommands builtInCommands(std::string_view provider)
    {
        if (provider != nameOf(ProviderKind::Codex))
            return {};
        return {{"compact", "Summarize conversation to free context", ""},
                {"review", "Review current code changes", ""},
                {"plan", "Switch to planning mode", ""},
                {"diff", "Show working tree git diff", ""},
                {"status", "Show session and model status", ""}};
    }

    const Call& call_;
    const SessionSources& sources_;
    Store& store_;
    const core::SessionTarget run_;
    const std::string session_;
    const std::string incarnation_;
    AnswerWait wait_;
    std::vector<WaitingRequest> waiting_; // whose texts the view shows
};

// Of what can be said to the agent, and of what it has started, a part is better than nothing. False when all is gone.
bool shorten(StatusView& view)
{
    // The result tells whether there was something before the cut, so a list of one becomes empty
    // and still earns another try: 5 goes to 2, 1 and 0, and the next call gives false.
    const auto halve = [](auto& list) {
        const bool hasAny = !list.empty();
        list.resize(list.size() / 2);
        return hasAny;
    };
    // The second list is touched once the first has run empty, since || stops at the first
    // success: 100 commands go to 50, 25, 12, 6, 3, 1 and 0 before a subagent is dropped.
    return (view.commands && halve(view.commands->commands)) ||
           (view.waitingSubagents && halve(view.waitingSubagents->children));
}

Result<Answer> writeStatus(const Call& call, StatusView view)
{
    for (;;) {
        const auto answer = Reply(call).members(view).finish();
        // A reply can be too long in two ways: it is finished but over the limit, or Reply itself
        // gave up on it. Other errors go straight back, since a shorter view wouldn't cure them.
        const bool isTooLong =
            answer ? answer->reply().size() > longestStatus : answer.error() == Error::ResponseTooLarge;
        // Each further round has halved a list, so the loop ends at the latest when both are
        // empty, and the last answer then goes back as it is.
        if (!isTooLong || !shorten(view))
            return answer;
    }
}

} // namespace

Result<Answer> replySessionStatus(Call& call, const SessionSources& sources)
{
    if (call.request.fleetOrigin)
        return refuseUnbuilt(call);
    const core::SessionTarget run = TRY(checkSessionTarget(call, sources.store, sources.host));
    if (call.request.stateLog)
        return Reply(call)
            .member("target", textsOf(run))
            .member("state_log", TRY(readStateLog(sources.store, run.session, call.arena)))
            .finish();

    // The reader has to live until writeStatus is done, because the view refers to texts in its
    // waiting_.
    StatusReader reader(call, sources, run);
    StatusView view = TRY(reader.read());
    // The view read so far is dropped here. When waiting isn't worthwhile, it goes out with what
    // is known, perhaps without the commands from disk.
    if (reader.wait().isWorthwhile())
        return Answer::wait(reader.wait().until());
    return writeStatus(call, std::move(view));
}

} // namespace korvo::host
