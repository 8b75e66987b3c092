#include "host/provider/programs/ProviderCheck.h"

#include "base/JsonRecord.h"
#include "base/Random.h"
#include "base/testing/StandInAgent.h"
#include "base/testing/TemporaryFolder.h"
#include "host/platform/Processes.h"
#include "host/provider/programs/OpenCodeModels.h"
#include "host/provider/programs/ProviderModels.h"

#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

namespace korvo::host {
namespace {

// The order of the members matters: `search` takes its paths from `folder` and keeps a reference
// to `pins`, so both must be declared above it.
class ProviderCheckTest : public ::testing::Test {
protected:
    korvo::testing::TemporaryFolder folder;
    ExecutablePins pins;
    ProviderSearch search{pins, {.home = folder.path(), .path = folder.path()}};
    // A member rather than a local of `check`, as the texts of an installation that `check`
    // returns may lie in it and are compared afterwards.
    Arena arena;

    // Runs after the body of each test, also when an assertion has ended it early, so every test
    // checks as well that no process started by it is still below this one.
    ~ProviderCheckTest() override { EXPECT_TRUE(processesBelow(::getpid()).empty()); }

    void put(const char* name, std::string_view script) { korvo::testing::putStandInAgent(folder / name, script); }

    Result<Installation> check(std::string_view id)
    {
        return checkProviderReadiness(id, search, systemRandom(), arena);
    }
};

TEST_F(ProviderCheckTest, TellsWhetherAProgramCanBeUsed)
{
    // The script's first exit code answers whether the person has signed in, the part below
    // `[--version]` gives the version. So 2.1.358 with `exit 1` is `NeedsSignIn`, and being
    // unqualified alone doesn't make it incompatible. For Codex, 0.100.0 is refused as older
    // although the sign-in is fine, and still told as the version; "hello" holds no version, so
    // there is none to tell. The line with `!` shows that a warning doesn't get in the way of the
    // version.
    const struct {
        const char* name;
        const char* script;
        InstallationState state;
        std::optional<std::string> version;
        std::optional<Qualification> qualification;
        std::optional<VersionRefusal> refusal;
    } cases[] = {
        {"claude", "exit 0\n[--version]\n> 2.1.303 (Claude Code)\nexit 0\n", InstallationState::Ready, "2.1.303",
         Qualification::Qualified, {}},
        {"claude", "exit 1\n[--version]\n> 2.1.358 (Claude Code)\nexit 0\n", InstallationState::NeedsSignIn, "2.1.358",
         Qualification::Unqualified, {}},
        {"codex", "exit 0\n[--version]\n! a warning\n> codex-cli 0.100.0\nexit 0\n", InstallationState::Incompatible,
         "0.100.0", {}, VersionRefusal::Older},
        {"codex", "exit 0\n[--version]\n> hello\nexit 0\n", InstallationState::Incompatible, {}, {},
         VersionRefusal::Unrecognized},
    };
    // Each pass replaces the script that an earlier one has put under the same name.
    for (const auto& each : cases) {
        put(each.name, each.script);
        const auto found = check(each.name);
        ASSERT_TRUE(found) << errorName(found.error());
        EXPECT_EQ(found->state, each.state) << found->action;
        EXPECT_EQ(found->version, each.version);
        EXPECT_EQ(found->qualification, each.qualification);
        EXPECT_EQ(found->refusal, each.refusal);
    }
    // No script was put for OpenCode. A known program that isn't there is a result with the state
    // `Missing`, while an id that nobody knows is an error.
    EXPECT_EQ(check("opencode")->state, InstallationState::Missing);
    EXPECT_EQ(check("unheard-of").error(), Error::UnknownProvider);
    search.places.home = "relative";
    EXPECT_EQ(check("codex").error(), Error::HostHomeUnavailable);
}

TEST_F(ProviderCheckTest, AsksAcpAgentsWhatTheyCanDo)
{
    // The message "hello" has a method and no id, so it is no reply to the request: the check has
    // to pass over it and go on to the line with the id it has sent.
    put("goose", "< \"id\":\"korvo-initialize-v1\",\"method\":\"initialize\"\n"
                 "> {\"jsonrpc\":\"2.0\",\"method\":\"hello\"}\n"
                 "> {\"jsonrpc\":\"2.0\",\"id\":\"korvo-initialize-v1\",\"result\":{\"protocolVersion\":1,"
                 "\"agentCapabilities\":{\"loadSession\":true},"
                 "\"agentInfo\":{\"name\":\"Goose\",\"version\":\"1.2\"}}}\n");
    const auto goose = check("goose");
    ASSERT_TRUE(goose) << errorName(goose.error());
    // Comparing the whole text also covers what the agent left out: it told only `loadSession`, so
    // the other capabilities are false. The state stays `setup_required`, as this answer doesn't
    // show whether somebody has signed in.
    EXPECT_EQ(json::toText(*goose).value(),
              "{\"id\":\"goose\",\"provider\":\"acp\",\"executable_name\":\"goose\",\"arguments\":[\"acp\"],"
              "\"executable\":\"" + (folder / "goose") + "\",\"version\":\"1.2\",\"acp_capabilities\":{"
              "\"load_session\":true,\"system_prompt\":false,\"image\":false,\"audio\":false,"
              "\"embedded_context\":false,\"agent_name\":\"Goose\",\"agent_version\":\"1.2\"},\"permission_modes\":[],"
              "\"state\":\"setup_required\",\"start_blocked\":false,\"action\":\"ACP v1 negotiated without creating a "
              "session. Sign in on the host if required. Create a session to see its actual model and configuration "
              "choices.\"}");
}

TEST_F(ProviderCheckTest, NamesWhatIsWrongWithAnAnswer)
{
    // Each script breaks one rule of the conversation: the wrong `jsonrpc`, none at all, a result
    // for the id 1 that was never sent, a rejection, protocol version 2 instead of 1. 200 messages
    // that are no reply exceed what is read while waiting for one. An exit without an answer and
    // an empty line have errors of their own too.
    const struct {
        const char* script;
        Error error;
    } cases[] = {
        {"> {\"jsonrpc\":\"1.0\"}\n", Error::InvalidProviderMessage},
        {"> {\"id\":1}\n", Error::MissingProviderField},
        {"> {\"jsonrpc\":\"2.0\",\"id\":1,\"result\":{}}\n", Error::UnexpectedProviderResponse},
        {"> {\"jsonrpc\":\"2.0\",\"id\":\"korvo-initialize-v1\",\"error\":{}}\n", Error::ACPInitializationRejected},
        {"> {\"jsonrpc\":\"2.0\",\"id\":\"korvo-initialize-v1\",\"result\":{\"protocolVersion\":2}}\n",
         Error::UnsupportedProviderVersion},
        {"repeat 200\n> {\"jsonrpc\":\"2.0\",\"method\":\"x\"}\nend\n", Error::ProviderProbeOutputLimit},
        {"exit 3\n", Error::ProviderProbeFailed},
        {"> \n", Error::InvalidRequest},
    };
    // The same script goes to two agents, as they differ in what becomes of the fault: for Kimi it
    // is the error of the check, for Grok the check succeeds and the error's name ends the text of
    // `action`.
    for (const auto& each : cases) {
        put("kimi", each.script);
        EXPECT_EQ(check("kimi").error(), each.error) << each.script;
        put("grok", each.script); // which is never an error, as it can't be started anyway
        EXPECT_TRUE(check("grok")->action.ends_with(fmt::format("failed ({}).", errorName(each.error))));
    }
}

TEST_F(ProviderCheckTest, EndsAProgramThatNeverAnswers)
{
    // Reads for ever and prints nothing, so that nothing but the deadline can end the
    // conversation.
    put("codex", "repeat forever\n< x\nend\n");
    const std::string codex = folder / "codex";
    EXPECT_EQ(listCodexModels(codex, folder.path(), after(std::chrono::milliseconds(200))).error(),
              Error::ProviderProbeTimeout);
    // A deadline that has passed before the start gives the same error as one that passes during
    // the conversation.
    EXPECT_EQ(listCodexModels(codex, folder.path(), after(std::chrono::milliseconds(-1))).error(),
              Error::ProviderProbeTimeout);
}

TEST_F(ProviderCheckTest, EndsWhatAProgramHasStarted)
{
    const std::string pipe = folder / "pipe";
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    // Opened before the program starts, as the script's opening for writing would otherwise wait
    // for a reader. `O_NONBLOCK` lets this side open without a writer, and `O_CLOEXEC` keeps the
    // descriptor out of the programs that are started.
    const FileDescriptor reading(::open(pipe.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    put("kimi-itself", "< \"method\":\"initialize\"\n"
                       "> {\"jsonrpc\":\"2.0\",\"id\":\"korvo-initialize-v1\",\"result\":{\"protocolVersion\":1}}\n");
    // The shell opens the pipe as descriptor 3, and `sleep` inherits it. `setsid -f` puts `sleep`
    // into a session and process group of its own, where a signal to the agent's group doesn't
    // reach it. Then the shell closes its own descriptor, which leaves `sleep` as the only writer,
    // and becomes `kimi-itself`, which answers as usual.
    std::ofstream(folder / "kimi") << "#!/bin/sh\nexec 3>" << pipe
                                   << "\n/usr/bin/setsid -f /bin/sleep 1000\nexec 3>&-\nexec \"$0-itself\"\n";
    // A stream creates files without the right to execute them. The stream above is a temporary,
    // so the script is written and closed by now.
    std::filesystem::permissions(folder / "kimi", std::filesystem::perms::owner_all);
    const auto found = check("kimi");
    EXPECT_TRUE(found) << errorName(found.error());
    // Nothing is ever written to the pipe, so only a hang-up can end the wait; `poll` reports that
    // without being asked. `sleep` would hold the pipe for 1000 seconds, so a hang-up within 30
    // means that it was ended.
    pollfd closed{reading.get(), POLLIN, 0}; // when the last of its writers is gone
    ASSERT_EQ(::poll(&closed, 1, 30'000), 1);
    EXPECT_NE(closed.revents & POLLHUP, 0);
}

TEST_F(ProviderCheckTest, StopsListeningToAProgramThatSaysTooMuch)
{
    // The very first line would be a good version, but output without end counts as a fault, and
    // it is the limit on output that is reported, not the time.
    put("codex", "repeat forever\n> codex-cli 0.165.0\nend\n");
    const auto found = check("codex");
    ASSERT_FALSE(found);
    EXPECT_EQ(found.error(), Error::ProviderProbeOutputLimit);
}

TEST_F(ProviderCheckTest, ReadsAllPagesOfCodexsModels)
{
    // The script follows the order that `listCodexModels` keeps: initialize, reply, `initialized`,
    // then a page for each cursor. The replies need no `jsonrpc` member here. The hidden model "h"
    // lacks all the other fields, so it would fail the listing if it were read before being
    // skipped. "b" names neither a default effort nor `isDefault`, which may both be absent.
    put("codex",
        "< \"id\":\"korvo-initialize-v1\"\n"
        "> {\"id\":\"korvo-initialize-v1\",\"result\":{}}\n"
        "< {\"method\":\"initialized\"}\n"
        "< {\"id\":\"korvo-models-0\",\"method\":\"model/list\",\"params\":{\"limit\":32,\"includeHidden\":false,"
        "\"cursor\":null}}\n"
        "> {\"id\":\"korvo-models-0\",\"result\":{\"data\":["
        "{\"model\":\"a\",\"displayName\":\"A\",\"description\":\"\","
        "\"supportedReasoningEfforts\":[{\"reasoningEffort\":\"low\"}],\"defaultReasoningEffort\":\"low\","
        "\"isDefault\":true}],\"nextCursor\":\"more\"}}\n"
        "< \"cursor\":\"more\"\n"
        "> {\"id\":\"korvo-models-1\",\"result\":{\"data\":[{\"model\":\"h\",\"hidden\":true},{\"model\":\"b\","
        "\"displayName\":\"B\",\"description\":\"\",\"supportedReasoningEfforts\":[]}],\"nextCursor\":null}}\n");
    const auto models = listCodexModels(folder / "codex", folder.path(), after(conversationTime));
    ASSERT_TRUE(models) << errorName(models.error());
    // Two of the three entries: "a" from the first page and "b" from the second, without the
    // hidden one.
    ASSERT_EQ(models->size(), 2u);
    EXPECT_EQ(json::toText(models->at(0)).value(),
              R"({"model":"a","name":"A","description":"","efforts":["low"],"default_effort":"low","is_default":true,)"
              R"("variants":[]})");
    EXPECT_EQ(models->at(1).model, "b");
}

TEST_F(ProviderCheckTest, ReadsClaudesModelsAndTakesNoWrongOnes)
{
    // Puts a new script on each call, in which only the last members of the single model vary. The
    // "system" message before the reply must be passed over.
    const auto answer = [&](std::string_view model) {
        put("claude", fmt::format("< \"request_id\":\"korvo-models-init\"\n"
                                  "> {{\"type\":\"system\"}}\n"
                                  "> {{\"type\":\"control_response\",\"response\":{{\"subtype\":\"success\","
                                  "\"request_id\":\"korvo-models-init\",\"response\":{{\"models\":[{{\"value\":"
                                  "\"default\",\"displayName\":\"D\",\"description\":\"d\",{}}}]}}}}}}\n",
                                  model));
        return listClaudeModels(folder / "claude", folder.path(), after(conversationTime));
    };
    const auto models = answer(R"("supportsEffort":true,"supportedEffortLevels":["low","max"])");
    ASSERT_TRUE(models) << errorName(models.error());
    // The reply has no flag for this; it follows from the model's value being "default".
    EXPECT_TRUE(models->at(0).isDefault);
    EXPECT_EQ(models->at(0).efforts, (std::vector<std::string>{"low", "max"}));
    // Levels for a model that is said to support none contradict each other, so the whole list is
    // refused rather than the levels dropped.
    EXPECT_EQ(answer(R"("supportsEffort":false,"supportedEffortLevels":["low"])").error(), Error::InvalidModelCatalog);
    // The same level twice is refused as well. `claudeEfforts` doesn't compare the levels, so this
    // comes from adding the entry to the catalogue.
    EXPECT_EQ(answer(R"("supportsEffort":true,"supportedEffortLevels":["a","a"])").error(), Error::InvalidModelCatalog);
}

TEST_F(ProviderCheckTest, AsksOpenCodesServerWithItsPassword)
{
    const std::string server = std::filesystem::absolute("tests/stand-in-agent/opencode.py");
    const auto models = listOpenCodeModels(server, folder.path(), systemRandom());
    ASSERT_TRUE(models) << errorName(models.error());
    ASSERT_EQ(models->size(), 1u);
    EXPECT_EQ(json::toText(models->at(0)).value(),
              R"({"model":"m","name":"M","description":"","efforts":[],"is_default":true,"provider_id":"p",)"
              R"("variants":["high"]})");
}

TEST(OpenCodeModels, AreRefusedWholeForAnyFault)
{
    // Wraps the members of one model, which is listed under the key "m" of the provider "p". The
    // doubled braces are single ones in the result.
    const auto of = [](std::string_view model) {
        return readOpenCodeModels(
            fmt::format(R"({{"providers":[{{"id":"p","models":{{"m":{{{}}}}}}}],"default":{{}}}})", model));
    };
    EXPECT_TRUE(of(R"("id":"m","providerID":"p","name":"M")"));
    // Each case departs from the good model above in one point: an id other than its key, another
    // provider than the one it is listed under, a name that is no string, a field given twice, an
    // unknown status, and a `disabled` that isn't a boolean.
    const struct {
        std::string model;
        Error error;
    } cases[] = {
        {R"("id":"x","providerID":"p","name":"M")", Error::InvalidModelCatalog},
        {R"("id":"m","providerID":"q","name":"M")", Error::InvalidModelCatalog},
        {R"("id":"m","providerID":"p","name":1)", Error::InvalidModelCatalog},
        {R"("id":"m","id":"m","providerID":"p","name":"M")", Error::DuplicateField},
        {R"("id":"m","providerID":"p","name":"M","status":"preview")", Error::InvalidEnumTag},
        {R"("id":"m","providerID":"p","name":"M","variants":{"v":{"disabled":"yes"}})", Error::InvalidModelCatalog},
    };
    for (const auto& each : cases)
        EXPECT_EQ(of(each.model).error(), each.error) << each.model;
    // `providers` may not stand alone: here `default` is missing.
    EXPECT_EQ(readOpenCodeModels(R"({"providers":[]})").error(), Error::MissingField);
}

TEST(OpenCodeModels, ComeFromThisComputerAlone)
{
    // There are three outcomes: a port, nothing for a line that announces no address, so that the
    // next line can be tried, and an error for an address that isn't accepted.
    EXPECT_EQ(announcedPort("server listening on http://127.0.0.1:4096/ now").value(), 4096);
    EXPECT_EQ(announcedPort("starting").value(), std::nullopt);
    for (const char* const address : {"localhost:4096", "127.0.0.1:0", "127.0.0.1:", "127.0.0.1:70000", "0.0.0.0:1"})
        EXPECT_EQ(announcedPort(fmt::format("listening on http://{}", address)).error(), Error::InvalidModelCatalog);
}

} // namespace
} // namespace korvo::host
