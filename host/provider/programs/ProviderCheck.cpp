/*
 * Runs or greets an installed agent program and turns its answers into the state, version and
 * advice of its installation. `checkProvider` locates the program, then sends ACP agents an
 * initialize request and asks the others for their version. A program still `Found` after that can
 * go on to the readiness check, which looks at OpenCode's models or at the sign-in. Listing models
 * builds on these results, and verifying an executable puts a look at the file before and after
 * the check. `Problems` decides whether some troubles become an error or are told in the entry.
 */
#include "host/provider/programs/ProviderCheck.h"

#include "base/Arena.h"
#include "host/process/guardian/Walls.h"
#include "host/provider/Members.h"
#include "host/provider/RequestIds.h"
#include "host/provider/programs/Greetings.h"
#include "host/provider/programs/OpenCodeModels.h"
#include "host/provider/programs/ProgramDeclaration.h"
#include "host/provider/programs/ProgramFile.h"
#include "host/provider/programs/ProgramPath.h"
#include "host/provider/programs/ProgramRun.h"
#include "host/provider/programs/ProviderModels.h"

#include <algorithm>

namespace korvo::host {
namespace {

constexpr std::size_t longestVersionText = 16'384;
// Bounds the messages read while waiting for an answer, so an agent that sends nothing but
// notifications can't hold the check up without end.
constexpr int mostLines = 128;

constexpr std::string_view noVersion = "The selected executable did not report a recognized version. Check its path "
                                       "and set --provider-executable on the host to select the provider CLI.";
constexpr std::string_view newerVersion = "This version is newer than the one Korvo reviewed. It runs unqualified "
                                          "once its conformance check passes when a session starts.";
constexpr std::string_view noWalls = "Korvo checks this agent behind walls before it runs it, and this computer can't "
                                     "build them. Install bubblewrap and allow user namespaces on the host, then "
                                     "check again.";
constexpr std::string_view negotiated = "ACP v1 negotiated without creating a session. Sign in on the host if "
                                        "required. Create a session to see its actual model and configuration "
                                        "choices.";

// Sentences for a version that was refused. `Unrecognized` and `Conformance` share the last one.
std::string_view refusalAction(VersionRefusal refusal)
{
    switch (refusal) {
    case VersionRefusal::Older:
        return "This version is older than the one Korvo reviewed. Update the provider on the host, then check again.";
    case VersionRefusal::OutOfRange:
        return "This version is outside the range Korvo can run unqualified. Install the reviewed version, or update "
               "Korvo.";
    case VersionRefusal::Unrecognized:
    case VersionRefusal::Conformance:
        break;
    }
    return "Korvo can't read this version. Install the reviewed version, then check again.";
}

// Sets state, reason and advice together so that they agree. The version and qualification stay as
// they are, which lets a refused program still show its version.
void refuse(Installation& installation, VersionRefusal refusal, std::string_view action)
{
    installation.state = InstallationState::Incompatible;
    installation.refusal = refusal;
    installation.action = action;
}

// Needs an installation with an executable. An accepted version leaves the state that `locate`
// set, so `Found` afterwards means that the version wasn't refused. Failing to run the program is
// an error in either mode.
Outcome checkVersion(Installation& installation, const std::string& home, Problems problems)
{
    const ProgramOutput output = TRY(runProviderCommand(
        {.program = *installation.executable, .arguments = {"--version"}, .folder = home}, after(commandTime),
        longestVersionText));
    const auto version = reportedVersion(installation.kind, output.text);
    // With `Problems::failed` an unreadable version is an error; otherwise the entry tells of it
    // and the check itself succeeds.
    if (!version && problems == Problems::failed)
        return Error::ProviderVersionUnavailable;
    if (!version) {
        refuse(installation, VersionRefusal::Unrecognized, noVersion);
        return {};
    }
    // The view points into the output, which ends with this function, so the installation gets its
    // own copy.
    installation.version = std::string(*version);
    const VersionVerdict verdict = judgeVersion(programDeclaration(installation.kind)->versions(), *version);
    installation.qualification = verdict.qualification;
    if (verdict.refusal)
        refuse(installation, *verdict.refusal, refusalAction(*verdict.refusal));
    else if (verdict.qualification == Qualification::Unqualified)
        installation.action = newerVersion;
    return {};
}

// Passes over notifications that come first.
Result<json::Value> acpInitializeResult(ProviderChannel& agent)
{
    for (int line = 0; line < mostLines; ++line) {
        const json::Value message = TRY(agent.readMessage());
        // Every message is held to JSON-RPC 2.0, the ones passed over included.
        if (TRY(requiredStringMember(message, "jsonrpc")) != "2.0")
            return Error::InvalidProviderMessage;
        // A message without an id is a notification and is skipped. One with an id has to be the
        // answer to our request: another id, one that isn't a string, or a "method", which would
        // make it a request from the agent, ends the exchange.
        const json::Value* const id = message.find("id");
        if (!id)
            continue;
        if (id->string() != initializeId || message.find("method"))
            return Error::UnexpectedProviderResponse;
        // Looked at before the result, so an agent that declines is told apart from one whose
        // answer lacks a result.
        if (message.find("error"))
            return Error::ACPInitializationRejected;
        return requiredMember(message, "result");
    }
    return Error::ProviderProbeOutputLimit;
}

void keepVersion(Installation& installation, std::optional<std::string_view> version)
{
    // A longer version is left out without an error, and the greeting goes on. Unlike
    // `reportedVersion`, this looks at the length alone.
    if (version && version->size() <= 40)
        installation.version = std::string(*version);
}

// grok tells its version apart from the exchange's own members.
std::optional<std::string_view> grokVersion(const json::Value& result)
{
    // Each step may be absent, which gives no version. The text must also be three plain numbers,
    // so "1.2.3-beta" is left out.
    const json::Value* const meta = result.find("_meta");
    const json::Value* const member = meta ? meta->find("agentVersion") : nullptr;
    const auto version = member ? member->string() : std::nullopt;
    return version && parseVersionTriple(*version) ? version : std::nullopt;
}

// Starts the agent, sends one initialize request and reads the answer, without opening a session.
// The installation is changed only after the answer has been read and its capabilities understood,
// so an earlier failure leaves it as it was.
Outcome greetAcpAgent(Installation& installation, const std::string& home, Arena& arena)
{
    ProgramRun run{.program = *installation.executable, .arguments = {}, .folder = TRY(realPath(home))};
    run.arguments.assign(installation.arguments.begin(), installation.arguments.end());
    auto agent = TRY(ProviderChannel::start(run, after(commandTime)));
    TRY(agent.write(acpInitializeRequest()));
    const json::Value result = TRY(acpInitializeResult(agent));
    acp::Capabilities capabilities = TRY(acp::readCapabilities(result));
    // A blocked agent gives its version and nothing else. It keeps its state and advice and must
    // not reach the lines below, which would present it as ready for setup.
    if (installation.startBlocked) {
        keepVersion(installation, grokVersion(result));
        return {};
    }
    keepVersion(installation, capabilities.agentVersion);
    // These texts belong to the answer, which ends with this function. The copies live in the
    // caller's arena, so the arena has to outlive the installation.
    for (auto* const text : {&capabilities.agentName, &capabilities.agentVersion})
        if (*text)
            *text = TRY(arena.copy(**text));
    installation.acpCapabilities = capabilities;
    installation.state = InstallationState::SetupRequired;
    installation.action = negotiated;
    return {};
}

// A blocked agent can't be started anyway, so a failed greeting is added to its advice and the
// check succeeds. Running out of memory is still returned, as are the failures of agents that
// aren't blocked.
Outcome checkAcpAgent(Installation& installation, const std::string& home, Arena& arena)
{
    const Outcome greeted = greetAcpAgent(installation, home, arena);
    if (greeted || !installation.startBlocked || greeted.error() == Error::OutOfMemory)
        return greeted;
    installation.action += fmt::format(" ACP initialization failed ({}).", errorName(greeted.error()));
    return {};
}

// Finds the program. Without one that can be asked, the installation says why, or the error does.
Outcome locate(Installation& installation, const ProviderSearch& search, Problems problems,
               const std::optional<std::string>& executable)
{
    // A given path replaces the search, pins included. `startBlocked` still counts, so a blocked
    // kind doesn't become `Found` by this way.
    if (executable) {
        installation.executable = executable;
        installation.state = installation.startBlocked ? InstallationState::Incompatible : InstallationState::Found;
        return {};
    }
    const auto candidate = TRY(resolveInstallation(installation, search.pins, search.places));
    // `resolveInstallation` has already written its finding into the installation, so in the other
    // mode the candidate's error needs no further step.
    if (candidate && candidate->error && problems == Problems::failed)
        return *candidate->error;
    return {};
}

// Needs an installation that has an executable. OpenCode is asked by its own route with a random
// source, Codex and Claude within the time for a conversation.
Result<ModelCatalogue> modelsOf(const Installation& installation, const std::string& folder, RandomSource& random)
{
    switch (installation.kind) {
    case ProviderKind::Opencode:
        return listOpenCodeModels(*installation.executable, folder, random);
    case ProviderKind::Codex:
        return listCodexModels(*installation.executable, folder, after(conversationTime));
    case ProviderKind::Claude:
        return listClaudeModels(*installation.executable, folder, after(conversationTime));
    case ProviderKind::Terminal:
    case ProviderKind::Acp:
    case ProviderKind::Grok:
        break;
    }
    return Error::ModelCatalogUnsupported;
}

Outcome checkOpenCodeModels(Installation& installation, const std::string& home, RandomSource& random)
{
    // An empty list is a valid answer and leads to setup, while a failure to list is returned as
    // an error.
    const bool any = !TRY(listOpenCodeModels(*installation.executable, home, random)).empty();
    installation.state = any ? InstallationState::Ready : InstallationState::SetupRequired;
    installation.action = any ? "Supported OpenCode version and configured models detected. Select a project and "
                                "model; the provider validates access when starting."
                              : "OpenCode has no enabled models in the host home configuration. Configure a provider "
                                "or local model on the host, then check again. Project-specific models can be checked "
                                "after choosing a project.";
    return {};
}

Outcome checkSignIn(Installation& installation, const std::string& home)
{
    // Comes first: without walls the status command isn't run, and the sign-in stays unknown
    // instead of being called missing.
    if (!tryWalls()) {
        installation.state = InstallationState::SetupRequired;
        installation.action = noWalls;
        return {};
    }
    const bool claude = installation.kind == ProviderKind::Claude;
    // Claude is asked with "auth status", any other kind with "login status", which is Codex's
    // wording. A greeted ACP agent is `SetupRequired` and so doesn't get here.
    const ProgramOutput status = TRY(runProviderCommand(
        {.program = *installation.executable, .arguments = {claude ? "auth" : "login", "status"}, .folder = home},
        after(commandTime), longestVersionText));
    // The success of the command is the whole answer; its text isn't read.
    if (!status.succeeded) {
        installation.state = InstallationState::NeedsSignIn;
        installation.action = fmt::format("Sign in on the host with {}, then check again.",
                                          claude ? "claude auth login" : "codex login");
        return {};
    }
    installation.state = InstallationState::Ready;
    installation.action = installation.qualification == Qualification::Unqualified
        ? "Local sign-in detected. This version is newer than the one Korvo reviewed: sessions run unqualified once "
          "its conformance check passes when one starts."
        : "Supported version and local sign-in detected. The provider validates account access when starting.";
    return {};
}

} // namespace

Result<Installation> checkProvider(std::string_view id, const ProviderSearch& search, Problems problems, Arena& arena,
                                   const std::optional<std::string>& executable)
{
    // Built afresh for each check, so the entry found in it can be changed and moved out without
    // touching shared state.
    auto catalogue = buildProviderCatalogue();
    const auto found = std::ranges::find(catalogue, id, &Installation::id);
    if (found == catalogue.end())
        return Error::UnknownProvider;
    Installation& installation = *found;
    TRY(locate(installation, search, problems, executable));
    // There is nothing to run, and the entry already says why. Leaving before the home folder is
    // checked keeps a faulty home from hiding that answer.
    if (!installation.executable)
        return std::move(installation);
    const std::string home = TRY(search.places.checkedHome());
    if (installation.kind == ProviderKind::Acp)
        TRY(checkAcpAgent(installation, home, arena));
    else
        TRY(checkVersion(installation, home, problems));
    return std::move(installation);
}

Result<Installation> checkProviderReadiness(std::string_view id, const ProviderSearch& search, RandomSource& random,
                                            Arena& arena)
{
    Installation installation = TRY(checkProvider(id, search, Problems::reported, arena));
    // Any other state is already the final answer, with its own advice. Going on would overwrite
    // it, and could run a program that was refused.
    if (installation.state != InstallationState::Found)
        return installation;
    const std::string home = TRY(search.places.checkedHome());
    if (installation.kind == ProviderKind::Opencode)
        TRY(checkOpenCodeModels(installation, home, random));
    else
        TRY(checkSignIn(installation, home));
    return installation;
}

Result<ModelCatalogue> listProviderModels(std::string_view id, const std::string& folder, const ProviderSearch& search,
                                          RandomSource& random)
{
    const auto kind = valueNamed<ProviderKind>(id);
    if (!kind || !programDeclaration(*kind))
        return Error::ModelCatalogUnsupported;
    // Checked before a program is looked for or started, because the folder is later handed to the
    // provider's listing.
    if (!isAbsolutePathText(folder))
        return Error::InvalidPath;
    // May end with this function: of the installation, `modelsOf` uses the kind and the
    // executable, neither of which lies in the arena.
    Arena arena;
    // OpenCode's models are what shows whether it is ready.
    const bool openCode = kind == ProviderKind::Opencode;
    // OpenCode skips the readiness check, which would list the models of the home folder first. A
    // project's folder can have models that the home lacks, and it would then be turned away
    // wrongly.
    const Installation installation = TRY(openCode ? checkProvider(id, search, Problems::reported, arena)
                                                   : checkProviderReadiness(id, search, random, arena));
    // The state asked for follows from the check used: OpenCode stops at `Found`, the others must
    // have reached `Ready`.
    if (installation.state != (openCode ? InstallationState::Found : InstallationState::Ready))
        return Error::ProviderNotReady;
    return modelsOf(installation, folder, random);
}

Result<std::string> verifyQualifiedExecutable(std::string_view id, const std::string& path,
                                              const ProviderSearch& search)
{
    // Opening resolves links and a known launcher. The path found here is the one that is checked
    // and returned, so the caller starts the same file that gave its version.
    const ProgramFile before = TRY(openProgram(path));
    Arena arena;
    const Installation checked = TRY(checkProvider(id, search, Problems::failed, arena, before.path));
    // A newer version that may run unqualified is still `Found` and passes. A refused one is
    // `Incompatible`, and an unreadable one has already returned its own error.
    if (checked.state != InstallationState::Found)
        return Error::ProviderVersionUnsupported;
    // Opens the path first given and not the resolved one, so a link that was turned to another
    // program during the check is noticed as well as a file whose content changed.
    const auto after = openProgram(path);
    if (!after || after->path != before.path || after->identity != before.identity)
        return Error::ProviderExecutableChanged;
    return before.path;
}

} // namespace korvo::host
