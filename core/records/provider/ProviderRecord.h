/*
 * Describes records as plain structs, each followed by a `members` function that ties JSON names
 * to its fields. ProviderRecord holds the other types: token usage with its counts, truncated
 * values and a notice. An empty std::optional is left out when a record is written, while a plain
 * field is written even if it still has its initial value. A new field needs its line in the
 * table, and in the nested types also a line in the strict readers of RecordFields.cpp, which pick
 * out their members one by one.
 */
#pragma once

#include "base/JsonRecord.h"
#include "core/records/provider/RecordWords.h"

// One thing that an agent did or said, as the host writes it for clients: a JSON object on a line of its own. The table
// names its members once, for the host's writer, for the lenient reader of stored records (json::read) and for the
// strict one of what travels (RecordReader.h). Texts and lists are views: a record lives as long as what it was made
// from.
namespace korvo {

// Strict reading takes a missing count as 0 but refuses a null, except for `reasoning`. The total
// is taken as told and not compared with the sum of the others.
struct TokenCounts {
    std::uint64_t input = 0;
    std::uint64_t output = 0;
    std::uint64_t cacheRead = 0;
    std::uint64_t cacheWrite = 0;
    std::optional<std::uint64_t> reasoning; // not every provider tells
    std::uint64_t total = 0;
};

// A name listed here passes the strict check for unknown members, but its value is dropped there
// until readCounts fetches it as well.
constexpr auto members(Record<TokenCounts>)
{
    return record(optional("input", &TokenCounts::input),
                  optional("output", &TokenCounts::output),
                  optional("cache_read", &TokenCounts::cacheRead),
                  optional("cache_write", &TokenCounts::cacheWrite),
                  optional("reasoning", &TokenCounts::reasoning),
                  optional("total", &TokenCounts::total));
}

struct TokenUsage {
    // Strict reading wants 1 to 256 bytes without control characters for both identifiers.
    std::string_view nativeSession; // the provider's own identifiers
    std::string_view nativeId;
    // May be empty, but otherwise keeps to the same limits as the identifiers.
    std::string_view model;
    // Only a starting value: the table requires a basis, so reading replaces it.
    CostBasis basis = CostBasis::Message;
    TokenCounts counts;
    // May be empty. Otherwise strict reading wants a day that exists: "2026-02-30" is refused.
    std::string_view day; // "2026-12-31"
};

constexpr auto members(Record<TokenUsage>)
{
    return record(required("native_session", &TokenUsage::nativeSession),
                  required("native_id", &TokenUsage::nativeId),
                  optional("model", &TokenUsage::model),
                  required("basis", &TokenUsage::basis),
                  required("counts", &TokenUsage::counts),
                  optional("day", &TokenUsage::day));
}

// A value of the provider's output that was too long to keep whole: where it stood there, and how much is left.
struct TruncatedValue {
    // Has to lie before `end` in strict reading, so an empty range is refused.
    std::uint64_t start = 0;
    std::uint64_t end = 0;
    std::uint64_t decodedBytes = 0;
    // At most `decodedBytes`; the two may be equal.
    std::uint64_t keptBytes = 0;
    std::optional<std::string_view> field;
    std::optional<std::uint64_t> wireBytes;
};

constexpr auto members(Record<TruncatedValue>)
{
    return record(required("start", &TruncatedValue::start),
                  required("end", &TruncatedValue::end),
                  required("decoded_bytes", &TruncatedValue::decodedBytes),
                  required("kept_bytes", &TruncatedValue::keptBytes),
                  optional("field", &TruncatedValue::field),
                  optional("wire_bytes", &TruncatedValue::wireBytes));
}

// A limit or failure that the provider reported, and how the work goes on.
struct ProviderNotice {
    ProviderLimitReason reason{};
    // Lenient reading leaves Unknown when the member is missing, whereas strict reading refuses
    // such a notice with MissingProviderField.
    NoticeRecovery recovery = NoticeRecovery::Unknown;
    // Strict reading takes 0 up to 9223372036854775, so that a conversion to milliseconds cannot
    // overflow.
    std::optional<std::int64_t> resetsAt; // seconds since 1970
    // The unit is part of the JSON name, "retry_delay_ms", but not of the field's name.
    std::optional<std::uint32_t> retryDelay; // milliseconds

    friend bool operator==(const ProviderNotice&, const ProviderNotice&) = default;
};

constexpr auto members(Record<ProviderNotice>)
{
    return record(required("reason", &ProviderNotice::reason),
                  optional("recovery", &ProviderNotice::recovery),
                  optional("resets_at", &ProviderNotice::resetsAt),
                  optional("retry_delay_ms", &ProviderNotice::retryDelay));
}

// The table requires only the provider and the kind. Which identifiers count for which kind is
// decided in conversationItemId.
struct ProviderRecord {
    using Text = std::optional<std::string_view>;

    std::optional<std::uint64_t> costMicrousd;
    std::optional<CostBasis> costBasis;
    std::optional<std::uint64_t> providerRecordBytes;
    // The span does not own its entries. Those read by readTruncatedValues lie in the arena, which
    // has to outlive the record.
    std::optional<std::span<const TruncatedValue>> truncatedValues;
    std::optional<TokenUsage> tokenUsage;
    std::optional<std::span<const TokenUsage>> tokenModels;
    std::optional<TokenUsageError> tokenUsageError;
    std::uint16_t version = 1;
    AgentKind provider{};
    ProviderRecordKind kind{};
    std::string_view sessionId; // the provider's, not ours
    // Part of every item id, where absent and empty count as the same. codexItemKey tells them
    // apart: only an absent turn is replaced by the caller's.
    Text turnId;
    ProviderRecordScope scope = ProviderRecordScope::Turn;
    std::optional<std::array<char, 32>> lifecycleDigest;
    std::optional<RecordOrigin> origin;
    Text eventId;
    Text messageId;
    // For a message or reasoning this decides the item, ahead of a message id or tool id, and it
    // keeps the record out of the streamed pieces.
    Text contentId;
    // Hashed into the id of a tool's item, so a call and its result have to agree on it for
    // toolCallItemId to lead from one to the other.
    Text parentToolId;
    Text nativeThread;
    Text nativeTurn;
    Text toolId;
    // With the turn, this identifies a question or approval, even if a tool id is there too.
    Text requestId;
    std::optional<std::int64_t> requestNumber;
    // Stands in for the record's position when an item id needs a place. Block 0 is a place of its
    // own, so absent must not be turned into 0.
    std::optional<std::uint32_t> blockIndex;
    std::optional<MessageRole> role;
    std::optional<TurnPhase> phase;
    std::optional<std::int32_t> exitStatus;
    std::optional<ToolStatus> toolStatus;
    bool serverSide = false;
    std::optional<ControlStatus> controlStatus;
    // Only a Delta can continue a streamed item. A record that does not name its mode is Complete
    // and so ends the stream before it.
    RecordMode mode = RecordMode::Complete;
    // On a Turn record the name chooses the item: `turnStateName` leads to the item of the turn's
    // state, any other name to that of the turn itself.
    Text name;
    Text text;
    json::Raw data;
    std::optional<ProviderNotice> notice;
    std::optional<std::int64_t> at; // milliseconds since 1970
    std::optional<RequestOutcome> outcome;
    Text decidedBy;
    std::optional<bool> decidedLocally;
    Text answer;
    std::optional<bool> canApprove;
    Text reviewReason;
    std::optional<CommandRisk> risk;
    Text riskReason;
    Text riskAction;
    Text path;
    Text output;

    // A null that was sent and data that was never given look the same here.
    bool hasData() const { return data.text != "null"; }
};

// Members are written in the order of this table. The names are also what stored records are read
// by, so renaming one makes the old name an unknown member.
constexpr auto members(Record<ProviderRecord>)
{
    using R = ProviderRecord;
    return record(optional("cost_microusd", &R::costMicrousd),
                  optional("cost_basis", &R::costBasis),
                  optional("provider_record_bytes", &R::providerRecordBytes),
                  optional("truncated_values", &R::truncatedValues),
                  optional("token_usage", &R::tokenUsage),
                  optional("token_models", &R::tokenModels),
                  optional("token_usage_error", &R::tokenUsageError),
                  optional("version", &R::version),
                  required("provider", &R::provider),
                  required("kind", &R::kind),
                  optional("session_id", &R::sessionId),
                  optional("turn_id", &R::turnId),
                  optional("scope", &R::scope),
                  optional("lifecycle_digest", &R::lifecycleDigest),
                  optional("origin", &R::origin),
                  optional("event_id", &R::eventId),
                  optional("message_id", &R::messageId),
                  optional("content_id", &R::contentId),
                  optional("parent_tool_id", &R::parentToolId),
                  optional("native_thread", &R::nativeThread),
                  optional("native_turn", &R::nativeTurn),
                  optional("tool_id", &R::toolId),
                  optional("request_id", &R::requestId),
                  optional("request_number", &R::requestNumber),
                  optional("block_index", &R::blockIndex),
                  optional("role", &R::role),
                  optional("phase", &R::phase),
                  optional("exit_status", &R::exitStatus),
                  optional("tool_status", &R::toolStatus),
                  optional("server_side", &R::serverSide),
                  optional("control_status", &R::controlStatus),
                  optional("mode", &R::mode),
                  optional("name", &R::name),
                  optional("text", &R::text),
                  optional("data", &R::data),
                  optional("notice", &R::notice),
                  optional("at", &R::at),
                  optional("outcome", &R::outcome),
                  optional("decided_by", &R::decidedBy),
                  optional("decided_locally", &R::decidedLocally),
                  optional("answer", &R::answer),
                  optional("can_approve", &R::canApprove),
                  optional("review_reason", &R::reviewReason),
                  optional("risk", &R::risk),
                  optional("risk_reason", &R::riskReason),
                  optional("risk_action", &R::riskAction),
                  optional("path", &R::path),
                  optional("output", &R::output));
}

} // namespace korvo
