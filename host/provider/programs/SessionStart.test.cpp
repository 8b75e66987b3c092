/*
 * Checks what is put together when a session starts: command lines, the prompt, the agent's
 * variables and token, the session's records and the choice of program. The plain tests compare
 * whole texts, since order and quoting matter to the programs that receive them. Those built on
 * `SessionStartTest` work on a real store and read the tables back, so they also fix what is
 * written there. Stored verdicts are tested here too, because they need that store.
 */
#include "host/provider/programs/AgentPrompt.h"
#include "host/provider/programs/AgentVariables.h"
#include "host/provider/programs/LaunchArguments.h"
#include "host/provider/programs/Qualification.h"
#include "host/provider/programs/SessionExecutable.h"
#include "host/provider/programs/SessionStartRecords.h"

#include "base/Hash.h"
#include "base/Text.h"
#include "base/testing/SeededRandom.h"
#include "host/session/testing/SessionTest.h"

#include <filesystem>
#include <fstream>

namespace korvo::host {
namespace {

// The slashes at the end and the quotes in the name are there on purpose: they show where a path
// is tidied up and where a name must be escaped.
const HostPlaces host{.stateFolder = "/state//", .executable = "/bin/korvo \"host\"", .offersMcp = true};
constexpr std::string_view session = "000102030405060708090a0b0c0d0e0f";

std::string joined(const LaunchArguments& arguments)
{
    return fmt::format("{}", fmt::join(arguments, "\n"));
}

TEST(LaunchArguments, GiveClaudeCodeItsWholeCommandLine)
{
    // The person's own arguments ask for `bypassPermissions`, but the session is started with
    // `plan`. In the expected text the person's option keeps its place and its value becomes
    // `plan`, so a later option can't override the session's mode.
    const std::string own[] = {"--debug", "--permission-mode", "bypassPermissions"};
    const auto arguments = claudeLaunchArguments(host,
                                                 {.session = session,
                                                  .model = "opus",
                                                  .effort = "high",
                                                  .permission = "plan",
                                                  .conversation = "thread",
                                                  .organization = "org",
                                                  .promptFile = "/prompt",
                                                  .keepsNoPromptSnapshot = true},
                                                 own);
    ASSERT_TRUE(arguments);
    EXPECT_EQ(joined(*arguments),
              "--print\n--input-format\nstream-json\n--output-format\nstream-json\n--verbose\n--permission-mode\nplan\n"
              "--permission-prompts\nhost\n--permission-prompt-tool\nstdio\n--include-partial-messages\n--debug\n"
              "--permission-mode\nplan\n--resume=thread\n--add-dir\n/state/assets/000102030405060708090a0b0c0d0e0f\n"
              "--append-system-prompt-file\n/prompt\n--system-prompt-snapshot=off\n"
              "--plugin-dir\n/state/assets/agent-plugin\n--mcp-config\n"
              R"({"mcpServers":{"korvo":{"type":"stdio","command":"/bin/korvo \"host\"","args":["agent","mcp"]}}})"
              "\n--model=opus\n--effort=high\n--settings\n"
              R"({"forceLoginMethod":"claudeai","forceLoginOrgUUID":"org"})");

    // Without a prompt file the built-in prompt is passed as text, and without a permission the
    // mode is `manual`. The text ends with the plugin folder, so no server, model, effort or
    // settings follow when they aren't given.
    HostPlaces silent = host;
    silent.offersMcp = false;
    const std::string plain = joined(claudeLaunchArguments(silent, {.session = session}, {}).value());
    EXPECT_TRUE(plain.ends_with("\n--append-system-prompt\n" + std::string(agentPrompt) +
                                "\n--plugin-dir\n/state/assets/agent-plugin"));
    EXPECT_TRUE(plain.contains("--permission-mode\nmanual\n"));
    EXPECT_TRUE(codexMcpArguments(silent).empty());
    EXPECT_EQ(codexMcpArguments(host)[1], R"(mcp_servers.korvo.command="/bin/korvo \"host\"")");

    // The session's name becomes part of the assets path, so a name that climbs out of the folder
    // is refused.
    EXPECT_EQ(claudeLaunchArguments(host, {.session = "../x"}, {}).error(), Error::InvalidIdentifier);
    EXPECT_EQ(claudeLaunchArguments(host, {.session = session}, LaunchArguments(80, "x")).error(),
              Error::InvalidArgument);
}

TEST(LaunchArguments, TakeAnotherPermissionMode)
{
    // The last option has no value behind it. It is left as it is, while the first one takes the
    // new mode.
    const LaunchArguments given{"--permission-mode", "plan", "x", "--permission-mode"};
    EXPECT_EQ(joined(withPermissionMode(given, "auto").value()), "--permission-mode\nauto\nx\n--permission-mode");
    // An unknown mode is an error only where there is an option to change. With just `x` given,
    // the same `Plan` goes unnoticed and the arguments come back as they were.
    EXPECT_EQ(withPermissionMode(given, "Plan").error(), Error::UnsupportedPermissionMode);
    EXPECT_EQ(joined(withPermissionMode({"x"}, "Plan").value()), "x");
    EXPECT_EQ(joined(withPermissionMode({"--permission-mode=bypassPermissions", "x"}, "manual").value()),
              "--permission-mode=manual\nx");
}

TEST(LaunchArguments, KeepTheSignInOfCodexsAccountsApart)
{
    const auto of = [](std::string_view adapter, LaunchArguments given, CodexCredentials credentials) {
        return joined(withAccountOverrides(adapter, std::move(given), credentials).value());
    };
    // Begins and ends with a line break, so it fits between the credential store and the command.
    // The overrides have to stand before the command.
    const std::string rest = "\n-c\nforced_login_method=\"chatgpt\"\n-c\nmodel_provider=\"openai\"\n";
    const std::string keyring = "-c\ncli_auth_credentials_store=\"keyring\"" + rest;
    // This sign-in is pointed to the keyring although the account's credentials are given as
    // `file`, whereas `app-server` gets the store it was given. A login with the argument `x` gets
    // no overrides at all.
    EXPECT_EQ(of("codex-native", {"login", "--device-auth"}, CodexCredentials::file), keyring + "login\n--device-auth");
    EXPECT_EQ(of("codex-native", {"app-server"}, CodexCredentials::file),
              "-c\ncli_auth_credentials_store=\"file\"" + rest + "app-server");
    EXPECT_EQ(of("codex-native", {"login", "x"}, CodexCredentials::keyring), "login\nx");
    EXPECT_EQ(of("claude-native", {"login"}, CodexCredentials::keyring), "login");
    EXPECT_EQ(withAccountOverrides("other", {}, CodexCredentials::keyring).error(), Error::UnsupportedAccountAdapter);
}

TEST(AgentPrompt, TellsALastingHomeWhatWasWrittenForIt)
{
    // Fixes the length, so that a change to the prompt's wording doesn't slip in unnoticed.
    EXPECT_EQ(agentPrompt.size(), 399u);
    // With no memory and nothing from the owner there is no home prompt. The memory alone is
    // enough to get one, and the owner's fields then appear as empty texts.
    EXPECT_EQ(homePrompt({.session = "s", .workspace = "w"}).value(), std::nullopt);
    const auto prompt = homePrompt({.session = "s", .workspace = "w", .memory = "a \"note\""}).value();
    ASSERT_TRUE(prompt);
    EXPECT_TRUE(prompt->starts_with(std::string(agentPrompt) + "\n\nThis session is a lasting Korvo home."));
    EXPECT_TRUE(prompt->ends_with(
        "\n" R"({"session":"s","workspace":"w","owner_context":{"role_name":"","description":"","instructions":""},)"
        R"("memory_data":{"source":"Korvo session home memory","text":"a \"note\""}})"));

    const korvo::testing::TemporaryFolder folder;
    // The link leads to a file that doesn't exist. Writing through it would create `elsewhere`, so
    // its absence afterwards shows that the link was replaced and not followed.
    std::filesystem::create_symlink(folder / "elsewhere", folder / ".korvo-home");
    EXPECT_EQ(writeHomePrompt(folder.path(), "prompt").value(), folder / ".korvo-home");
    EXPECT_FALSE(std::filesystem::exists(folder / "elsewhere"));
    EXPECT_EQ(std::filesystem::status(folder / ".korvo-home").permissions(),
              std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
}

class SessionStartTest : public testing::SessionTest {};

TEST_F(SessionStartTest, LetsAnAgentInByItsToken)
{
    korvo::testing::SeededRandom random;
    const core::SessionTarget agent = addSession(1);
    const AgentVariables made = makeAgentVariables(host, agent, random).value();
    ASSERT_EQ(made.variables.size(), 4u);
    EXPECT_EQ(made.variables[0],
              fmt::format("KORVO_AGENT={}/{}/{}", agent.host.text(), agent.session.text(), agent.incarnation.text()));
    // The state folder is joined as it stands: `/state//` and `/agent.sock` give three slashes.
    EXPECT_EQ(made.variables[2], "KORVO_AGENT_SOCKET=/state///agent.sock");
    EXPECT_EQ(made.variables[3], "KORVO=" + host.executable);
    // The digest is taken over the token's bytes, not over its hex text, so whoever checks a token
    // must decode it first.
    EXPECT_EQ(digest<Sha256>(readHex(made.token()).value()), made.tokenDigest);
    // The same source of randomness goes on from where it was, so even the same agent gets another
    // token on the next call.
    EXPECT_NE(makeAgentVariables(host, agent, random)->token(), made.token());

    ASSERT_TRUE(inTransaction([&] { return insertAgentCredential(*store, agent, made.tokenDigest); }));
    // The expected row holds the digest, not the token.
    EXPECT_EQ(rows("SELECT session,digest FROM agent_credentials"),
              agent.session.text() + "|" + hexText(made.tokenDigest));
}

TEST_F(SessionStartTest, GivesAChildTheRootOfItsParent)
{
    const auto id = [](Byte number) { return target(number).session; };
    for (const Byte number : {1, 2, 3, 4})
        addSession(number);
    // A session without a parent was started by a human and is its own root. The third one has the
    // second as its parent, yet its root is the first: the root is handed down from the parent.
    ASSERT_TRUE(insertSessionOrigin(*store, id(1), {}));
    ASSERT_TRUE(insertSessionOrigin(*store, id(2), id(1)));
    ASSERT_TRUE(insertSessionOrigin(*store, id(3), id(2)));
    // The unknown parent itself is taken as the root, so the row is still written.
    ASSERT_TRUE(insertSessionOrigin(*store, id(4), id(9))); // of which nothing is known
    EXPECT_EQ(rows("SELECT origin,root FROM session_origins ORDER BY session"),
              fmt::format("human|{0}\nagent|{0}\nagent|{0}\nagent|{1}", id(1).text(), id(9).text()));
}

TEST_F(SessionStartTest, GoesOnWithAnotherProgramOnlyOnceItHasEnded)
{
    const core::SessionTarget running = addSession(1);
    const auto reset = [&] {
        return inTransaction([&] {
            return resetEndedSessionProvider(*store, running.session, ProviderKind::Codex, "/codex", {.model = "m"});
        });
    };
    // A picture of the whole store, to show that the refused change left nothing half done.
    const std::string before = everything();
    EXPECT_EQ(reset().error(), Error::SessionRunning);
    EXPECT_EQ(everything(), before);
    store->execute("UPDATE sessions SET state='ended'").value();
    ASSERT_TRUE(reset());
    // The old arguments were meant for the former program, so they are emptied along with the
    // change of provider and executable. The settings are replaced as well.
    EXPECT_EQ(rows("SELECT provider,executable,arguments FROM sessions"), "codex|/codex|[]");
    EXPECT_EQ(rows("SELECT value FROM meta WHERE key LIKE 'session-settings/%'"), R"({"model":"m"})");
}

TEST_F(SessionStartTest, HoldsAVerdictForOneFileAndOneDeclaration)
{
    const std::string path = folder / "claude";
    // The literal is split because `E` is a hex digit: written in one piece, the escape would read
    // on as `\x7fE`. The stream is a temporary and closes at the end of the statement, so the file
    // is complete before it is opened below.
    std::ofstream(path) << "\x7f" "ELF";
    const ProgramFile program = openProgram(path).value();
    // Opens the file anew on each call, so that the lookup uses the identity of what is there now.
    const auto stored = [&](ProviderKind kind) {
        return readQualification(*store, kind, openProgram(path).value()).value();
    };
    EXPECT_FALSE(stored(ProviderKind::Claude));

    ExecutableVerdict verdict{.executable = program.path,
                              .identity = program.identity,
                              .version = "2.1.303",
                              .reviewed = "2.1.303",
                              .state = Qualification::Qualified,
                              .refusal = {}};
    ASSERT_TRUE(storeQualification(*store, ProviderKind::Claude, verdict, now));
    EXPECT_EQ(stored(ProviderKind::Claude)->state, Qualification::Qualified);
    // The same file under another provider has no verdict, as the provider is part of the key.
    EXPECT_FALSE(stored(ProviderKind::Codex));

    const struct {
        VersionRefusal refusal;
        Error error;
    } refusals[] = {{VersionRefusal::Older, Error::ProviderVersionOlder},
                    {VersionRefusal::OutOfRange, Error::ProviderVersionOutOfRange},
                    {VersionRefusal::Unrecognized, Error::ProviderVersionUnavailable},
                    {VersionRefusal::Conformance, Error::ProviderConformanceFailed}};
    // Each round overwrites the row of the one before. What comes back must be the refusal just
    // stored, not the qualified state from above.
    for (const auto& each : refusals) {
        verdict.state = {};
        verdict.refusal = each.refusal;
        ASSERT_TRUE(storeQualification(*store, ProviderKind::Claude, verdict, now));
        EXPECT_EQ(refusalError(*stored(ProviderKind::Claude)->refusal), each.error);
    }

    // The path stays the same and only the content grows, which is enough to make the stored
    // verdict void.
    std::ofstream(path, std::ios::app) << "replaced";
    EXPECT_FALSE(stored(ProviderKind::Claude));
    // With the new identity the verdict is found again. This leaves the contract as the only thing
    // that differs in the last check.
    verdict.identity = openProgram(path)->identity;
    ASSERT_TRUE(storeQualification(*store, ProviderKind::Claude, verdict, now));
    EXPECT_TRUE(stored(ProviderKind::Claude));
    store->execute("UPDATE provider_qualifications SET contract='older'").value();
    EXPECT_FALSE(stored(ProviderKind::Claude));
}

TEST(SessionExecutable, IsTheHostsChoiceOrThePersons)
{
    const korvo::testing::TemporaryFolder folder;
    const std::string codex = folder / "codex";
    std::ofstream(codex) << "\x7f" "ELF";
    // A file made by a stream has no right to be executed, so it is granted here before the
    // search.
    std::filesystem::permissions(codex, std::filesystem::perms::owner_all);
    const ProgramPlaces places{.home = "", .path = folder.path()};
    ExecutablePins pins;
    const auto resolve = [&](ProviderKind kind, std::optional<std::string_view> wanted) {
        return resolveProviderExecutable(kind, wanted, pins, places);
    };
    EXPECT_EQ(resolve(ProviderKind::Codex, {}).value(), codex);
    // Nothing is pinned yet, so a named program is taken without a look at whether it exists. Once
    // the pin is set below, the same call is refused.
    EXPECT_EQ(resolve(ProviderKind::Codex, "/other").value(), "/other");
    // Claude has a default but isn't in the folder, which is an error. `Acp` has no default, so
    // nothing is found and that is no error.
    EXPECT_EQ(resolve(ProviderKind::Claude, {}).error(), Error::ProviderNotReady);
    EXPECT_EQ(resolve(ProviderKind::Acp, {}).value(), std::nullopt);
    ASSERT_TRUE(pins.set({"codex", codex}));
    EXPECT_EQ(resolve(ProviderKind::Codex, "/other").error(), Error::ProviderExecutableMismatch);
    EXPECT_EQ(resolve(ProviderKind::Codex, codex).value(), codex);

    ProviderKind culprit{};
    EXPECT_TRUE(checkProviderSwitch(ProviderKind::Codex, ProviderKind::Claude, culprit));
    EXPECT_EQ(checkProviderSwitch(ProviderKind::Opencode, ProviderKind::Claude, culprit).error(),
              Error::ResumeNotSupported);
    // Claude could go on with Codex's session, so the kind that stands in the way is the stored
    // one, not the one asked for.
    EXPECT_EQ(culprit, ProviderKind::Opencode);
}

} // namespace
} // namespace korvo::host
