/*
 * Finds the sentence that tells a person why something failed. Codes from hosts are looked up in a
 * constant table through an index that is built on first use; two kinds of refusal need details in
 * their sentence and are handled before the lookup. Errors of the client go through a switch, and
 * those it doesn't name are looked up by their name as if a host had sent it. A code without a row
 * is put into a general sentence, so an unknown one still tells the person something.
 */
#include "client/host/Refusal.h"

#include "localization/texts/refusals.h"

#include <unordered_map>

namespace korvo {
namespace {

using Words = std::string (*)();

// Pairs a code with the function that makes its sentence. Holding a function and not a finished
// text lets the table be constant, and the sentence is made only when somebody asks for it.
struct Row {
    // Compared letter by letter, case included, so it must be spelled just as hosts send it. It
    // views a literal, which lasts as long as the program.
    std::string_view code;
    // Must not be null, because `findWords` returns null for a code that has no row.
    Words words;
};

// Codes may share a sentence: `SessionEnded` and `SessionNotFound` both lead to
// `texts::sessionEnded`. The order and the groups serve the reader only, since the lookup goes
// through a hash index. If a code stood here twice, the first row would win, as `emplace` keeps
// what is already there. `RepositoryFilterRefused` has no row because `Refusal::words` handles it
// with the filter's name.
constexpr Row rows[] = {
    // Agents
    {"InputBusy", texts::inputBusy},
    {"DecisionMayHaveBeenSent", texts::decisionMayHaveBeenSent},
    {"ProviderInitializing", texts::providerInitializing},
    {"TurnInProgress", texts::turnInProgress},
    {"ProviderProbeOutputLimit", texts::providerProbeOutputLimit},
    {"ProviderProbeTimeout", texts::providerProbeTimeout},
    {"ProviderProbeFailed", texts::providerProbeFailed},
    {"SessionConfinementUnavailable", texts::wallsUnavailable},
    {"ACPMediaUnsupported", texts::acpMediaUnsupported},
    {"ACPPromptLimit", texts::acpPromptLimit},
    {"ACPMediaBusy", texts::acpMediaBusy},
    {"ACPMediaUpgradeRequired", texts::acpMediaUpgradeRequired},
    {"ACPConfigurationUncertain", texts::acpConfigurationUncertain},
    {"ACPConfigurationAwaiting", texts::acpConfigurationAwaiting},
    {"ACPConfigurationChanged", texts::acpConfigurationChanged},
    {"ACPConfigurationUnavailable", texts::acpConfigurationUnavailable},
    {"UnsupportedACPConfiguration", texts::acpConfigurationUnavailable},
    {"ACPInitializationRejected", texts::acpInitializationRejected},
    // Accounts
    {"AccountStorage", texts::accountStorage},
    {"UnsafeAccountProfile", texts::accountStorage},
    {"ProviderContractChanged", texts::providerContractChanged},
    {"ProviderVersionUnavailable", texts::providerProbeFailed},
    {"ProviderExecutableChanged", texts::providerProbeFailed},
    {"AccountLogoutRequired", texts::accountLogoutRequired},
    {"AccountCapacityUnknown", texts::accountCapacityUnknown},
    {"AccountUnavailable", texts::accountUnavailable},
    {"AccountRefreshRequired", texts::accountUnavailable},
    {"AccountConfigurationChanged", texts::accountConfigurationChanged},
    {"AccountModelUnavailable", texts::accountModelUnavailable},
    {"AccountPaused", texts::accountPaused},
    {"AccountSecureStorageRequired", texts::accountSecureStorageRequired},
    {"AccountReconnectRequired", texts::accountSecureStorageRequired},
    {"AccountIdentityChanged", texts::accountIdentityChanged},
    {"WrongAccountProfile", texts::accountIdentityChanged},
    {"AccountInUse", texts::accountInUse},
    {"AccountLoginBusy", texts::accountLoginBusy},
    {"AccountCredentialBusy", texts::accountCredentialBusy},
    {"AccountCredentialPolicyBusy", texts::accountCredentialPolicyBusy},
    // Models and their settings
    {"ModelCatalogUnsupported", texts::modelCatalogUnsupported},
    {"ProviderNotReady", texts::providerNotReady},
    {"ProviderVersionUnsupported", texts::providerVersionUnsupported},
    {"InvalidModelCatalog", texts::invalidModelCatalog},
    {"ModelCatalogLimit", texts::invalidModelCatalog},
    {"UnsupportedProviderSettings", texts::unsupportedProviderSettings},
    {"InvalidProviderSettings", texts::invalidProviderSettings},
    {"ResumeSettingsImmutable", texts::resumeSettingsImmutable},
    {"ProviderSettingsUpgradeRequired", texts::providerSettingsUpgradeRequired},
    // Sessions
    {"SessionEnded", texts::sessionEnded},
    {"SessionNotFound", texts::sessionEnded},
    {"ResumeUnavailable", texts::resumeUnavailable},
    {"ResumeNotSupported", texts::resumeNotSupported},
    {"CanonicalLineLimit", texts::canonicalLineLimit},
    {"PublicationPending", texts::publicationPending},
    {"IncompatibleHostState", texts::incompatibleHostState},
    {"StorageBusy", texts::storageBusy},
    {"StorageFull", texts::storageBusy},
    {"StorageFailed", texts::storageBusy},
    {"HistoryPruned", texts::historyPruned},
    {"InvalidExecutable", texts::invalidExecutable},
    {"LaunchFailed", texts::invalidExecutable},
    // Connections
    {"WrongHost", texts::wrongHost},
    {"WrongTarget", texts::wrongHost},
    {"HostCapacity", texts::hostCapacity},
    {"TunnelConnect", texts::tunnelConnect},
    {"TunnelLimit", texts::tunnelLimit},
    // What only the owner may do
    {"OwnerProofRequired", texts::ownerProofRequired},
    {"OwnerConfirmationRequired", texts::ownerProofRequired},
    {"DetachedPeerOrigin", texts::detachedPeerOrigin},
    {"OwnerConfirmationTooLarge", texts::ownerConfirmationTooLarge},
    {"ApprovalRefusedByPolicy", texts::approvalRefusedByPolicy},
    {"OwnerConfirmationDeclined", texts::ownerConfirmationDeclined},
    {"OwnerConfirmationExpired", texts::ownerConfirmationExpired},
    {"OwnerConfirmationBusy", texts::ownerConfirmationBusy},
    {"OwnerConfirmationWithdrawn", texts::ownerConfirmationWithdrawn},
    {"OwnerConfirmationInterrupted", texts::ownerConfirmationInterrupted},
    {"OwnerConfirmationUsed", texts::ownerConfirmationUsed},
    {"OwnerConfirmationMismatch", texts::ownerConfirmationMismatch},
    {"OwnerConfirmationDecided", texts::ownerConfirmationDecided},
    // Versions that don't fit together
    {"HostUpgradeRequired", texts::incompatibleProtocol},
    {"TerminalHostUpgradeRequired", texts::incompatibleProtocol},
    {"AccountFailoverUnavailable", texts::incompatibleProtocol},
    {"RequiredCapabilityUnavailable", texts::updateKorvo},
    {"ClientUpgradeRequired", texts::updateKorvo},
    {"TerminalClientUpgradeRequired", texts::updateKorvo},
    // Devices
    {"DeviceNotApproved", texts::deviceNotApproved},
    {"DeviceRevoked", texts::deviceRevoked},
    {"UnknownDevice", texts::unknownDevice},
    {"PermissionDenied", texts::permissionDenied},
    {"LocalAdminRequired", texts::permissionDenied},
    {"InvitationUnavailable", texts::invitationUnavailable},
    {"InvitationRequired", texts::invitationUnavailable},
    {"InvitationChanged", texts::invitationChanged},
    {"EnrollmentUpgradeRequired", texts::enrollmentUpgradeRequired},
    {"ConfirmationRequired", texts::confirmationRequired},
    {"NothingListening", texts::nothingListening},
    // Computers
    {"IncompatibleProtocol", texts::incompatibleProtocol},
    {"DeviceAlreadyRevoked", texts::deviceAlreadyRevoked},
    {"HostPaused", texts::hostPaused},
    {"InvalidComputerName", texts::invalidComputerName},
    {"OutsideDecisionDestructive", texts::outsideDecisionDestructive},
    {"OutsideDecisionUnreviewed", texts::outsideDecisionUnreviewed},
    {"OutsideDecisionChanged", texts::outsideDecisionUnreviewed},
    {"OutsideDecisionQuestion", texts::outsideDecisionUnreviewed},
    // Starting work
    {"WorktreeExists", texts::worktreeExists},
    {"InvalidWorktree", texts::invalidWorktree},
    {"WorktreeCreateFailed", texts::worktreeCreateFailed},
    {"WorktreeTimeout", texts::worktreeCreateFailed},
    {"NotGitRepository", texts::notGitRepository},
    {"InvalidAccountLoginCode", texts::invalidAccountLoginCode},
    {"AccountLoginCodeUnexpected", texts::accountLoginCodeUnexpected},
    {"NoAccountLogin", texts::accountLoginCodeUnexpected},
    {"SearchUnavailable", texts::searchUnavailable},
    {"InvalidSearch", texts::invalidSearch},
    // Files
    {"AssetImportPending", texts::assetImportPending},
    {"AssetDiscardPending", texts::assetDiscardPending},
    {"AssetReferenced", texts::assetReferenced},
    {"AssetNotFound", texts::assetNotFound},
    {"AssetLimit", texts::assetLimit},
    {"AssetQuota", texts::assetLimit},
    {"AssetHashMismatch", texts::assetHashMismatch},
    {"ChangedAsset", texts::assetHashMismatch},
    // Confined computers
    {"ConfinedHostTerminalOnly", texts::confinedHostTerminalOnly},
    {"ConfinedHostHelper", texts::confinedHostHelper},
    {"UnrepresentablePath", texts::unrepresentablePath},
    // Everything else
    {"InvalidGrant", texts::invalidGrant},
    {"UnknownApproval", texts::unknownApproval},
    {"UnknownRequest", texts::unknownApproval},
    {"GrantNeedsOneTimeApproval", texts::grantNeedsOneTimeApproval},
    {"UnknownAccount", texts::unknownAccount},
    {"ContactProfileMissing", texts::contactProfileMissing},
    {"InvalidCursor", texts::invalidCursor},
    {"ApprovalAlreadyHandled", texts::approvalAlreadyHandled},
    {"AttentionAlreadyHandled", texts::approvalAlreadyHandled},
    {"StructuredProviderRequired", texts::structuredProviderRequired},
    {"TerminalProviderRequired", texts::structuredProviderRequired},
    {"ProjectNotFound", texts::projectNotFound},
    {"ProjectNotDirectory", texts::projectNotFound},
    {"ProjectUnreadable", texts::projectNotFound},
    {"ExecutableNotFound", texts::executableNotFound},
    {"ExecutableNotExecutable", texts::executableNotFound},
    {"ProviderExecutablePinRequired", texts::providerExecutablePinRequired},
    {"ProviderExecutableMismatch", texts::providerExecutableMismatch},
    {"ProviderNativeExecutableRequired", texts::providerNativeExecutableRequired},
    {"ProjectHoldsHostState", texts::projectHoldsHostState},
    {"RelativePath", texts::relativePath},
    {"InvalidPath", texts::relativePath},
};

// Returns null for an unknown code and leaves it to the caller what to say then. `StorageFull`
// gives `texts::storageBusy`, while `storagefull` gives null.
Words findWords(std::string_view code)
{
    // The first call builds the index. C++ makes other threads wait until it is finished, and
    // afterwards it is only read, so lookups need no lock.
    static const auto index = [] {
        // The keys are views of the codes in `rows`, not copies. That holds only while the codes
        // are static; texts made at run time would leave keys that point to nothing.
        std::unordered_map<std::string_view, Words> words;
        for (const Row& row : rows)
            words.emplace(row.code, row.words);
        return words;
    }();
    const auto found = index.find(code);
    return found == index.end() ? nullptr : found->second;
}

} // namespace

// Goes from the particular to the general: first the refusals whose sentence takes details, then
// the table, then the bare code. It is meant for a real refusal; an empty code means success and
// would match no row.
std::string Refusal::words() const
{
    // Decided by `action`, not by the code. `readRefusal` sets it only for a harmless
    // `ConfirmationRequired` whose risk is destructive. The same code without an action goes on to
    // the table and gets the plain `texts::confirmationRequired`.
    if (isToBeConfirmed())
        return texts::confirmByName(reason, action);
    // The filter `lfs` becomes `filter.lfs`. If the host didn't name one, `NAME` stands in its
    // place, giving `filter.NAME`, so the sentence keeps its form.
    if (code == "RepositoryFilterRefused")
        return texts::repositoryFilterRefused("filter." + (filter.empty() ? "NAME" : filter));
    const Words words = findWords(code);
    // The code of a newer host has no row here, so it is shown as it came and the person can at
    // least pass it on.
    return words ? words() : texts::computerReported(code);
}

// For failures where there is no refusal to quote, because the host wasn't reached or its answer
// couldn't be read. Where a host did refuse, `Refusal::words` knows more, such as the reason and
// the action.
std::string wordsOf(Error error)
{
    // The errors named here have no row in the table. Without their case, the person would get the
    // general sentence with a bare name in it.
    switch (error) {
    // No connection came about at all, unlike `Disconnected`, where one stood and then broke.
    case Error::HostUnavailable:
        return texts::computerUnreachable();
    case Error::HostOfAnotherUser:
        return texts::hostOfAnotherUser();
    // To the person these are the same: bytes came, but no answer could be made of them. The first
    // is about the envelope, the second about the JSON within.
    case Error::InvalidEnvelope:
    case Error::WrongResponse:
        return texts::unreadableReply();
    case Error::Disconnected:
        return texts::computerDisconnected();
    // `LocalRoad` also ends with this when the host has had no place for another connection for
    // three seconds.
    case Error::HostTimedOut:
        return texts::computerSilent();
    case Error::AlreadySent:
        return texts::alreadySent();
    default:
        // Only the code is set, so `action` is empty and `words` goes to the table. An error whose
        // name is also a host's code, such as `StorageBusy`, thus gets the same sentence as if the
        // host had refused.
        return Refusal{.code = std::string(errorName(error))}.words();
    }
}

} // namespace korvo
