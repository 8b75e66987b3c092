/*
 * Gives the enumerations that classify a provider record and describe how its turn, tool call or
 * request stands, each paired with a constexpr table of text words. The tables are overloads of
 * `names`, told apart by the type of a parameter that is never read, so a new enumeration needs an
 * overload of its own. Three predicates sort turn phases, tool statuses and request outcomes, so
 * that callers needn't compare numbers. Nothing here holds state, and the functions can run at
 * compile time.
 */
#pragma once

#include "base/RecordNames.h"

// The words of a provider record. Their numbers are part of what clients store and of the C interface, so they never
// change.
namespace korvo {

// No enumerator has an explicit number: each takes its position, so Terminal is 4. New ones go at
// the end, because one inserted before Terminal would make it 5 while stored data still says 4.
// The same holds for the enumerations below.
enum class AgentKind : std::uint8_t { Claude, Acp, Codex, OpenCode, Terminal };

// An enumerator added above has to be entered here by hand as well; the table isn't derived from
// the enumeration.
constexpr auto names(Enumeration<AgentKind>)
{
    return enumeration<AgentKind>({{"claude", AgentKind::Claude},
                                   {"acp", AgentKind::Acp},
                                   {"codex", AgentKind::Codex},
                                   {"opencode", AgentKind::OpenCode},
                                   {"terminal", AgentKind::Terminal}});
}

enum class ProviderRecordKind : std::uint8_t {
    Session,
    Turn,
    Message,
    Reasoning,
    ToolCall,
    ToolResult,
    FileEdit,
    Command,
    Question,
    Approval,
    ApprovalCancelled,
    Status,
    Control,
};

// `using enum` stays inside the function. At namespace scope the names Turn and Session would
// clash with those of `ProviderRecordScope`, which has enumerators of the same name.
constexpr auto names(Enumeration<ProviderRecordKind>)
{
    using enum ProviderRecordKind;
    return enumeration<ProviderRecordKind>({{"session", Session},
                                            {"turn", Turn},
                                            {"message", Message},
                                            {"reasoning", Reasoning},
                                            {"tool_call", ToolCall},
                                            {"tool_result", ToolResult},
                                            {"file_edit", FileEdit},
                                            {"command", Command},
                                            {"question", Question},
                                            {"approval", Approval},
                                            {"approval_cancelled", ApprovalCancelled},
                                            {"status", Status},
                                            {"control", Control}});
}

// Turn is 0 and Session 1 here, the other way round from `ProviderRecordKind`, so a stored number
// means nothing without knowing which enumeration it belongs to.
enum class ProviderRecordScope : std::uint8_t { Turn, Session, Historical };

constexpr auto names(Enumeration<ProviderRecordScope>)
{
    using enum ProviderRecordScope;
    return enumeration<ProviderRecordScope>({{"turn", Turn}, {"session", Session}, {"historical", Historical}});
}

enum class RecordOrigin : std::uint8_t { Human, Background };

constexpr auto names(Enumeration<RecordOrigin>)
{
    return enumeration<RecordOrigin>({{"human", RecordOrigin::Human}, {"background", RecordOrigin::Background}});
}

enum class MessageRole : std::uint8_t { User, Assistant };

constexpr auto names(Enumeration<MessageRole>)
{
    return enumeration<MessageRole>({{"user", MessageRole::User}, {"assistant", MessageRole::Assistant}});
}

// Stopping and Uncertain are numbered after the ended phases, so a comparison such as `phase >=
// Finished` would wrongly include them; ask `hasEnded` instead.
enum class TurnPhase : std::uint8_t { Working, Waiting, Finished, Failed, Interrupted, Stopping, Uncertain };

constexpr auto names(Enumeration<TurnPhase>)
{
    using enum TurnPhase;
    return enumeration<TurnPhase>({{"working", Working},
                                   {"waiting", Waiting},
                                   {"finished", Finished},
                                   {"failed", Failed},
                                   {"interrupted", Interrupted},
                                   {"stopping", Stopping},
                                   {"uncertain", Uncertain}});
}

// Lists the ended phases by name, so a phase added later counts as still open until it is entered
// here.
constexpr bool hasEnded(TurnPhase phase)
{
    return phase == TurnPhase::Finished || phase == TurnPhase::Failed || phase == TurnPhase::Interrupted;
}

enum class ToolStatus : std::uint8_t { Pending, Running, Completed, Failed, Denied, Interrupted, Unknown };

constexpr auto names(Enumeration<ToolStatus>)
{
    using enum ToolStatus;
    return enumeration<ToolStatus>({{"pending", Pending},
                                    {"running", Running},
                                    {"completed", Completed},
                                    {"failed", Failed},
                                    {"denied", Denied},
                                    {"interrupted", Interrupted},
                                    {"unknown", Unknown}});
}

// Works the other way round from `hasEnded`: it names the two open statuses, so a status added
// later counts as final at once. Unknown is final here, whereas the turn phase Uncertain doesn't
// count as ended.
constexpr bool isFinal(ToolStatus status)
{
    return status != ToolStatus::Pending && status != ToolStatus::Running;
}

enum class ControlStatus : std::uint8_t { Request, Success, Failed, Cancelled };

constexpr auto names(Enumeration<ControlStatus>)
{
    using enum ControlStatus;
    return enumeration<ControlStatus>(
        {{"request", Request}, {"success", Success}, {"failed", Failed}, {"cancelled", Cancelled}});
}

enum class RecordMode : std::uint8_t { Complete, Delta };

constexpr auto names(Enumeration<RecordMode>)
{
    return enumeration<RecordMode>({{"complete", RecordMode::Complete}, {"delta", RecordMode::Delta}});
}

enum class RequestOutcome : std::uint8_t { Approved, Denied, Answered, Withdrawn, Closed };

constexpr auto names(Enumeration<RequestOutcome>)
{
    using enum RequestOutcome;
    return enumeration<RequestOutcome>({{"approved", Approved},
                                        {"denied", Denied},
                                        {"answered", Answered},
                                        {"withdrawn", Withdrawn},
                                        {"closed", Closed}});
}

// Somebody decided; the others say that the request went away.
constexpr bool isDecision(RequestOutcome outcome)
{
    // Only the two exceptions are named, so an outcome added later counts as a decision unless it
    // is entered here. Denied is a decision just as Approved is.
    return outcome != RequestOutcome::Withdrawn && outcome != RequestOutcome::Closed;
}

enum class CommandRisk : std::uint8_t { Normal, Destructive };

constexpr auto names(Enumeration<CommandRisk>)
{
    return enumeration<CommandRisk>({{"normal", CommandRisk::Normal}, {"destructive", CommandRisk::Destructive}});
}

// Counted from one message, or taken from what the provider says of the whole session so far.
enum class CostBasis : std::uint8_t { Message, SessionSnapshot };

constexpr auto names(Enumeration<CostBasis>)
{
    return enumeration<CostBasis>({{"message", CostBasis::Message}, {"session_snapshot", CostBasis::SessionSnapshot}});
}

// The single value is 0, so no number is left to mean "no error"; that has to be told outside the
// enumeration, for instance by an empty optional.
enum class TokenUsageError : std::uint8_t { ContractChanged };

constexpr auto names(Enumeration<TokenUsageError>)
{
    return enumeration<TokenUsageError>({{"contract_changed", TokenUsageError::ContractChanged}});
}

enum class ProviderLimitReason : std::uint8_t {
    UsageLimit,
    RateLimit,
    ModelCapacity,
    Authentication,
    Billing,
    ContextLimit,
    OutputLimit,
    BudgetLimit,
    TurnLimit,
    ProviderError,
};

constexpr auto names(Enumeration<ProviderLimitReason>)
{
    using enum ProviderLimitReason;
    return enumeration<ProviderLimitReason>({{"usage_limit", UsageLimit},
                                             {"rate_limit", RateLimit},
                                             {"model_capacity", ModelCapacity},
                                             {"authentication", Authentication},
                                             {"billing", Billing},
                                             {"context_limit", ContextLimit},
                                             {"output_limit", OutputLimit},
                                             {"budget_limit", BudgetLimit},
                                             {"turn_limit", TurnLimit},
                                             {"provider_error", ProviderError}});
}

// Unknown is 0 here, so a value-initialised recovery claims nothing. In `ToolStatus` Unknown is 6,
// and 0 means Pending.
enum class NoticeRecovery : std::uint8_t { Unknown, Automatic, Stopped, Warning };

constexpr auto names(Enumeration<NoticeRecovery>)
{
    using enum NoticeRecovery;
    return enumeration<NoticeRecovery>(
        {{"unknown", Unknown}, {"automatic", Automatic}, {"stopped", Stopped}, {"warning", Warning}});
}

} // namespace korvo
