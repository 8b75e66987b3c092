/*
 * Turns a request to start or resume a session into a `LaunchOrder`. `readLaunchOrder` refuses
 * options that aren't served, reads the arguments, and lets `readStart` or `readResume` fill in
 * target, provider, project, program, settings and permission. The prompt is measured last,
 * because its size depends on these. A start takes its values from the request, a resume takes
 * most of them from the stored ended session, and the first refusal ends the reading.
 */
#include "host/live/start/LaunchOrder.h"

#include "base/JsonRecord.h"
#include "base/Random.h"
#include "core/protocol/HostRequest.h"
#include "database/Store.h"
#include "host/live/InputDelivery.h"
#include "host/provider/AgentProtocol.h"
#include "host/provider/programs/ModelSettings.h"
#include "host/provider/programs/PermissionModes.h"
#include "host/provider/programs/SessionExecutable.h"
#include "host/provider/programs/SessionStartChecks.h"
#include "host/session/AgentPermission.h"
#include "host/session/SessionLookups.h"
#include "host/session/SessionTargets.h"

namespace korvo::host {
namespace {

constexpr std::size_t mostArguments = 64;
constexpr std::size_t longestArgument = 8'192;
constexpr std::string_view practiceCommand = "practice-agent"; // of the host's own program

// The left join keeps a session that has no stored conversation: `checkGoesOn` can then refuse it
// with a reason, where an inner join would make it look like an unknown session. `readEnded` reads
// the columns by position, so their order counts.
constexpr Sql selectEnded =
    "SELECT s.provider,s.executable,s.project,s.state,p.provider_id,s.arguments,s.incarnation FROM sessions s "
    "LEFT JOIN provider_sessions p ON p.session=s.id WHERE s.id=?";
// Either match is enough to refuse: a session identifier in use, or a run identifier already
// listed in `session_runs`.
constexpr Sql selectTaken = "SELECT 1 FROM sessions WHERE id=?1 UNION ALL SELECT 1 FROM session_runs WHERE "
                            "incarnation=?2 LIMIT 1";
constexpr Sql selectTakenRun = "SELECT 1 FROM session_runs WHERE incarnation=?";

std::optional<std::string> kept(std::optional<std::string_view> text)
{
    return text ? std::optional(std::string(*text)) : std::nullopt;
}

Result<bool> hasRow(Store& store, Sql sql, const auto&... values)
{
    auto row = TRY(store.prepare(sql, values...));
    return row.step();
}

// The identifiers of the new run: the client's, if it has chosen any.
Result<core::SessionTarget> newSession(const HostRequest& request, Store& store, const HostId& host,
                                       RandomSource& random)
{
    // Without a target the host draws both identifiers, 16 random bytes each, and doesn't ask the
    // store whether they are taken.
    if (!request.target)
        return core::SessionTarget{host, SessionId{TRY(random.draw<16>())},
                                   core::IncarnationId{TRY(random.draw<16>())}};
    const auto wanted = request.target->target();
    if (!wanted || wanted->host != host)
        return Error::InvalidTarget;
    const std::string session = wanted->session.text();
    const std::string run = wanted->incarnation.text();
    if (TRY(hasRow(store, selectTaken, session, run)))
        return Error::InvalidTarget;
    return *wanted;
}

Outcome readArguments(const HostRequest& request, LaunchOrder& order)
{
    if (!request.arguments)
        return {};
    // 64 arguments of 8192 bytes each still pass; a 65th, or one byte more, doesn't. A zero byte
    // is refused because a program gets its arguments as C strings, which would end there.
    if (request.arguments->size() > mostArguments)
        return Error::ArgumentLimit;
    for (const std::string_view argument : *request.arguments) {
        if (argument.size() > longestArgument || argument.contains('\0'))
            return Error::InvalidArgument;
        order.arguments.emplace_back(argument);
    }
    return {};
}

// The agent is told it once it's ready, which is too late to find out that it can't be.
Outcome readPrompt(const HostRequest& request, LaunchOrder& order, ErrorDetail& detail)
{
    if (!request.data)
        return {};
    if (request.data->empty())
        return Error::EmptyInput;
    // The limit is for the line as the provider's protocol writes it, so a text just below it may
    // still be refused. Provider, project, settings and permission have to be in the order by now.
    const std::string_view conversation = order.conversation.empty() ? "new" : std::string_view(order.conversation);
    const auto line = protocolOf(order.provider)
                          .prompt({.conversation = conversation,
                                   .project = order.project,
                                   .permission = order.permission ? std::string_view(*order.permission) : "",
                                   .settings = order.settings ? order.settings->view() : ProviderSettings()},
                                  {.command = order.command, .text = *request.data});
    // If the protocol refuses the prompt, its plain size is taken. Text that is too long is then
    // still reported as that, with both figures, before the protocol's own error gets its turn.
    const std::size_t size = line ? line->size() : request.data->size();
    if (size > longestInput) {
        detail.limit = longestInput;
        detail.size = static_cast<std::int64_t>(size);
        return Error::InputLimit;
    }
    TRY(line);
    // The plain text is kept; the line above served to check and measure it.
    order.prompt = *request.data;
    return {};
}

// Who may let an agent do nearly anything has to confirm that.
Outcome choosePermission(std::optional<std::string_view> asked, LaunchOrder& order)
{
    // For a provider without modes, naming one is an error and naming none is fine.
    const auto modes = permissionModes(order.provider);
    if (modes.empty())
        return asked ? Outcome(Error::UnsupportedPermissionMode) : Outcome();
    // The provider's usual mode goes through the same checks below as one that was asked for.
    if (!asked)
        asked = protocolOf(order.provider).usualPermission;
    if (!asked)
        return {};
    const PermissionMode* const mode = findPermissionMode(modes, *asked);
    if (!mode)
        return Error::UnsupportedPermissionMode;
    if (mode->risk == PermissionRisk::Bypass)
        return Error::PermissionConfirmationRequired;
    order.permission = mode->id;
    return {};
}

// It goes on as freely as it last ran. A mode that only the agent has a word for can allow anything.
Outcome keepPermission(std::optional<std::string_view> last, LaunchOrder& order)
{
    const auto modes = permissionModes(order.provider);
    if (modes.empty())
        return {};
    // Comes before `choosePermission`, which would call an unknown mode unsupported; here it has
    // to be confirmed instead.
    if (last && !findPermissionMode(modes, *last))
        return Error::PermissionConfirmationRequired;
    // With no last mode the usual one is chosen, and a last mode that bypasses permissions is
    // refused there too.
    return choosePermission(last, order);
}

Outcome readStart(Call& call, Store& store, const HostId& host, RandomSource& random, LaunchOrder& order)
{
    const HostRequest& request = call.request;
    TRY(checkPracticeStart(request));
    order.isPractice = request.practice.value_or(false);
    // Practice overrides the provider that the request names, so whether that is a known kind
    // matters just for other starts.
    order.provider = order.isPractice ? practiceKind : request.provider.kind;
    if (!order.isPractice && !request.provider.isKind())
        return Error::UnsupportedProvider;
    TRY(checkServed(order.provider, call.detail));
    order.target = TRY(newSession(request, store, host, random));
    if (!order.isPractice && !request.project) {
        call.detail.field = "project";
        return Error::InvalidPath;
    }
    // Empty for practice, whose folder is made when the launch files are opened.
    order.project = request.project.value_or("");
    order.program = kept(request.executable);
    // Goes in front of what `readArguments` has put there: `[x]` becomes `[practice-agent, x]`.
    // `readEndedArguments` later knows practice by this first place.
    if (order.isPractice)
        order.arguments.emplace(order.arguments.begin(), practiceCommand);
    // The usual arguments are for a program that the client named without any. Practice has at
    // least one by now, so it's left out.
    if (order.program && order.arguments.empty()) {
        const auto usual = protocolOf(order.provider).usualArguments(*order.program);
        order.arguments.assign(usual.begin(), usual.end());
    }
    const auto permission = request.settings ? request.settings->permission : std::nullopt;
    if (!order.isPractice)
        TRY(choosePermission(permission, order));
    if (request.settings) {
        TRY(checkProviderModelSettings(*request.settings, order.provider));
        order.settings = KeptSettings(*request.settings);
    }
    order.storesDefaults = request.startDefaults && !order.isPractice;
    return {};
}

// Holds copies, because the text of a row belongs to the statement, which is gone once `readEnded`
// returns.
struct EndedSession {
    ProviderKind provider{};
    std::string program;
    std::string project;
    std::string conversation;
    std::string arguments;
    core::IncarnationId run;
};

Result<EndedSession> readEnded(Call& call, Store& store, const SessionId& session)
{
    const std::string id = session.text();
    auto row = TRY(store.prepare(selectEnded, id));
    if (!TRY(row.step()))
        return Error::WrongTarget;
    const auto provider = valueNamed<ProviderKind>(row.columnText(0));
    if (!provider) {
        // No kind fits the stored name, so the name itself is handed out.
        call.detail.kind = std::string(row.columnText(0));
        return Error::ResumeNotSupported;
    }
    // A state other than `ended` is refused, `starting` as well as `running`: a resume would put a
    // second agent on the same session.
    if (row.columnText(3) != "ended")
        return Error::SessionRunning;
    return EndedSession{.provider = *provider,
                        .program = std::string(row.columnText(1)),
                        .project = std::string(row.columnText(2)),
                        .conversation = std::string(row.columnText(4)),
                        .arguments = std::string(row.columnText(5)),
                        .run = TRY(core::IncarnationId::fromHex(row.columnText(6)))};
}

// The new run in `target`, the ended one in `resume_from`; or the ended one in `target`, and the host names the new one.
Result<core::SessionTarget> newRun(const HostRequest& request, const EndedSession& ended, Store& store,
                                   const HostId& host, RandomSource& random)
{
    // `readResume` has refused a request without a target before this, and has put `resume_from`
    // through `checkSessionTarget`, so their presence isn't tested again.
    const auto wanted = request.target->target();
    if (!wanted || wanted->host != host)
        return Error::InvalidTarget;
    if (!request.resumeFrom)
        return core::SessionTarget{host, wanted->session, core::IncarnationId{TRY(random.draw<16>())}};
    const std::string run = wanted->incarnation.text();
    const auto from = request.resumeFrom->target();
    // The session has to stay and the run has to be new. Going on from run A of session S, S with
    // an unused run B passes; S with A, S with a run that is already listed, or another session
    // doesn't.
    if (from->session != wanted->session || ended.run == wanted->incarnation ||
        TRY(hasRow(store, selectTakenRun, run)))
        return Error::InvalidTarget;
    return *wanted;
}

// Whether this build can go on with the conversation, as the kind of agent that is asked for.
Outcome checkGoesOn(Call& call, const EndedSession& ended)
{
    TRY(checkServed(ended.provider, call.detail));
    const ProviderKind wanted = call.request.resumeProvider.value_or(ended.provider);
    // Starts as the wanted kind, and `checkProviderSwitch` may put another one in its place, so
    // that the refusal names the kind it failed on.
    ProviderKind culprit = wanted;
    // Of those that could take over from each other, none does yet.
    if (!checkProviderSwitch(ended.provider, wanted, culprit) || wanted != ended.provider) {
        call.detail.kind = std::string(nameOf(culprit));
        return Error::ResumeNotSupported;
    }
    // The agent goes on by the provider's identifier of the conversation; without one there is
    // nothing to hand to it.
    if (ended.conversation.empty()) {
        call.detail.state = "missing_provider_thread";
        return Error::ResumeUnavailable;
    }
    return {};
}

// Practice isn't gone on with.
Result<std::vector<std::string>> readEndedArguments(Call& call, const EndedSession& ended)
{
    auto arguments = json::read<std::vector<std::string>>(ended.arguments, call.arena);
    if (!arguments)
        return Error::CorruptStorage;
    if (arguments->empty() || arguments->front() != practiceCommand) // wherever the host's program lay then
        return std::move(*arguments);
    call.detail.kind = "practice";
    // Tells the client which method to use instead.
    call.detail.next = methodName(Method::SessionStart);
    return Error::ResumeUnavailable;
}

Outcome readResume(Call& call, Store& store, const HostId& host, RandomSource& random, LaunchOrder& order)
{
    const HostRequest& request = call.request;
    TRY(checkPracticeStart(request));
    // The settings of a resume are read from the store below, so a request can't bring its own.
    if (request.settings)
        return Error::ResumeSettingsImmutable;
    // Neither another account nor a new conversation is what this would give.
    if (request.accountAction || !request.carryContext.value_or(true))
        return Error::ResumeNotSupported;
    if (!request.target)
        return Error::InvalidTarget;
    // This checks whichever of the two names the ended run. Whether the new one is acceptable is
    // left to `newRun`, which needs the ended session for that.
    const core::SessionTarget from =
        TRY(checkSessionTarget(call, request.resumeFrom ? request.resumeFrom : request.target, store, host));
    EndedSession ended = TRY(readEnded(call, store, from.session));
    TRY(checkGoesOn(call, ended));
    // Read even if the request brings arguments that replace them, because an ended practice
    // session is refused here too.
    std::vector<std::string> arguments = TRY(readEndedArguments(call, ended));
    order.target = TRY(newRun(request, ended, store, host, random));
    order.endedRun = ended.run;
    order.provider = ended.provider;
    order.project = std::move(ended.project);
    // Lets `chooseProgram` fall back to the host's present choice when the old program is gone. A
    // program named in the request isn't replaced that way.
    order.isLastProgram = !request.executable;
    order.program = request.executable ? std::string(*request.executable) : std::move(ended.program);
    order.conversation = std::move(ended.conversation);
    if (const auto settings = TRY(readSessionSettings(store, from.session, call.arena)))
        order.settings = KeptSettings(*settings);
    // Arguments of the request replace the old ones as a whole: `[a]` stored and `[b]` asked for
    // gives `[b]`. An empty list counts as none given.
    if (order.arguments.empty())
        order.arguments = std::move(arguments);
    return keepPermission(TRY(effectivePermissionMode(store, from.session, std::nullopt, call.arena)), order);
}

} // namespace

Result<LaunchOrder> readLaunchOrder(Call& call, const NewCommand& command, Store& store, const HostId& host,
                                    RandomSource& random)
{
    const HostRequest& request = call.request;
    if (request.accountId)
        return Error::UnknownAccount;
    if (request.accountPool)
        return Error::UnknownAccountPool;
    // A workspace that isn't named counts as `Same`, which passes.
    if (request.worktree || request.workspace.value_or(WorkspaceMode::Same) != WorkspaceMode::Same)
        return Error::WorkspacesNotInThisBuild;
    LaunchOrder order{.command = std::string(command.id),
                      .op = command.op,
                      .digest = command.digest,
                      .correlation = command.correlation,
                      .target = {}};
    // The order of these steps counts. Both readers look at `order.arguments`, to put the practice
    // command in front or to see whether usual or old ones are needed, and `readPrompt` measures
    // with what they have filled in.
    TRY(readArguments(request, order));
    const auto read = command.op == Method::SessionResume ? readResume : readStart;
    TRY(read(call, store, host, random, order));
    TRY(readPrompt(request, order, call.detail));
    return order;
}

} // namespace korvo::host
