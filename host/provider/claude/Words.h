/*
 * Ties the words of the stream to enums, so that other code can compare values instead of text.
 * Each enum comes with an overload of names() that holds its table of words, and the unnamed tag
 * parameter picks the overload. lineType gives an empty result for a word outside its table and
 * leaves it to the caller to pass over the line or refuse it. A new value needs both an enumerator
 * and a row in the table.
 */
#pragma once

#include "core/records/provider/RecordWords.h"

// The words of Claude Code's stream that mean something to the host. All others are passed over or refused.
namespace korvo::host::claude {

// Adding a type here also changes the screening: screenLine lets known types other than System
// through without asking whether the line is harmless.
enum class LineType : std::uint8_t {
    System,
    Assistant,
    User,
    Result,
    ControlRequest,
    ControlResponse,
    ControlCancelRequest,
    StreamEvent,
    ToolProgress,
    ToolUseSummary,
    RateLimitEvent,
    AuthStatus,
    CommandLifecycle,
};

// The `using enum` has to stay inside the function. At namespace level `Result` would hide the
// template of that name, and `StreamEvent` the enum below.
constexpr auto names(Enumeration<LineType>)
{
    using enum LineType;
    return enumeration<LineType>({{"system", System},
                                  {"assistant", Assistant},
                                  {"user", User},
                                  {"result", Result},
                                  {"control_request", ControlRequest},
                                  {"control_response", ControlResponse},
                                  {"control_cancel_request", ControlCancelRequest},
                                  {"stream_event", StreamEvent},
                                  {"tool_progress", ToolProgress},
                                  {"tool_use_summary", ToolUseSummary},
                                  {"rate_limit_event", RateLimitEvent},
                                  {"auth_status", AuthStatus},
                                  {"command_lifecycle", CommandLifecycle}});
}

// An empty result is no error by itself: translateLine hands it on to readLine, and screenLine
// goes on to ask whether the line is harmless.
inline std::optional<LineType> lineType(std::string_view word)
{
    return valueNamed<LineType>(word);
}

// The order carries meaning. screenLine compares with Status, and values below it pass without the
// isHarmless test that the others must take, so a new subtype belongs before Status only if the
// host understands it. TaskUpdated is 6, Status 7 and CompactBoundary 8.
enum class SystemSubtype : std::uint8_t {
    ApiRetry,
    Init,
    SessionReset,
    TaskStarted,
    TaskProgress,
    TaskNotification,
    TaskUpdated,
    Status, // from here on they are only shown
    CompactBoundary,
    HookStarted,
    HookProgress,
    HookResponse,
    BackgroundTasksChanged,
};

constexpr auto names(Enumeration<SystemSubtype>)
{
    using enum SystemSubtype;
    return enumeration<SystemSubtype>({{"api_retry", ApiRetry},
                                       {"init", Init},
                                       {"session_reset", SessionReset},
                                       {"task_started", TaskStarted},
                                       {"task_progress", TaskProgress},
                                       {"task_notification", TaskNotification},
                                       {"task_updated", TaskUpdated},
                                       {"status", Status},
                                       {"compact_boundary", CompactBoundary},
                                       {"hook_started", HookStarted},
                                       {"hook_progress", HookProgress},
                                       {"hook_response", HookResponse},
                                       {"background_tasks_changed", BackgroundTasksChanged}});
}

// completesBlock compares these values, so a whole block of redacted thinking doesn't match a
// streamed block of plain thinking.
enum class BlockType : std::uint8_t {
    Text,
    Thinking,
    RedactedThinking,
    ToolUse,
    ToolResult,
    ServerToolUse,
    AdvisorToolResult,
    Image,
    Document,
    Unknown, // what newer releases have besides: it's passed over
};

// Unknown has a word as well, so no enumerator is left without one.
constexpr auto names(Enumeration<BlockType>)
{
    using enum BlockType;
    return enumeration<BlockType>({{"text", Text},
                                   {"thinking", Thinking},
                                   {"redacted_thinking", RedactedThinking},
                                   {"tool_use", ToolUse},
                                   {"tool_result", ToolResult},
                                   {"server_tool_use", ServerToolUse},
                                   {"advisor_tool_result", AdvisorToolResult},
                                   {"image", Image},
                                   {"document", Document},
                                   {"unknown", Unknown}});
}

// The events inside a line of type "stream_event". The enumerator LineType::StreamEvent is the
// line itself.
enum class StreamEvent : std::uint8_t {
    MessageStart,
    ContentBlockStart,
    ContentBlockDelta,
    ContentBlockStop,
    MessageDelta,
    MessageStop,
    Ping,
    Error,
};

// Here too the `using enum` has to stay local, or `Error` would hide the host's own error type.
constexpr auto names(Enumeration<StreamEvent>)
{
    using enum StreamEvent;
    return enumeration<StreamEvent>({{"message_start", MessageStart},
                                     {"content_block_start", ContentBlockStart},
                                     {"content_block_delta", ContentBlockDelta},
                                     {"content_block_stop", ContentBlockStop},
                                     {"message_delta", MessageDelta},
                                     {"message_stop", MessageStop},
                                     {"ping", Ping},
                                     {"error", Error}});
}

// One way to succeed and four to stop short. MaxRetries is about structured output, as its word in
// the table shows.
enum class ResultSubtype : std::uint8_t { Success, ExecutionError, MaxTurns, MaxBudget, MaxRetries };

constexpr auto names(Enumeration<ResultSubtype>)
{
    using enum ResultSubtype;
    return enumeration<ResultSubtype>({{"success", Success},
                                       {"error_during_execution", ExecutionError},
                                       {"error_max_turns", MaxTurns},
                                       {"error_max_budget_usd", MaxBudget},
                                       {"error_max_structured_output_retries", MaxRetries}});
}

// The commands by which Claude Code leaves its conversation for a new one. No session can follow: it is one conversation.
constexpr bool leavesConversation(std::string_view command)
{
    // Compares the bare name exactly: "clear" matches, "/clear" and "Clear" don't.
    return command == "clear" || command == "reset" || command == "new";
}

} // namespace korvo::host::claude
