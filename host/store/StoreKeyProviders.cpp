/*
 * Reads, creates, installs and removes store keys, with one branch for each kind of provider.
 * Keyring keys are fetched, created and deleted through askHelper, which turns the helper's exit
 * status into an error; key files lie in the parent of the state directory and are handled through
 * its descriptor. A systemd credential is only read here. Each path ends in the same 32-byte
 * StoreKey, whether it was kept as digits or as raw bytes.
 */
#include "host/store/StoreKeyProviders.h"

#include "base/Text.h"
#include "host/platform/SecretStore.h"

#include <fcntl.h>
#include <unistd.h>

namespace korvo::host {
namespace {

using Provider = StoreKeyProvider;

constexpr const char* credentialName = "korvo-store-key";
constexpr std::size_t keySize = 32;

// What the helper's exit status says (StoreKeyHelper.h).
constexpr int succeeded = 0;
// Must stay equal to `missing` in StoreKeyHelper.cpp.
constexpr int noSuchItem = 3;

Result<SecretBytes> askHelper(const StoreKeyContext& context, const char* action, const KeyId& id)
{
    StoreKeyHelperRun run = context.runHelper(action, hexText(id), context.state.folder());
    // An empty exitStatus equals no number, so a helper that was given up on passes this test and
    // ends as `StoreLocked` at the next. Locked, failed and wrong arguments end there as well.
    if (run.exitStatus == noSuchItem)
        return Error::StoreKeyMissing;
    if (run.exitStatus != succeeded)
        return Error::StoreLocked;
    return std::move(run.output);
}

// A line of 64 digits.
Result<StoreKey> askHelperForKey(const StoreKeyContext& context, const char* action, const KeyId& id)
{
    const SecretBytes line = TRY(askHelper(context, action, id));
    // The line feed shows that the line came whole. Empty output fails here too, which keeps
    // `size() - 1` below from wrapping around.
    if (!line.text().ends_with('\n'))
        return Error::StoreLocked;
    auto key = decodeHex32Alt(line.text().substr(0, line.size() - 1));
    return key ? std::move(key) : Error::StoreLocked;
}

// The key's id plays no part here: a credential has one fixed name within the folder that systemd
// gives the service.
Result<StoreKey> readCredential()
{
    const char* const folder = std::getenv("CREDENTIALS_DIRECTORY");
    if (!folder)
        return Error::StoreLocked;
    const FileDescriptor file = openEntry(AT_FDCWD, std::string(folder) + '/' + credentialName, O_RDONLY);
    if (!file)
        return errno == ENOENT ? Error::StoreKeyMissing : Error::StoreLocked;
    // One byte more than a key, so that a longer credential shows. 32 raw bytes followed by a line
    // feed read as 33 and are a mismatch, not a key with its end cut off.
    Secret<keySize + 1> content;
    if (TRY(readUpTo(file.get(), content.mutableBytes())) != keySize)
        return Error::StoreKeyMismatch;
    return StoreKey(content.bytes().first<keySize>());
}

Result<StoreKey> readKeyFile(const StateFolder& state, const KeyId& id)
{
    const auto content = readPrivateStateFile(state.parent(), storeKeyFileName(id), keySize);
    // The bounded read's `InvalidStateRecord` means here that the content is no key. A file that
    // is too short, say 31 bytes, is caught by the size check below.
    if (!content)
        return content.error() == Error::InvalidStateRecord ? Error::StoreKeyMismatch : content.error();
    if (!*content)
        return Error::StoreKeyMissing;
    if ((*content)->size() != keySize)
        return Error::StoreKeyMismatch;
    return StoreKey::from(**content);
}

// Never in the place of another: whoever finds the name taken gets `StoreKeyFileExists`.
Outcome writeKeyFile(const StateFolder& state, const KeyId& id, const StoreKey& key)
{
    // O_EXCL makes the check and the creation one step, so two writers can't both get the name.
    const FileDescriptor file = openEntry(state.parent(), storeKeyFileName(id), O_WRONLY | O_CREAT | O_EXCL);
    if (!file)
        return errno == EEXIST ? Error::StoreKeyFileExists : storageError(errno, Error::StateRecordWriteFailed);
    TRY(writeAll(file.get(), key));
    // First the content, then the folder entry. Only after both may a caller write a header that
    // relies on this key.
    TRY(flushToDisk(file.get()));
    return flushToDisk(state.parent());
}

Outcome removeKeyFile(const StateFolder& state, const KeyId& id)
{
    if (::unlinkat(state.parent(), storeKeyFileName(id).c_str(), 0) != 0 && errno != ENOENT)
        return Error::UnsafeStateFile;
    return flushToDisk(state.parent());
}

Outcome installInKeyring(const KeyId& id, const StoreKey& key)
{
    SecretBytes text(2 * keySize);
    writeHex(key, reinterpret_cast<char*>(text.mutableBytes().data()));
    SecretBytes found;
    switch (korvo_host_secret_read(storeKeyService, hexText(id), found)) {
    case SecretAnswer::done:
        // Installing the same key twice succeeds. A different one is left as it is, since a store
        // may depend on it.
        return found == text ? Outcome() : Error::StoreKeyFileExists;
    case SecretAnswer::missing:
        if (korvo_host_secret_write(storeKeyService, hexText(id), text) != SecretAnswer::done)
            return Error::StoreLocked;
        return {};
    case SecretAnswer::locked:
    case SecretAnswer::failed:
        break;
    }
    return Error::StoreLocked;
}

} // namespace

Result<StoreKey> fetchStoreKey(const StoreKeyContext& context, Provider provider, const KeyId& id)
{
    switch (provider) {
    case Provider::Keychain:
    case Provider::SecretService:
        return askHelperForKey(context, "read", id);
    case Provider::SystemdCreds:
        return readCredential();
    case Provider::KeyFile:
        break;
    }
    return readKeyFile(context.state, id);
}

Result<StoreKey> createStoreKey(const StoreKeyContext& context, Provider provider, const KeyId& id)
{
    // The helper draws the random key itself and prints it, so what comes back has already been
    // read from the keyring once.
    if (provider != Provider::KeyFile)
        return askHelperForKey(context, "create", id);
    StoreKey key;
    TRY(context.random.fill(key.mutableBytes()));
    TRY(context.state.checkUnchanged());
    TRY(writeKeyFile(context.state, id, key));
    return key;
}

Outcome installStoreKey(const StoreKeyContext& context, Provider provider, const KeyId& id, const StoreKey& key)
{
    if (provider == Provider::SystemdCreds)
        return Error::StoreKeyImportUnsupported;
    if (provider != Provider::KeyFile)
        return installInKeyring(id, key);

    // Tries to create first and reads only when the name is taken. So an import that is repeated
    // after it succeeded ends well, while another key under this id stays and is reported.
    const Outcome written = writeKeyFile(context.state, id, key);
    if (written || written.error() != Error::StoreKeyFileExists)
        return written;
    return TRY(readKeyFile(context.state, id)) == key ? Outcome() : Error::StoreKeyFileExists;
}

Outcome removeStoreKey(const StoreKeyContext& context, Provider provider, const KeyId& id)
{
    switch (provider) {
    case Provider::Keychain:
    case Provider::SecretService:
        // Only the exit status counts; "delete" prints nothing.
        TRY(askHelper(context, "delete", id));
        return {};
    case Provider::SystemdCreds:
        return {}; // It belongs to whoever set up the service.
    case Provider::KeyFile:
        break;
    }
    return removeKeyFile(context.state, id);
}

Outcome probeKeyring(const StoreKeyContext& context)
{
    // The helper insists on two arguments, so an id has to be given, though "probe" ignores it.
    // Status 3 means no keyring here, hence the change from `StoreKeyMissing` to an error of its
    // own.
    const auto asked = askHelper(context, "probe", KeyId{});
    if (!asked && asked.error() == Error::StoreKeyMissing)
        return Error::StoreKeyProviderUnavailable;
    return asked ? Outcome() : asked.error();
}

std::string describeStoreKeyLocation(const StateFolder& state, Provider provider, const KeyId& id)
{
    switch (provider) {
    case Provider::Keychain:
        return fmt::format("login Keychain item, service {}, account {}", storeKeyService, hexText(id));
    case Provider::SecretService:
        return fmt::format("Secret Service item, schema {}, profile {}", storeKeyService, hexText(id));
    case Provider::SystemdCreds:
        return fmt::format("systemd credential {} of the host's service unit", credentialName);
    case Provider::KeyFile:
        break;
    }
    // For a state directory /a/state this gives /a/.korvo-store-key- and the id's 32 digits:
    // beside the directory, so a copy of the directory alone lacks the key.
    return state.parentPath() + '/' + storeKeyFileName(id);
}

// Reading, writing, removing and describing a key file all take the name from here. With another
// scheme, key files that exist would no longer be found.
std::string storeKeyFileName(const KeyId& id)
{
    return ".korvo-store-key-" + hexText(id);
}

} // namespace korvo::host
