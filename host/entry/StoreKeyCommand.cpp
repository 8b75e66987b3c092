/*
 * Carries out the three store-key commands on the state directory of a host that doesn't run. The
 * arguments become a `Request`, the directory is opened and its store header loaded, and one of
 * three functions moves the key between a file, the place that the header names and the keyring.
 * Each of them that handles a key first opens the header's key slot with it, so that a key of
 * another store is turned away before anything is written. What was done is returned as one line
 * of JSON.
 */
#include "host/entry/StoreKeyCommand.h"

#include "base/JsonRecord.h"
#include "base/PrivateFile.h"
#include "host/entry/ExportedStoreKey.h"
#include "host/entry/StartupFailure.h"

namespace korvo::host {
namespace {

enum class Action : std::uint8_t { exportKey, importKey, moveToKeyring };

// The words by which `valueNamed` recognizes the first argument; any other word is refused.
constexpr auto names(Enumeration<Action>)
{
    return enumeration<Action>(
        {{"export", Action::exportKey}, {"import", Action::importKey}, {"move-to-keyring", Action::moveToKeyring}});
}

struct Request {
    Action action;
    std::string stateDirectory;
    std::string file;
};

Result<Request> readArguments(std::span<const std::string_view> arguments)
{
    const auto action = arguments.empty() ? std::nullopt : valueNamed<Action>(arguments[0]);
    // The action and one option with its value make 3 words, with two options 5. Both counts are
    // odd, so `arguments[place + 1]` below always exists.
    if (!action || arguments.size() != (action == Action::moveToKeyring ? 3 : 5))
        return Error::InvalidStoreKeyCommand;
    Request request{.action = *action};
    for (std::size_t place = 1; place < arguments.size(); place += 2) {
        if (arguments[place] == "--state-dir")
            request.stateDirectory = arguments[place + 1];
        else if (arguments[place] == "--file")
            request.file = arguments[place + 1];
        else
            return Error::InvalidStoreKeyCommand;
    }
    const bool needsFile = action != Action::moveToKeyring;
    // This also catches an option given twice: in "export --file /a --file /b" the second file
    // replaces the first and the state directory stays empty.
    if (request.stateDirectory.empty() || (needsFile && !request.file.starts_with('/')))
        return Error::InvalidStoreKeyCommand;
    return request;
}

struct Done {
    std::uint64_t version = 1;
    Action action;
    StoreKeyProvider provider;
    KeyId keyId;
    // Set only by the actions that use a file; otherwise the member is left out of the JSON.
    std::optional<std::string> file;
};

constexpr auto members(Record<Done>)
{
    return record(required("version", &Done::version), required("action", &Done::action),
                  required("provider", &Done::provider), required("key_id", &Done::keyId),
                  optional("file", &Done::file, omittedWhenAbsent));
}

Outcome exportKey(const StoreKeyContext& context, const StoreHeader& header, const std::string& file)
{
    const StoreKey key = TRY(fetchStoreKey(context, header.provider, header.keyId));
    // Only success matters here, the opened slot isn't used: a key that doesn't fit the header
    // must not be exported.
    TRY(openStoreKeySlot(header, key));
    return writeExportedStoreKey(file, key);
}

Outcome importKey(const StoreKeyContext& context, const StoreHeader& header, const std::string& file)
{
    const StoreKey key = TRY(readExportedStoreKey(file));
    // Has to come before the installation, or the key of another store could end up where this
    // store expects its own.
    TRY(openStoreKeySlot(header, key));
    return installStoreKey(context, header.provider, header.keyId, key);
}

// The header changes last, when the keyring has shown that it gives the key back.
Outcome moveToKeyring(const StoreKeyContext& context, StoreHeader& header)
{
    // Already there: the command succeeds without writing, and can so be repeated.
    if (header.provider == StoreKeyProvider::SecretService)
        return {};
    if (header.provider != StoreKeyProvider::KeyFile)
        return Error::StoreKeyMoveUnsupported;
    // A keyring that can't be used ends the move before the key is even fetched.
    TRY(probeKeyring(context));
    const StoreKey key = TRY(fetchStoreKey(context, header.provider, header.keyId));
    TRY(openStoreKeySlot(header, key));
    TRY(installStoreKey(context, StoreKeyProvider::SecretService, header.keyId, key));
    // Until this comparison holds, the header still names the key file, so a failure up to here
    // leaves the store opening as before.
    if (TRY(fetchStoreKey(context, StoreKeyProvider::SecretService, header.keyId)) != key)
        return Error::StoreLocked;

    // This is the caller's header, from which `runStoreKeyCommand` then reports the new provider.
    header.provider = StoreKeyProvider::SecretService;
    const std::string text = TRY(encodeStoreHeader(header));
    // Checked right before the write, so that a failure here leaves the old header in place.
    TRY(context.state.checkUnchanged());
    return writeRecordFile(context.state.folder(), storeHeaderFile, asBytes(text), context.random);
}

} // namespace

Result<std::string> runStoreKeyCommand(std::span<const std::string_view> arguments, const RunStoreKeyHelper& runHelper,
                                       StartupFailure& failure)
{
    const Request request = TRY(readArguments(arguments));
    const StateDirectory state = TRY(openStateDirectory(request.stateDirectory, Agents::allowed));
    auto header = TRY(loadStoreHeader(state.folder.folder()));
    if (!header)
        return Error::StoreHeaderMissing;
    // Filled in before any action runs, so that whichever of them fails, the caller's explanation
    // can name the place of the key file.
    if (header->provider == StoreKeyProvider::KeyFile)
        failure.state.missingKeyFile = describeStoreKeyLocation(state.folder, header->provider, header->keyId);

    const StoreKeyContext context{state.folder, runHelper};
    Done done{.action = request.action, .keyId = header->keyId};
    switch (request.action) {
    case Action::exportKey:
        TRY(exportKey(context, *header, request.file));
        done.file = request.file;
        break;
    case Action::importKey:
        TRY(importKey(context, *header, request.file));
        done.file = request.file;
        break;
    case Action::moveToKeyring:
        TRY(moveToKeyring(context, *header));
        break;
    }
    // Read only now, because a move to the keyring has changed it.
    done.provider = header->provider;
    return TRY(json::toText(done)) + '\n';
}

} // namespace korvo::host
