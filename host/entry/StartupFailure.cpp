/*
 * Turns an error into the sentence that a person reads on stderr, and into exit status 1. fail
 * first examines the state directory when the error calls it unsafe, then reportOf lets explain
 * choose the words and withName add the error's name. explain goes from the particular to the
 * general: a host that has served, errors that need values of their own, then the table. An error
 * found nowhere still gives startFailed with its name, so a new one needs an entry only for better
 * words.
 */
#include "host/entry/StartupFailure.h"

#include "base/FileDescriptor.h"
#include "base/Text.h"
#include "host/platform/Release.h"

#include <unistd.h>

namespace korvo::host {
namespace {

// Errors whose text needs no value but the state directory, at each of its places.
struct Explanation {
    Error error;
    Message message;
};
// Searched from the front. An error that the switch in explain handles never gets here, so an
// entry for it would have no effect.
constexpr Explanation explanations[] = {
    {Error::PermissionDenied, Message::accessDenied},
    {Error::AccessDenied, Message::accessDenied},
    {Error::NoSpaceLeft, Message::diskFull},
    {Error::StorageFull, Message::diskFull},
    {Error::ProcessFdQuotaExceeded, Message::tooManyDescriptors},
    {Error::SystemFdQuotaExceeded, Message::tooManyDescriptors},
    {Error::InvalidProviderExecutable, Message::invalidProviderExecutable},
    {Error::StateErasureBusy, Message::alreadyRunning},
    {Error::HostAlreadyRunning, Message::alreadyRunning},
    {Error::InvalidStoreKeyCommand, Message::storeKeyUsage},
    {Error::StoreLocked, Message::keyStoreLocked},
    {Error::BackupRestoreIncomplete, Message::restoreIncomplete},
    {Error::StoreHeaderInvalid, Message::storeHeaderDamaged},
    {Error::StoreHeaderMissing, Message::storeHeaderMissing},
    {Error::StoreKeyMoveUnsupported, Message::keyMoveUnsupported},
    {Error::StoreKeyFileMissing, Message::keyFileMissing},
    {Error::StoreKeyMismatch, Message::storeKeyMismatch},
    {Error::StoreKeyFileExists, Message::keyFileExists},
    {Error::StoreKeyImportUnsupported, Message::keyImportUnsupported},
    {Error::BackupPassphraseTooShort, Message::passphraseTooShort},
    {Error::BackupNeedsExportedStoreKey, Message::backupNeedsStoreKey},
    {Error::StrayRollbackJournal, Message::strayRollbackJournal},
    {Error::StorePageKeyInvalid, Message::databaseKeyingFailed},
    {Error::StoreSealInvalid, Message::sealedKeyDamaged},
    {Error::StorePlaintext, Message::databaseNotEncrypted},
    {Error::StoreFileInUse, Message::storeAlreadyOpen},
    {Error::StoreKeyOrphaned, Message::storeKeyOrphaned},
    {Error::ListenerFailed, Message::socketsNotCreated},
    {Error::HostProcessLeaseChanged, Message::processLeaseChanged},
    {Error::HostCopyUnclean, Message::uncleanCopy},
    {Error::HostIdentityLockUnavailable, Message::identityLockUnavailable},
    {Error::StorePendingUnbound, Message::pendingKeyUnbound},
    {Error::HostCopyCheckUnavailable, Message::copyCheckUnavailable},
    {Error::RemoteListenerFailed, Message::listenAddressUnavailable},
    {Error::StoreKeyProviderUnavailable, Message::noKeyStore},
};

constexpr int largestBackup = 512; // MiB

// Goes from the most exact finding to the vaguest: a file by name, then what is wrong with the
// directory, then only that something is.
std::string explainUnsafe(const Texts& texts, Error error, const StartupFailure& failure, const std::string& directory)
{
    if (!failure.unsafeFile.empty())
        return texts.say(Message::unsafeFile, {failure.unsafeFile});
    switch (failure.unsafeDirectory) {
    case UnsafeDirectory::link: return texts.say(Message::stateDirectoryIsLink, {directory});
    case UnsafeDirectory::notAFolder: return texts.say(Message::stateDirectoryIsFile, {directory});
    case UnsafeDirectory::notYours: return texts.say(Message::stateDirectoryNotYours, {directory});
    case UnsafeDirectory::openToOthers: return texts.say(Message::stateDirectoryOpen, {directory});
    // Names the parent, because that is the folder whose permissions have to change.
    case UnsafeDirectory::parentOpenToOthers: return texts.say(Message::parentFolderOpen, {folderOf(directory)});
    case UnsafeDirectory::no: break;
    }
    return texts.say(error == Error::UnsafeStateFile ? Message::unsafeFileInside : Message::unsafeFolder, {directory});
}

// Calls the storage newer only when both versions are known and the stored one is higher, such as
// 99 against 12. With one missing, or the stored one equal or lower, it is just unreadable.
std::string explainFormat(const Texts& texts, const StartupFailure& failure, const std::string& directory)
{
    const auto& [stored, supported] = std::tie(failure.storedFormat, failure.supportedFormat);
    if (stored && supported && *stored > *supported)
        return texts.say(Message::newerStorage, {directory, *stored, hostVersion, *supported});
    return texts.say(Message::unreadableStorage, {directory, hostVersion});
}

// The name in parentheses, behind as much of the explanation as fits.
std::string withName(std::string_view explanation, std::string_view name, std::size_t atMost)
{
    // The name is never cut, only the explanation. With atMost 100, IncompatibleHostState takes 21
    // bytes and the rest of the ending 4, which leaves 75. The inner min keeps the subtraction
    // from wrapping below zero when the ending alone is longer.
    const std::size_t ending = name.size() + std::string_view(" ()\n").size();
    return fmt::format("{} ({})\n", utf8Prefix(explanation, atMost - std::min(ending, atMost)), name);
}

int failWith(const std::string& report)
{
    (void)writeAll(STDERR_FILENO, asBytes(report));
    return 1;
}

} // namespace

// Gives the sentence without the error's name or a newline, which withName adds.
std::string explain(const Texts& texts, Error error, const StartupFailure& failure)
{
    // Asked before the error itself: once the host has served, the texts about failed starts would
    // mislead. The name in parentheses still tells which error it was.
    if (failure.hasServed) // the same in every language
        return "korvo-host did not stop in order; agents that still run are taken back by the next start, or end by "
               "themselves";
    const std::string& given = failure.stateDirectory;
    // Lets sentences about the directory read well even if no path is known.
    const std::string directory = given.empty() ? std::string(texts[Message::theStateDirectory]) : given;
    switch (error) {
    case Error::InvalidStateDirectory:
        // Uses given instead of directory, since here the empty path may itself be the mistake and
        // gets words of its own.
        return texts.say(Message::invalidStateDirectory, {given.empty() ? texts[Message::anEmptyPath] : given});
    case Error::UnsafeStateDirectory:
    case Error::UnsafeStateFile:
        return explainUnsafe(texts, error, failure, directory);
    case Error::FileNotFound:
        return texts.say(Message::missingParentFolder, {directory, folderOf(directory)});
    case Error::IncompatibleStorage:
    case Error::IncompatibleHostState:
        return explainFormat(texts, failure, directory);
    case Error::StoreHeaderUnsupported:
        return texts.say(Message::storeHeaderNewer, {directory, hostVersion});
    case Error::StoreKeyMissing:
        // A path is there only if the key was to be in a file; without one the text speaks of the
        // key store.
        return failure.state.missingKeyFile.empty()
                   ? texts.say(Message::storeKeyNotInKeyStore, {directory})
                   : texts.say(Message::storeKeyFileMissing, {directory, failure.state.missingKeyFile});
    case Error::HostIdentityRunning:
        return failure.state.runningFrom.empty() ? texts.say(Message::otherCopyRunning)
                                           : texts.say(Message::otherCopyRunningFrom, {failure.state.runningFrom});
    case Error::HostCopyConflict:
        return texts.say(Message::hostCopyConflict, {directory, failure.state.conflictingHost});
    case Error::BackupTooLarge:
        return texts.say(Message::backupTooLarge, {largestBackup});
    case Error::StoreRotationIncomplete: // the same in every language
        return "Run rotate-keys again to finish installing the rotated database and keys";
    default:
        break;
    }
    // Compares only the error member of each entry.
    const auto found = std::ranges::find(explanations, error, &Explanation::error);
    return texts.say(found == std::end(explanations) ? Message::startFailed : found->message, {directory, directory});
}

std::string reportOf(const Texts& texts, Error error, const StartupFailure& failure, std::size_t atMost)
{
    return withName(explain(texts, error, failure), errorName(error), atMost);
}

// Takes the failure by value, so that what it finds out here doesn't change the caller's.
int fail(const Texts& texts, Error error, StartupFailure failure)
{
    // The error says only that some file is unsafe, so the file is looked for now, when the report
    // needs it.
    if (error == Error::UnsafeStateFile)
        failure.unsafeFile = findUnsafeFile(failure.stateDirectory);
    // Done for an unsafe file too: if the search names none, explainUnsafe falls back on the
    // directory.
    if (error == Error::UnsafeStateFile || error == Error::UnsafeStateDirectory)
        failure.unsafeDirectory = examineDirectory(failure.stateDirectory);
    return failWith(reportOf(texts, error, failure));
}

// Makes an error name from a service's, as no Error value is at hand: "direct-listener" becomes
// DirectListenerNotInThisBuild.
int failNotInThisBuild(const Texts& texts, std::string_view name)
{
    std::string error;
    bool wordBegins = true;
    for (const char letter : name) {
        // Hyphens are dropped, and the letter behind each becomes a capital, like the very first.
        if (letter != '-')
            error += wordBegins ? static_cast<char>(std::toupper(letter)) : letter;
        wordBegins = letter == '-';
    }
    // No state directory has been settled at this point, so the general words stand in its place.
    const std::string explanation = texts.say(Message::startFailed, {texts[Message::theStateDirectory]});
    return failWith(withName(explanation, error + "NotInThisBuild", longestReport));
}

} // namespace korvo::host
