/*
 * Describes the pieces of a session's state as small records, together with the words and member
 * names under which they travel. Each enumeration has a `names` table and each struct a `members`
 * list next to it, and the larger records nest the smaller: `SubagentWait` holds `SessionChild`
 * entries, `TurnFailure` holds an `AccountFailureCode`. Nothing here computes or checks; whoever
 * fills a record must keep its fields consistent. Ownership differs from struct to struct:
 * std::string fields carry their text, std::string_view fields need the buffer behind them to stay
 * alive.
 */
#pragma once

#include "base/Record.h"
#include "core/records/provider/RecordWords.h"

#include <string>
#include <vector>

// What clients are told of a session, piece by piece: the list of sessions and the status of one are made of these.
namespace korvo::protocol {

enum class SessionActivity : std::uint8_t {
    Starting,
    Working,
    WaitingInput,
    WaitingSubagents,
    Retrying,
    Stopping,
    Idle,
    Uncertain, // the host has lost sight of the agent
    Ended
};

// The parameter has no name because its type alone selects this overload. The words are the
// protocol, not the C++ names: an enumerator can be renamed without clients noticing, but a
// changed word is a changed protocol.
constexpr auto names(Enumeration<SessionActivity>)
{
    return enumeration<SessionActivity>({{"starting", SessionActivity::Starting},
                                         {"working", SessionActivity::Working},
                                         {"waiting_input", SessionActivity::WaitingInput},
                                         {"waiting_subagents", SessionActivity::WaitingSubagents},
                                         {"retrying", SessionActivity::Retrying},
                                         {"stopping", SessionActivity::Stopping},
                                         {"idle", SessionActivity::Idle},
                                         {"uncertain", SessionActivity::Uncertain},
                                         {"ended", SessionActivity::Ended}});
}

// How the latest turn ended.
enum class TurnOutcome : std::uint8_t { Finished, Failed, Interrupted };

constexpr auto names(Enumeration<TurnOutcome>)
{
    return enumeration<TurnOutcome>({{"finished", TurnOutcome::Finished},
                                     {"failed", TurnOutcome::Failed},
                                     {"interrupted", TurnOutcome::Interrupted}});
}

// The kind is part of what identifies a child, so the same id under two kinds means two children.
enum class ChildKind : std::uint8_t { HarnessSubagent, BackgroundTask, KorvoChild };

constexpr auto names(Enumeration<ChildKind>)
{
    return enumeration<ChildKind>({{"harness_subagent", ChildKind::HarnessSubagent},
                                   {"background_task", ChildKind::BackgroundTask},
                                   {"korvo_child", ChildKind::KorvoChild}});
}

// Something that the session waits for. Kind, host and id say which one.
struct SessionChild {
    // All three texts of a child are views. Copying a child, or a vector of them, copies pointers
    // and lengths but no characters, so the source buffer must outlive the copies too.
    std::string_view id;
    std::string_view name;
    ChildKind kind = ChildKind::HarnessSubagent;
    std::string_view host;
    // Optional in `members` but a plain integer here, so a start that nobody gave and the very
    // first millisecond of 1970 both read as 0. Treat 0 as unknown before working out a duration
    // from it.
    std::int64_t startedAt = 0; // milliseconds since 1970
    bool uncertain = false;
};

constexpr auto members(Record<SessionChild>)
{
    return record(required("id", &SessionChild::id), required("name", &SessionChild::name),
                  required("kind", &SessionChild::kind), required("host", &SessionChild::host),
                  optional("started_at", &SessionChild::startedAt), optional("uncertain", &SessionChild::uncertain));
}

enum class AttentionKind : std::uint8_t { Approval, Question };

constexpr auto names(Enumeration<AttentionKind>)
{
    return enumeration<AttentionKind>({{"approval", AttentionKind::Approval}, {"question", AttentionKind::Question}});
}

// Shares two words with `ChildKind`, but not their numbers: 2 is KorvoChild there and
// HarnessSubagent here. Convert between them by name, never by a cast.
enum class RequestSourceKind : std::uint8_t { Session, KorvoChild, HarnessSubagent };

constexpr auto names(Enumeration<RequestSourceKind>)
{
    return enumeration<RequestSourceKind>({{"session", RequestSourceKind::Session},
                                           {"korvo_child", RequestSourceKind::KorvoChild},
                                           {"harness_subagent", RequestSourceKind::HarnessSubagent}});
}

// A question or approval that waits for the person, and who below the session asks it.
struct AttentionRequest {
    std::string_view id;
    AttentionKind kind = AttentionKind::Approval;
    // Session is the first value and also the initial one; `members` requires the source, so a
    // writer should set it on purpose rather than rely on this.
    RequestSourceKind source = RequestSourceKind::Session;
    // Required whatever the source is, even when the session itself asks. Host and name of the
    // source may be left out.
    std::string_view sourceId;
    std::optional<std::string_view> sourceHost;
    std::optional<std::string_view> sourceName;
};

constexpr auto members(Record<AttentionRequest>)
{
    return record(required("id", &AttentionRequest::id), required("kind", &AttentionRequest::kind),
                  required("source", &AttentionRequest::source), required("source_id", &AttentionRequest::sourceId),
                  optional("source_host", &AttentionRequest::sourceHost),
                  optional("source_name", &AttentionRequest::sourceName));
}

// Has no value for an unknown reason; `SessionEnd::endedBy` expresses that by being empty. Code
// that switches over these values has to deal with the empty case first.
enum class ExitReason : std::uint8_t {
    Exited,
    ExitError,
    StopRequested,
    KillRequested,
    Signal,
    LaunchFailed,
    ProviderLineLimit,
    ProviderLimit,
    ProviderUnqualified,
    ProviderProtocol,
    ProviderClosed,
    AccountCapacity,
    HostStopped
};

constexpr auto names(Enumeration<ExitReason>)
{
    return enumeration<ExitReason>({{"exited", ExitReason::Exited},
                                    {"exit_error", ExitReason::ExitError},
                                    {"stop_requested", ExitReason::StopRequested},
                                    {"kill_requested", ExitReason::KillRequested},
                                    {"signal", ExitReason::Signal},
                                    {"launch_failed", ExitReason::LaunchFailed},
                                    {"provider_line_limit", ExitReason::ProviderLineLimit},
                                    {"provider_limit", ExitReason::ProviderLimit},
                                    {"provider_unqualified", ExitReason::ProviderUnqualified},
                                    {"provider_protocol", ExitReason::ProviderProtocol},
                                    {"provider_closed", ExitReason::ProviderClosed},
                                    {"account_capacity", ExitReason::AccountCapacity},
                                    {"host_stopped", ExitReason::HostStopped}});
}

// The number travels beside the list instead of being derived from it, and nothing here makes the
// two agree. Whoever changes `children` must set `count` as well. The vector owns the entries, but
// not the text that they point to.
struct SubagentWait {
    std::uint64_t count = 0;
    std::vector<SessionChild> children;
};

constexpr auto members(Record<SubagentWait>)
{
    return record(required("count", &SubagentWait::count), required("children", &SubagentWait::children));
}

// How a run ended.
struct SessionEnd {
    // A fresh object already names HostStopped, so an unknown reason has to be set to none
    // explicitly. `members` still lists it as required: an unfamiliar reason is something other
    // than no reason given.
    std::optional<ExitReason> endedBy = ExitReason::HostStopped; // none: a reason that a newer host has added
    // Optional because 0 is a real exit status: a program that exited with 0 must stay
    // distinguishable from a run for which no status is known.
    std::optional<std::int64_t> exitStatus;
    std::optional<std::int64_t> signal;
    // The limit and what was observed are independent optionals, so check both before comparing
    // them.
    std::optional<std::uint64_t> limitBytes;
    std::optional<std::uint64_t> observedBytes;
    std::optional<std::string> detail;
};

constexpr auto members(Record<SessionEnd>)
{
    return record(required("ended_by", &SessionEnd::endedBy), optional("exit_status", &SessionEnd::exitStatus),
                  optional("signal", &SessionEnd::signal), optional("limit_bytes", &SessionEnd::limitBytes),
                  optional("observed_bytes", &SessionEnd::observedBytes), optional("detail", &SessionEnd::detail));
}

// How a switch of the agent to another permission mode stands.
enum class PermissionPhase : std::uint8_t {
    // The first value, 0, and also what a fresh `SessionPermissionMode` starts with: no switch has
    // been tried yet.
    Launched, // as it was started
    Awaiting, // the agent was told to switch and hasn't answered
    Applied,
    NextTurn, // the agent will be told with its next turn
    Refused,
    Uncertain, // nobody knows in which of the two it runs
    Reported   // the agent changed it by itself
};

constexpr auto names(Enumeration<PermissionPhase>)
{
    return enumeration<PermissionPhase>({{"launched", PermissionPhase::Launched},
                                         {"awaiting", PermissionPhase::Awaiting},
                                         {"applied", PermissionPhase::Applied},
                                         {"next_turn", PermissionPhase::NextTurn},
                                         {"refused", PermissionPhase::Refused},
                                         {"uncertain", PermissionPhase::Uncertain},
                                         {"reported", PermissionPhase::Reported}});
}

// How freely an agent may edit files and run commands without asking.
enum class PermissionRisk : std::uint8_t { Normal, Elevated, Bypass };

constexpr auto names(Enumeration<PermissionRisk>)
{
    return enumeration<PermissionRisk>({{"normal", PermissionRisk::Normal},
                                        {"elevated", PermissionRisk::Elevated},
                                        {"bypass", PermissionRisk::Bypass}});
}

// The mode that the agent runs in, in words for the person.
struct SessionPermissionMode {
    // Owned, as are `requested` and `reason`, while the two labels are only views. A copy of the
    // struct has its own mode text but shares the label's characters with the original, so labels
    // need storage that outlives every copy.
    std::string mode;
    std::string_view label;
    // The initializer matters: Bypass is the last value, and without it a value-initialized object
    // would hold 0, which is Normal, the mildest.
    PermissionRisk risk = PermissionRisk::Bypass; // what nobody knows is taken for the worst
    PermissionPhase phase = PermissionPhase::Launched;
    // Kept apart from `mode`, so that a switch which is still awaited or was refused can be told
    // without overwriting the mode that is in force.
    std::optional<std::string> requested;
    std::optional<std::string_view> requestedLabel;
    std::optional<std::string> reason;
};

constexpr auto members(Record<SessionPermissionMode>)
{
    using Mode = SessionPermissionMode;
    return record(required("mode", &Mode::mode), required("label", &Mode::label), required("risk", &Mode::risk),
                  required("phase", &Mode::phase), optional("requested", &Mode::requested),
                  optional("requested_label", &Mode::requestedLabel), optional("reason", &Mode::reason));
}

enum class QueuedInputState : std::uint8_t { Queued, Held };

constexpr auto names(Enumeration<QueuedInputState>)
{
    return enumeration<QueuedInputState>({{"queued", QueuedInputState::Queued}, {"held", QueuedInputState::Held}});
}

// Owns all its text, unlike `SessionChild`, so an entry can be kept after the input it was made
// from is gone.
struct QueuedInput {
    std::string command;
    QueuedInputState state = QueuedInputState::Queued;
    std::string text; // its beginning
    // Required on the wire, so a reader learns from this flag, not from the length of `text`,
    // whether the shown beginning is the whole input.
    bool truncated = false;
};

constexpr auto members(Record<QueuedInput>)
{
    return record(required("command", &QueuedInput::command), required("state", &QueuedInput::state),
                  required("text", &QueuedInput::text), required("truncated", &QueuedInput::truncated));
}

// Whether the agent's program was checked against the protocol that the host speaks.
struct ProviderQualification {
    // Plain strings without a `names` table: nothing here limits them to known words, so a reader
    // must expect a state that it doesn't recognize. A fresh object holds three empty strings, not
    // a valid state.
    std::string state;
    std::string version;
    std::string reviewed;
};

constexpr auto members(Record<ProviderQualification>)
{
    return record(required("state", &ProviderQualification::state),
                  required("version", &ProviderQualification::version),
                  required("reviewed", &ProviderQualification::reviewed));
}

// What came of something that was done with an account at its provider. The numbers are stored too.
enum class AccountFailureCode : std::uint8_t {
    // Because the numbers are stored, their order is fixed: None is 0, Timeout 7,
    // CredentialUncertain 19. A value inserted before Timeout would make a stored 7 mean something
    // else, so new ones go at the end, with 20 next, and old ones must keep their place.
    None,
    ProviderMissing,
    VersionUnsupported,
    VersionUnavailable,
    CredentialBusy,
    SecureStorageRequired,
    StorageUnavailable,
    Timeout,
    ProviderUnavailable,
    ProtocolChanged,
    IdentityChanged,
    ReconnectRequired,
    LoginFailed,
    LogoutFailed,
    Cancelled,
    VerificationPending,
    PermissionDenied,
    RateLimited,
    ProviderCapacity,
    CredentialUncertain
};

constexpr auto names(Enumeration<AccountFailureCode>)
{
    using enum AccountFailureCode;
    // The `using enum` above holds only inside this function, so short names such as None and
    // Timeout don't spill into the namespace.
    return enumeration<AccountFailureCode>({{"none", None},
                                            {"provider_missing", ProviderMissing},
                                            {"version_unsupported", VersionUnsupported},
                                            {"version_unavailable", VersionUnavailable},
                                            {"credential_busy", CredentialBusy},
                                            {"secure_storage_required", SecureStorageRequired},
                                            {"storage_unavailable", StorageUnavailable},
                                            {"timeout", Timeout},
                                            {"provider_unavailable", ProviderUnavailable},
                                            {"protocol_changed", ProtocolChanged},
                                            {"identity_changed", IdentityChanged},
                                            {"reconnect_required", ReconnectRequired},
                                            {"login_failed", LoginFailed},
                                            {"logout_failed", LogoutFailed},
                                            {"cancelled", Cancelled},
                                            {"verification_pending", VerificationPending},
                                            {"permission_denied", PermissionDenied},
                                            {"rate_limited", RateLimited},
                                            {"provider_capacity", ProviderCapacity},
                                            {"credential_uncertain", CredentialUncertain}});
}

// Why the latest turn failed.
struct TurnFailure {
    ProviderLimitReason reason = ProviderLimitReason::ProviderError;
    // Can say "no code" in two ways: empty, or holding `AccountFailureCode::None`. A test of
    // has_value() alone therefore doesn't prove that an account failure was recorded.
    std::optional<AccountFailureCode> accountCode;
    // When the limit resets and when a retry is due are separate facts, and either can be known
    // without the other. Being optional, they need no special number for unknown, unlike
    // `SessionChild::startedAt`.
    std::optional<std::int64_t> resetsAt;
    std::optional<std::int64_t> retryAt;
};

constexpr auto members(Record<TurnFailure>)
{
    return record(required("reason", &TurnFailure::reason), optional("account_code", &TurnFailure::accountCode),
                  optional("resets_at", &TurnFailure::resetsAt), optional("retry_at", &TurnFailure::retryAt));
}

// What the agent waits for at its provider.
struct ProviderWait {
    ProviderLimitReason reason = ProviderLimitReason::ProviderError;
    std::optional<std::int64_t> resetsAt;
    // Required, in contrast to `resetsAt`: a wait has a beginning even when nobody knows its end.
    // The 0 is just the initial value, to be overwritten by whoever fills the record.
    std::int64_t since = 0;
};

constexpr auto members(Record<ProviderWait>)
{
    return record(required("reason", &ProviderWait::reason), optional("resets_at", &ProviderWait::resetsAt),
                  required("since", &ProviderWait::since));
}

} // namespace korvo::protocol
