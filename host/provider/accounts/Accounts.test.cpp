/*
 * Checks how an account's home is opened, which files in it bar a login, and how credential errors
 * travel as lines of text. Each fixture test has a temporary state folder of its own, so opening
 * the same account again within a test meets the folder and the files that earlier steps left
 * there. The last test needs no folder: it writes error lines and reads them back.
 */
#include "base/testing/TemporaryFolder.h"
#include "host/provider/accounts/AccountHome.h"
#include "host/provider/accounts/CredentialErrors.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

namespace korvo::host {
namespace {

namespace fs = std::filesystem;

class AccountHomeTest : public ::testing::Test {
protected:
    Result<HomeScope> open(AccountKind kind, std::string_view account = "work")
    {
        return openAccountHome(state.path(), kind, account);
    }

    // The stream is a temporary that closes at the end of its statement, so the text is written
    // before the mode becomes 0600, whatever the umask gave it.
    static void put(const HomeScope& home, const char* name, std::string_view text)
    {
        const std::string path = home.folder + '/' + name;
        std::ofstream(path) << text;
        fs::permissions(path, fs::perms::owner_read | fs::perms::owner_write);
    }

    korvo::testing::TemporaryFolder state;
};

TEST_F(AccountHomeTest, IsAPrivateFolderThatTheProgramIsSentTo)
{
    const auto codex = open(AccountKind::CodexNative);
    ASSERT_TRUE(codex) << errorName(codex.error());
    EXPECT_EQ(codex->variable, "CODEX_HOME");
    EXPECT_EQ(codex->folder, state / "accounts/codex-native/work");
    EXPECT_TRUE(codex->keepSessionBus && codex->holdCredentials);
    EXPECT_EQ(fs::status(codex->folder).permissions(), fs::perms::owner_all);
    EXPECT_EQ(open(AccountKind::CodexNative)->folder, codex->folder) << "and is there again";

    // The account becomes the last part of the folder's path, so an empty name, a step upwards and
    // a nested path are all refused.
    for (const char* const wrong : {"", "..", "a/b"})
        EXPECT_EQ(open(AccountKind::GroqApiKey, wrong).error(), Error::InvalidAccount) << wrong;
    // One bit is enough: 0700 becomes 0740, and the next opening fails.
    fs::permissions(codex->folder, fs::perms::group_read, fs::perm_options::add);
    EXPECT_EQ(open(AccountKind::CodexNative).error(), Error::UnsafeAccountProfile);
}

TEST_F(AccountHomeTest, TellsWhichLoginsCantBeUsed)
{
    const HomeScope codex = open(AccountKind::CodexNative).value();
    EXPECT_TRUE(checkSecureStorage(AccountKind::CodexNative, codex));
    EXPECT_TRUE(checkAccountReconnect(codex));
    put(codex, "auth.json", "{}");
    put(codex, "korvo-confined-oauth.v1", "1");
    EXPECT_EQ(checkSecureStorage(AccountKind::CodexNative, codex).error(), Error::AccountSecureStorageRequired);
    // The same folder with the same files passes for another kind, so the kind decides together
    // with the files.
    EXPECT_TRUE(checkSecureStorage(AccountKind::GroqApiKey, codex));
    EXPECT_EQ(checkAccountReconnect(codex).error(), Error::AccountReconnectRequired);

    put(open(AccountKind::ClaudeNative).value(), "korvo-claude-keychain", "/elsewhere/.claude");
    EXPECT_EQ(open(AccountKind::ClaudeNative)->secureStorage, "/elsewhere/.claude");
    // The file still holds an absolute path when this opens the home, so value() succeeds; the
    // relative path written here makes the next opening fail.
    put(open(AccountKind::ClaudeNative).value(), "korvo-claude-keychain", "elsewhere");
    EXPECT_EQ(open(AccountKind::ClaudeNative).error(), Error::UnsafeAccountProfile);
}

TEST(CredentialErrors, ComeBackFromAmongOtherLines)
{
    for (const Error error : {Error::AccountRateLimited, Error::AccountStorage, Error::ProviderContractChanged})
        EXPECT_EQ(readCredentialError("Hello\n  " + credentialErrorLine(error) + "\r\n"), error);
    // Errors can come back as others: a failed probe shares the word "provider", and OutOfMemory
    // has no word and goes out as "storage".
    EXPECT_EQ(readCredentialError(credentialErrorLine(Error::ProviderProbeFailed)), Error::AccountMetadataUnavailable);
    EXPECT_EQ(readCredentialError(credentialErrorLine(Error::OutOfMemory)), Error::AccountStorage);
    // The space after the colon is enough to miss, as lines are compared as text and not parsed as
    // JSON.
    EXPECT_EQ(readCredentialError(R"({"korvo_credential_error": "storage"})"), std::nullopt);
    EXPECT_EQ(readCredentialError(""), std::nullopt);
}

} // namespace
} // namespace korvo::host
