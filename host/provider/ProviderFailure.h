#pragma once

#include "core/records/provider/ProviderRecord.h"
#include "host/provider/LineHead.h"

// Why the host had to stop an agent over its output: one value behind the log line for whoever looks into it, the
// record that the person reads, and the end of the session. Nothing of a conversation is in it.
namespace korvo::host {

enum class FailureStage : std::uint8_t { Decode, Handshake, Ownership, Closed, Transport };

constexpr auto names(Enumeration<FailureStage>)
{
    using enum FailureStage;
    return enumeration<FailureStage>({{"decode", Decode},
                                      {"handshake", Handshake},
                                      {"ownership", Ownership},
                                      {"closed", Closed},
                                      {"transport", Transport}});
}

enum class FailureReason : std::uint8_t {
    Malformed,
    MissingField,
    Unsupported,
    WrongSession,
    WrongTurn,
    WrongContent,
    Incomplete,
    Limit,
    Capacity,
    Other,
};

constexpr auto names(Enumeration<FailureReason>)
{
    using enum FailureReason;
    return enumeration<FailureReason>({{"malformed", Malformed},
                                       {"missing_field", MissingField},
                                       {"unsupported", Unsupported},
                                       {"wrong_session", WrongSession},
                                       {"wrong_turn", WrongTurn},
                                       {"wrong_content", WrongContent},
                                       {"incomplete", Incomplete},
                                       {"limit", Limit},
                                       {"capacity", Capacity},
                                       {"other", Other}});
}

// What the line was that failed.
enum class FailedRecord : std::uint8_t {
    Unknown,
    Response,
    Request,
    Session,
    Turn,
    Item,
    TextDelta,
    Resolution,
    ProviderError,
    Metadata,
    Progress,
    ClaudeAssistant,
    ClaudeResult,
    ClaudeStream,
};

constexpr auto names(Enumeration<FailedRecord>)
{
    using enum FailedRecord;
    return enumeration<FailedRecord>({{"unknown", Unknown},
                                      {"response", Response},
                                      {"request", Request},
                                      {"session", Session},
                                      {"turn", Turn},
                                      {"item", Item},
                                      {"text_delta", TextDelta},
                                      {"resolution", Resolution},
                                      {"provider_error", ProviderError},
                                      {"metadata", Metadata},
                                      {"progress", Progress},
                                      {"claude_assistant", ClaudeAssistant},
                                      {"claude_result", ClaudeResult},
                                      {"claude_stream", ClaudeStream}});
}

// How the line stood to the turn that the host knew of.
enum class TurnBinding : std::uint8_t { None, Idle, Pending, Active, Ended };

constexpr auto names(Enumeration<TurnBinding>)
{
    using enum TurnBinding;
    return enumeration<TurnBinding>(
        {{"none", None}, {"idle", Idle}, {"pending", Pending}, {"active", Active}, {"ended", Ended}});
}

enum class TurnRelation : std::uint8_t { Absent, Current, Retired, Foreign, Malformed };

constexpr auto names(Enumeration<TurnRelation>)
{
    using enum TurnRelation;
    return enumeration<TurnRelation>({{"absent", Absent},
                                      {"current", Current},
                                      {"retired", Retired},
                                      {"foreign", Foreign},
                                      {"malformed", Malformed}});
}

struct ProviderFailure {
    FailureStage stage = FailureStage::Decode;
    FailureReason reason = FailureReason::Other;
    FailedRecord record = FailedRecord::Unknown;
    TurnBinding binding = TurnBinding::None;
    TurnRelation relation = TurnRelation::Absent;
    std::string metadata = "none"; // the notification that the line carried, if it's one of a few
    std::uint8_t sizeClass = 0;    // lineSizeClass
    std::uint64_t arrivedBytes = 0;
    std::string error; // its name
    std::string shape; // describeProviderLine
    std::string said;  // the agent's own reason, for people: it won't work, but there is nothing wrong with what it sent
};

FailureReason classifyProviderError(Error error);

// From the line that `error` refused; one that can't be parsed has no shape.
ProviderFailure describeFailedLine(Error error, std::string_view line);

struct FailureContext {
    AgentKind provider{};
    std::string_view nativeSession;
    TurnPhase phase{};
    std::string_view correlation; // 32 hexadecimal digits
    std::uint64_t sequence = 0;   // of the session's events
    bool isNewer = false;         // the agent is newer than the release that was reviewed
    bool isClosed = false;        // it closed its output without ending
};

// For the log, with its line feed: at most 1,024 bytes.
std::string providerFailureLine(const ProviderFailure& failure, const FailureContext& context);

// The session's last record, which says what happened to programs and to people. Its texts lie in the arena.
Result<ProviderRecord> providerStopRecord(const ProviderFailure& failure, const FailureContext& context, Arena& arena);

} // namespace korvo::host
