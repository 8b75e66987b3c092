#include "host/provider/accounts/AccountHome.h"

#include "base/PrivateFile.h"
#include "base/Text.h"
#include "host/platform/StateEntries.h"
#include "host/provider/programs/ProgramPath.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>

namespace korvo::host {
namespace {

constexpr std::size_t longestMarker = 4'096;

FileDescriptor openFolder(int parent, const std::string& name)
{
    return openEntry(parent, name, O_RDONLY | O_DIRECTORY);
}

Result<FileDescriptor> makePrivateFolder(int parent, const std::string& name)
{
    if (::mkdirat(parent, name.c_str(), 0700) != 0 && errno != EEXIST)
        return Error::AccountStorage;
    FileDescriptor folder = openFolder(parent, name);
    struct stat status;
    if (!folder || ::fstat(folder.get(), &status) != 0)
        return Error::AccountStorage;
    if (!isPrivateFolder(status))
        return Error::UnsafeAccountProfile;
    TRY(flushToDisk(parent));
    return folder;
}

std::string_view homeVariable(AccountKind kind)
{
    switch (kind) {
    case AccountKind::CodexNative: return "CODEX_HOME";
    case AccountKind::ClaudeNative: return "CLAUDE_CONFIG_DIR";
    case AccountKind::GroqApiKey: break;
    }
    return "XDG_DATA_HOME";
}

// Claude Code's login can have been taken over from another folder, under whose name its secrets are still kept. Those of
// the usual folder have no name.
Result<std::string> secureStorageOf(int home)
{
    const auto marker = TRY(readPrivateStateFile(home, "korvo-claude-keychain", longestMarker));
    if (!marker)
        return std::string();
    std::string folder(asText(marker->bytes()));
    if (!isAbsolutePathText(folder))
        return Error::UnsafeAccountProfile;
    const auto person = realPath(ProgramPlaces::ofHost().home);
    return person && folder == *person + "/.claude" ? std::string() : folder;
}

Result<bool> hasEntry(const HomeScope& home, const std::string& name)
{
    const FileDescriptor folder = openFolder(AT_FDCWD, home.folder);
    const auto found = folder ? korvo_host_state_entry(folder.get(), name) : Result<bool>(Error::StorageFailed);
    return found ? found : Result<bool>(Error::StateDirectoryChanged);
}

} // namespace

Result<AccountKind> accountKindNamed(std::string_view name)
{
    const auto kind = valueNamed<AccountKind>(name);
    return kind ? Result<AccountKind>(*kind) : Error::UnsupportedAccountAdapter;
}

ProviderKind providerOf(AccountKind kind)
{
    switch (kind) {
    case AccountKind::CodexNative: return ProviderKind::Codex;
    case AccountKind::ClaudeNative: return ProviderKind::Claude;
    case AccountKind::GroqApiKey: break;
    }
    return ProviderKind::Opencode;
}

Result<HomeScope> openAccountHome(const std::string& stateFolder, AccountKind kind, std::string_view account)
{
    if (!isSafeName(account))
        return Error::InvalidAccount;
    FileDescriptor folder = openFolder(AT_FDCWD, stateFolder);
    if (!folder)
        return Error::AccountStorage;
    HomeScope home{.variable = std::string(homeVariable(kind)), .folder = stateFolder};
    for (const std::string_view name : {std::string_view("accounts"), nameOf(kind), account}) {
        folder = TRY(makePrivateFolder(folder.get(), std::string(name)));
        home.folder.append("/").append(name);
    }
    home.keepSessionBus = kind != AccountKind::ClaudeNative;
    home.holdCredentials = true;
    if (kind == AccountKind::ClaudeNative)
        home.secureStorage = TRY(secureStorageOf(folder.get()));
    return home;
}

Outcome checkAccountReconnect(const HomeScope& home)
{
    return TRY(hasEntry(home, "korvo-confined-oauth.v1")) ? Error::AccountReconnectRequired : Outcome();
}

Outcome checkSecureStorage(AccountKind kind, const HomeScope& home)
{
    const bool isPlain = kind == AccountKind::CodexNative && TRY(hasEntry(home, "auth.json"));
    return isPlain ? Error::AccountSecureStorageRequired : Outcome();
}

} // namespace korvo::host
