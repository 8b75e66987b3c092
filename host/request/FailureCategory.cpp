/*
 * Sorts errors into the broad kinds that logs are read by. One table holds the errors of each
 * kind, and `errorCategory` goes through it from the top until it finds the error. What the table
 * doesn't list is `other`, so an error that is added elsewhere gets a kind of its own choosing
 * only when it is entered here.
 */
#include "host/request/FailureCategory.h"

#include <algorithm>
#include <initializer_list>

namespace korvo::host {
namespace {

using enum Error;
using enum FailureCategory;

// `none`, `other` and the relay's kinds have no row, so the search can't give them; `other` comes
// from the end of `errorCategory` alone. The errors and categories can both be used by their bare
// names because the first begin with capitals and the second don't.
constexpr struct {
    FailureCategory category;
    std::initializer_list<Error> errors;
} categories[] = {
    {storageBusy, {StorageBusy}},
    {storageFull, {StorageFull}},
    {storageFailed, {StorageFailed, CorruptStorage, StorageFlushFailed}},
    {memoryLimit, {OutOfMemory, MemoryLimit}},
    {invalidRequest,
     {InvalidRequest,          ConfinedHostHelper,      SessionNotFound,         InputLimit,
      UnknownApproval,         WrongHost,               AgentSocket,             ApprovalRefusedByPolicy,
      SessionStopping,         EmptyInput,              QuestionNeedsAnswer,     ApprovalNeedsDecision,
      ResumeNotSupported,      ProjectPathOutside,      RelativePath,            ProjectNotFound,
      ProjectNotDirectory,     ProjectUnreadable,       ProjectHoldsHostState,   ExecutableNotFound,
      ExecutableNotExecutable, UnknownOperation,        ProjectFileNotFound,     ApprovalAlreadyHandled,
      DecisionMayHaveBeenSent, RepositoryFilterRefused}},
    {terminal, {TerminalLimit}},
    {accountCredentials, {AccountCredentialBusy, AccountLoginBusy, AccountInUse}},
    {accountStorage, {AccountStorage, AccountSecureStorageRequired, UnsafeAccountProfile}},
    {accountIdentity, {AccountIdentityChanged, WrongAccountProfile}},
    {providerMissing, {ProviderNotReady}},
    {providerVersion,
     {ProviderVersionUnsupported, ProviderVersionUnavailable, ProviderVersionOlder, ProviderVersionOutOfRange}},
    {providerContract,
     {ProviderConformanceFailed, UnexpectedProviderResponse, ProviderContractChanged, UnsupportedProviderVariant,
      UnqualifiedProviderStop}},
    {providerTimeout, {ProviderProbeTimeout}},
    {agentCredential, {AgentRefused, AgentEnded}},
    {agentScope,
     {AgentPermissionDenied,     AgentOutOfTree,            DetachedPeerOrigin,        OwnerProofRequired,
      OwnerConfirmationMismatch, OwnerConfirmationRequired, OwnerConfirmationDeclined, OwnerConfirmationExpired,
      OwnerConfirmationUsed,     OwnerConfirmationTooLarge, OwnerConfirmationBusy,     OwnerConfirmationDecided}},
    {agentLimit, {AgentBusy, AgentDepthLimit, AgentChildLimit, AgentNameTaken}},
};

} // namespace

FailureCategory errorCategory(Error error)
{
    // The first row that holds the error wins, so an error entered twice would get the upper kind.
    // `StorageFlushFailed`, for example, passes two rows and is found in the third, as
    // `storageFailed`.
    for (const auto& [category, errors] : categories)
        if (std::ranges::find(errors, error) != errors.end())
            return category;
    return other;
}

} // namespace korvo::host
