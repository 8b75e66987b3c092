/*
 * Takes a request to start or resume a session from its first check to a running process that the
 * store knows of. start() answers repeats and puts a new launch into launches_; worker threads
 * then open its files and, where needed, judge its program, and their completions lead to begin()
 * or refuse(). Until commit() has written the rows, launches_ is the only record of a launch, so
 * repeated commands and rival starts are checked against it. The process is spawned before the
 * transaction and is cancelled unless that commits. Both begin() and refuse() erase the launch, so
 * its iterator is dead after either.
 */
#include "host/live/start/SessionStarts.h"

#include "core/protocol/HostRequest.h"
#include "database/Store.h"
#include "host/ingest/requests/RequestJournal.h"
#include "host/live/OwnLines.h"
#include "host/live/output/StorageTrouble.h"
#include "host/live/start/LaunchRows.h"
#include "host/platform/Computer.h"
#include "host/platform/Peers.h"
#include "host/platform/Resources.h"
#include "host/process/SessionProcess.h"
#include "host/process/guardian/GuardianHandles.h"
#include "host/provider/programs/AgentVariables.h"
#include "host/request/HostSettings.h"
#include "host/request/Requester.h"
#include "host/session/AgentGroups.h"
#include "host/session/RuntimeSync.h"
#include "host/session/SessionFamily.h"

#include <filesystem>

namespace korvo::host {
namespace {

constexpr std::int64_t patience = seconds(5); // with a process that is to become the agent

// A process that isn't an agent yet, and never will be unless somebody keeps it.
class HeldProcess {
public:
    // Takes over the duty to cancel the process; 0 stands for nothing left to cancel.
    explicit HeldProcess(pid_t guardian) : guardian_(guardian) {}
    HeldProcess(const HeldProcess&) = delete;
    HeldProcess& operator=(const HeldProcess&) = delete;
    ~HeldProcess()
    {
        if (guardian_ > 0)
            korvo_host_spawn_cancel(guardian_);
    }
    // To be called only once the rows of the run are committed. Before that, each early return has
    // to end the process.
    void keep() { guardian_ = 0; }

private:
    pid_t guardian_;
};

// Errors are ignored, as this only tidies up after a refusal. std::filesystem::remove doesn't
// delete a folder that has something in it, so a folder that was filled meanwhile stays, and a
// nested one goes along with its parent only if it's listed first.
void removeNewFolders(const LaunchFiles& files)
{
    std::error_code failed;
    for (const std::string& folder : files.newFolders)
        std::filesystem::remove(folder, failed);
}

} // namespace

SessionStarts::SessionStarts(Services services)
    : services_(std::move(services)), replies_(live().loop, live().clock, services_.commands, services_.answers)
{
}

SessionStarts::Launches::const_iterator SessionStarts::find(std::string_view command) const
{
    return std::ranges::find(launches_, command, [](const Launch& launch) { return launch.order.command; });
}

bool SessionStarts::isUnderWay(std::string_view command) const
{
    return find(command) != launches_.end();
}

Result<Answer> SessionStarts::start(Call& call)
{
    // Agents can't have children yet, and a session of nobody's would be outside of every limit.
    if (call.requester.agent) {
        call.dispatched = false;
        call.detail.method = methodName(call.request.op);
        return Error::UnknownOperation;
    }
    const CommandJournal::Begun begun = TRY(services_.commands.begin(call));
    const std::string_view id = begun.command.id;
    // The journal knows this command already. If it's still pending, the caller waits for its end;
    // otherwise the stored receipt is the answer, and nothing is started twice.
    if (begun.receipt) {
        const auto known = TRY(findCommand(live().store, id, call.arena));
        return known && known->isPending() ? replies_.wait(call, id) : *begun.receipt;
    }
    // A launch has no row in the store before commit(), so a repeat that comes earlier is
    // recognised here. The same id with the same digest waits along with the first request; with
    // another digest it's a different request under a used id, and is a conflict.
    if (const auto launch = find(id); launch != launches_.end()) {
        call.dispatched = true;
        if (launch->order.digest != begun.command.digest)
            return Error::CommandConflict;
        return replies_.waitForPreparation(call, id);
    }
    TRY(prepare(call, begun.command));
    return replies_.waitForPreparation(call, id);
}

Outcome SessionStarts::prepare(Call& call, const NewCommand& command)
{
    if (TRY(isHostPaused(live().store)))
        return Error::HostPaused;
    LaunchOrder order = TRY(readLaunchOrder(call, command, live().store, live().host, live().random));
    const auto isSameSession = [&](const Launch& launch) { return launch.order.target.session == order.target.session; };
    // Two commands with different ids may name the same session. The second resume finds it as
    // good as running, while a second new session can't have a target that is already taken.
    if (std::ranges::any_of(launches_, isSameSession)) // which the store doesn't know of yet
        return order.endedRun ? Error::SessionRunning : Error::InvalidTarget;
    // This only refuses early. Launches under way take no place, so several may pass here for the
    // last one, and run() asks again.
    if (!services_.sessions.freePlace())
        return Error::SessionLimit;
    // The iterator is held by completions that run much later, so launches_ has to be a container
    // in which adding or erasing other launches leaves it valid.
    launches_.push_back({.order = std::move(order), .files = {}, .verdict = {}});
    const auto launch = std::prev(launches_.end());
    const Outcome looked = look(launch);
    // The work couldn't be submitted, so no completion will come to remove the launch. The error
    // goes straight back through start(), which hasn't begun to wait for a reply yet.
    if (!looked)
        launches_.erase(launch);
    return looked;
}

Outcome SessionStarts::look(Launches::iterator launch)
{
    struct Found {
        Result<LaunchFiles> files;
        ErrorDetail detail;
    };
    // The work gets its own copies, because it runs on a worker while the launch belongs to the
    // loop. Only the completion below touches the launch itself.
    auto work = [order = launch->order, pins = services_.pins, places = services_.programs,
                 state = services_.places.stateFolder] {
        // The error is only a first value, which the next line replaces. The detail travels with
        // the result, as the call that asked may be gone by then.
        Found found{Error::ProviderNotReady, {}};
        found.files = openLaunchFiles(order, state, pins, places, found.detail);
        return found;
    };
    return services_.workers.submit(WorkerLane::Projects, std::move(work), [this, launch](Found found) {
        if (!found.files)
            return refuse(launch, found.files.error(), found.detail);
        filesFound(launch, std::move(*found.files));
    });
}

void SessionStarts::filesFound(Launches::iterator launch, LaunchFiles files)
{
    launch->files = std::move(files);
    // These start without any verdict, and the rows of the run then carry no qualification.
    if (launch->order.isPractice || !protocolOf(launch->order.provider).isReviewed)
        return begin(launch);
    const auto verdict = readQualification(live().store, launch->order.provider, launch->files.program);
    if (!verdict)
        return refuse(launch, verdict.error());
    launch->verdict = *verdict;
    const ProgramFile& program = launch->files.program;
    // The last verdict stands in where the store has none, but only if provider, identity and path
    // all match. A program replaced at the same path has another identity and is judged anew.
    if (!launch->verdict && judgedLast_.provider == launch->order.provider &&
        judgedLast_.verdict.identity == program.identity && judgedLast_.verdict.executable == program.path)
        launch->verdict = judgedLast_.verdict;
    if (launch->verdict)
        return begin(launch);
    if (const Outcome asked = qualify(launch); !asked)
        refuse(launch, asked.error());
}

Outcome SessionStarts::qualify(Launches::iterator launch)
{
    auto work = [provider = launch->order.provider, path = launch->files.program.path,
                 state = services_.places.stateFolder, &random = live().random] {
        return qualifyExecutable(provider, path, state, random);
    };
    // The tries live in the completion, which is mutable, so that their count lasts when the same
    // verdict is delivered again.
    return services_.workers.submit(
        WorkerLane::Providers, std::move(work),
        [this, launch, tries = CompletionTries()](Result<ExecutableVerdict>& verdict) mutable {
            return judged(launch, verdict, tries);
        },
        WorkerTurn::next); // a person waits
}

Taken SessionStarts::judged(Launches::iterator launch, Result<ExecutableVerdict>& verdict, CompletionTries& tries)
{
    // The program was opened before it was judged. If the identities differ, the verdict is about
    // another file than the one to be run, and can't be used.
    if (!verdict || verdict->identity != launch->files.program.identity) {
        refuse(launch, verdict ? Error::ProviderExecutableChanged : verdict.error());
        return Taken::yes;
    }
    const auto now = momentOf(live());
    const Outcome stored =
        now ? storeQualification(live().store, launch->order.provider, *verdict, now->milliseconds) : now.error();
    // A person has waited for this verdict: a store that is busy for a moment must not cost it.
    if (!stored && isStorageTrouble(stored.error()) && !tries.areOver())
        return tries.failed(stored.error(), Method::SessionStart, launch->order.correlation);
    if (!stored) {
        refuse(launch, stored.error());
        return Taken::yes;
    }
    // Moved only now that it's stored: a repeated try needs the verdict intact.
    launch->verdict = std::move(*verdict);
    judgedLast_ = {launch->order.provider, *launch->verdict};
    begin(launch);
    return Taken::yes;
}

// Nothing of it is left, and its id is free again. But after a failed flush nobody can know whether its rows are stored.
void SessionStarts::refuse(Launches::iterator launch, Error error, const ErrorDetail& detail)
{
    removeNewFolders(launch->files);
    // Taken out first, because erasing the launch destroys the order and the reply still needs the
    // id.
    const std::string command = std::move(launch->order.command);
    launches_.erase(launch);
    replies_.refused(command, error, error != Error::StorageFlushFailed, detail);
}

void SessionStarts::begin(Launches::iterator launch)
{
    if (const Outcome begun = run(*launch); !begun)
        return refuse(launch, begun.error());
    // The waiting callers are answered while the order still exists, since erasing the launch
    // frees the command's id.
    replies_.prepared(launch->order.command);
    launches_.erase(launch);
}

Outcome SessionStarts::run(Launch& launch)
{
    // A verdict may itself be a refusal, also one read from the store. It's checked before
    // anything is spawned.
    if (launch.verdict && launch.verdict->refusal)
        return refusalError(*launch.verdict->refusal);
    if (TRY(isHostPaused(live().store))) // it may have been paused meanwhile
        return Error::HostPaused;
    const auto place = services_.sessions.freePlace();
    if (!place)
        return Error::SessionLimit;
    const core::SessionTarget& target = launch.order.target;
    const bool hasParent = TRY(readSessionParent(live().store, target.session)).has_value(); // from an earlier run
    const AgentVariables variables = TRY(makeAgentVariables(services_.places, target, live().random));
    // commit() puts the new process under guard as its first step. A return added between the two
    // calls would skip that.
    auto session = newSession(launch, TRY(spawn(launch, variables, *place)), *place);
    session->slot.hasParent = hasParent;
    return commit(launch, std::move(session), variables);
}

std::unique_ptr<LiveSession> SessionStarts::newSession(const Launch& launch, Spawned spawned,
                                                       std::size_t errorPlace) const
{
    const LaunchOrder& order = launch.order;
    auto session = std::make_unique<LiveSession>();
    session->errorPlace = errorPlace;
    session->guardian = spawned.process;
    session->connection = std::move(spawned.connection);
    session->startStatus = std::move(spawned.status);
    // Measured on the monotonic clock, so that a change of the computer's time can't shorten or
    // stretch the five seconds.
    session->startDeadline = live().clock.monotonicNanoseconds() + patience;
    session->startCommand = order.command;
    session->firstPrompt = order.prompt;
    session->opening = {.resumes = order.endedRun.has_value(),
                        .hostCommand = {},
                        .skills = agentSkillsPath(services_.places)};
    if (services_.places.offersMcp)
        session->opening.hostCommand = services_.places.executable;

    const bool isUnqualified = launch.verdict && launch.verdict->state == Qualification::Unqualified;
    session->slot.target = order.target;
    session->slot.provider = order.provider;
    session->slot.correlation = order.correlation;
    session->slot.agent.emplace();
    session->slot.agent->unqualified = isUnqualified;
    // Set for every resume without looking whether any tasks did wait.
    session->slot.agent->queuedWork = order.endedRun.has_value(); // what waited for the last run
    session->runtime.kind = protocolOf(order.provider).kind;
    session->runtime.project = launch.files.project;
    session->runtime.conversation = order.conversation;
    session->runtime.permission = order.permission.value_or("");
    session->runtime.settings = order.settings.value_or(KeptSettings());
    session->runtime.translation = session->runtime.protocol().newState();
    // The two versions are kept only for an unqualified program; otherwise they stay empty.
    if (isUnqualified) {
        session->runtime.version = launch.verdict->version;
        session->runtime.reviewedVersion = launch.verdict->reviewed;
    }
    return session;
}

// The program's path comes first, as argv[0]. A practice run gets just the arguments of its order;
// for others the provider's protocol builds them, and is given a conversation only on a resume.
Result<std::vector<std::string>> SessionStarts::commandLine(const Launch& launch) const
{
    const LaunchOrder& order = launch.order;
    std::vector<std::string> line{launch.files.program.path};
    const auto add = [&](const auto& words) { line.insert(line.end(), words.begin(), words.end()); };
    if (order.isPractice) {
        add(order.arguments);
        return line;
    }
    const std::string session = order.target.session.text();
    AgentLaunch start{.session = session, .permission = order.permission, .ownArguments = order.arguments};
    if (order.settings)
        start.settings = order.settings->view();
    if (order.endedRun)
        start.conversation = order.conversation;
    add(TRY(protocolOf(order.provider).launchArguments(services_.places, start)));
    return line;
}

Result<Spawned> SessionStarts::spawn(const Launch& launch, const AgentVariables& variables, std::size_t errorPlace)
{
    const std::uint64_t epoch = TRY(readProviderAuthorityEpoch(live().store));
    const std::string run = launch.order.target.incarnation.text();
    const GuardianKey key = guardianIncarnationKey(*live().guardianSecret, launch.order.target.incarnation);
    // The start below may point to this, so it has to live until spawnSessionProcess has returned.
    // An empty folder means no scope at all.
    const HomeScope home{.variable = "HOME", .folder = launch.files.home};
    SessionStart start;
    start.program = {.program = launch.files.program.path,
                     .arguments = TRY(commandLine(launch)),
                     .folder = launch.files.project,
                     .scope = home.folder.empty() ? nullptr : &home,
                     .serverPassword = {},
                     .agentVariables = variables.variables};
    // A server is run through the host's own executable: {path, "a"} becomes {self,
    // "opencode-server", path, "a"}. The program is set first because the insertion reads it. The
    // open descriptor isn't passed on in this case, as it belongs to the provider's program and
    // not to the one being executed.
    if (protocolOf(launch.order.provider).isServer) {
        start.program.program = korvo_host_self_executable();
        start.program.arguments.insert(start.program.arguments.begin(), {start.program.program, "opencode-server"});
    } else if (launch.files.runsByDescriptor) {
        start.executable = launch.files.program.file.get();
    }
    start.guardian = {.incarnation = run,
                      .epoch = epoch,
                      .key = key,
                      .project = launch.files.projectFolder.get()};
    start.errorPlace = errorPlace;
    return spawnSessionProcess(start);
}

Outcome SessionStarts::commit(Launch& launch, std::unique_ptr<LiveSession> session, const AgentVariables& variables)
{
    // Comes before everything that can fail, so that each early return below cancels the process.
    HeldProcess held(session->guardian);
    const Moment now = TRY(momentOf(live()));
    const std::string greeting =
        TRY(session->runtime.protocol().greeting(session->opening, session->runtime.address()));
    // The rows, the journaled greeting and the agent's group are stored together or not at all.
    // The greeting is made beforehand, so a failure there never opens a transaction.
    auto change = TRY(Transaction::begin(live().store));
    TRY(writeLaunchRows(live().store, live().ingestion.services().keys, live().random,
                        {.order = launch.order,
                         .project = launch.files.project,
                         .program = launch.files.program.path,
                         .verdict = launch.verdict ? &*launch.verdict : nullptr,
                         .tokenDigest = variables.tokenDigest,
                         .token = variables.token()},
                        now));
    TRY(journalRequests(live().store, launch.order.target, session->runtime.kind, greeting));
    TRY(keepAgentGroup(live().store, TRY(korvo_host_computer_start()), controlGroupOf(session->guardian)));
    TRY(change.commit());
    // From here on the store says that the run exists, so the process has to stay, and nothing
    // below returns an error.
    held.keep();

    addOwnLine(*session, greeting, live().durability.current());
    // Without a snapshot the process just isn't registered, and the start still succeeds.
    if (const auto guardian = korvo_host_process_snapshot(session->guardian))
        live().processes.add(guardian->identity, {launch.order.target.session, launch.order.target.incarnation});
    // Gives the session away, so all that reads it has to come before this.
    services_.sessions.add(std::move(session));
    live().sessionChanged(launch.order.target);
    // A resume has withdrawn the failures of the last run, which changes what needs attention; a
    // new session had none.
    if (launch.order.endedRun)
        live().attentionChanged(launch.order.target);
    return {};
}

} // namespace korvo::host
