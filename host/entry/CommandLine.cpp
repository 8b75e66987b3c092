#include "host/entry/CommandLine.h"

#include "base/Random.h"
#include "host/entry/DaemonCommand.h"
#include "host/entry/StartupFailure.h"
#include "host/entry/StoreKeyCommand.h"
#include "host/entry/Usage.h"
#include "host/platform/Signals.h"
#include "host/process/OfflineProbe.h"
#include "host/process/PracticeAgent.h"
#include "host/process/StoreKeyRun.h"
#include "host/process/guardian/Guardian.h"
#include "host/process/guardian/Walls.h"
#include "host/provider/opencode/Server.h"
#include "host/provider/programs/CodexSchema.h"
#include "host/store/StoreKeyHelper.h"

#include <csignal>
#include <sys/resource.h>
#include <unistd.h>

namespace korvo::host {
namespace {

using Words = std::span<const std::string_view>;

int print(std::string_view text)
{
    return writeAll(STDOUT_FILENO, asBytes(text)) ? 0 : 1;
}

int guardian(Words words, const Texts&)
{
    return runGuardian(words);
}

int confinedAgent(Words words, const Texts&)
{
    return runConfinedAgent(words);
}

int confinedProviderProbe(Words words, const Texts&)
{
    return runConfinedProbe(words);
}

// Goes on as the program, so that what is said here is only of a failure.
int offlineProviderProbe(Words words, const Texts& texts)
{
    constexpr int notStarted = 150; // programs hardly end with it themselves
    korvo_host_probe_exec({words.begin() + 1, words.end()});
    (void)fail(texts, Error::ProviderProbeFailed);
    return notStarted;
}

int storeKeyHelper(Words words, const Texts&)
{
    return runStoreKeyHelper(words.subspan(1));
}

int storeKey(Words words, const Texts& texts)
{
    StartupFailure failure;
    const auto done = runStoreKeyCommand(words.subspan(1), runStoreKeyProgram, failure);
    return done ? print(*done) : fail(texts, done.error(), failure);
}

// What it finds is for those who update the host, not about a host that doesn't start.
int checkProviderSchema(Words words, const Texts&)
{
    const std::string folder(words[1]);
    const Outcome checked = checkCodexSchema(folder);
    if (!checked)
        (void)writeAll(STDERR_FILENO, asBytes(fmt::format("{} ({})\n", folder, errorName(checked.error()))));
    return checked ? 0 : 1;
}

int practiceAgent(Words, const Texts& texts)
{
    const Outcome done = runPracticeAgent(STDIN_FILENO, STDOUT_FILENO);
    return done ? 0 : fail(texts, done.error());
}

int openCodeServer(Words words, const Texts& texts)
{
    const std::vector<std::string> command(words.begin() + 1, words.end());
    const auto status = opencode::runServer(command, STDIN_FILENO, systemRandom());
    return status ? *status : fail(texts, status.error());
}

int help(Words, const Texts& texts)
{
    return print(agentHint(texts) + helpText(texts));
}

int version(Words, const Texts&)
{
    return print(versionLine());
}

constexpr std::size_t any = static_cast<std::size_t>(-1);

struct Subcommand {
    std::string_view word;
    int (*run)(Words words, const Texts& texts); // none: this build hasn't got it
    std::size_t fewest = 0;                      // words that may follow; with others it isn't this subcommand
    std::size_t most = any;
};
constexpr Subcommand subcommands[] = {
    {"guardian", guardian},
    {"confined-agent", confinedAgent},
    {"confined-provider-probe", confinedProviderProbe, 2},
    {"offline-provider-probe", offlineProviderProbe, 1},
    {"check-provider-schema", checkProviderSchema, 1, 1},
    {"account-credential-helper", nullptr},
    {"store-key-helper", storeKeyHelper},
    {"store-key", storeKey},
    {"backup", nullptr},
    {"restore", nullptr},
    {"rotate-keys", nullptr},
    {"choose-copy", nullptr},
    {"agent", nullptr},
    {"gateway", nullptr},
    {"device", nullptr},
    {"practice-agent", practiceAgent},
    {"opencode-server", openCodeServer, 1},
    {"state-data", nullptr},
    {"end-sessions", nullptr},
    {"fresh-host", nullptr},
    {"trust-generation", nullptr},
    {"--help", help, 0, 0},
    {"-h", help, 0, 0},
    {"help", help, 0, 0},
    {"--version", version, 0, 0},
};

// An agent's command may have its format in front: "--format json agent …" or "--format=json agent …".
std::string_view subcommandIn(Words words)
{
    if (words.size() > 2 && words[0] == "--format" && words[2] == "agent")
        return "agent";
    if (words.size() > 1 && words[0].starts_with("--format=") && words[1] == "agent")
        return "agent";
    return words.empty() ? "" : words[0];
}

// What a launcher may have left, and what would show secrets or end the process where an error is wanted.
Outcome settleProcess()
{
    const rlimit none = {0, 0};
    if (::setrlimit(RLIMIT_CORE, &none) != 0)
        return Error::SystemResources;
    for (const int signal : {SIGPIPE, SIGIO})
        std::signal(signal, [](int) {}); // not ignored, which the programs that we start would inherit
    return korvo_host_reset_signal_mask();
}

} // namespace

int runCommandLine(const std::vector<std::string_view>& words)
{
    const Texts texts(languageOfEnvironment());
    if (const Outcome settled = settleProcess(); !settled)
        return fail(texts, settled.error());

    const auto found = std::ranges::find(subcommands, subcommandIn(words), &Subcommand::word);
    const std::size_t following = words.empty() ? 0 : words.size() - 1;
    if (found == std::end(subcommands) || following < found->fewest || following > found->most)
        return runDaemon(words, texts);
    return found->run ? found->run(words, texts) : failNotInThisBuild(texts, found->word);
}

} // namespace korvo::host
