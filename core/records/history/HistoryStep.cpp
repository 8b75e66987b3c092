/*
 * Reduces one provider record to the change that it makes in the host's database. A final tool
 * result first ends its call; then the record's item is found, by the open request it answers or
 * else by its own id, merged and stored with a note of what happens to its text. Positions made of
 * the stream's cursor and its record count put the changes in order. A sink error ends the step,
 * and what it stored before that is not taken back here.
 */
#include "core/records/history/HistoryStep.h"

#include "core/records/items/ItemMerge.h"
#include "core/records/items/RequestReply.h"

namespace korvo::core {
namespace {

using enum ProviderRecordKind;

Result<RecordDetail> readDetail(const ProviderRecord& record, Arena& arena)
{
    if (!record.hasData())
        return RecordDetail();
    RecordDetail detail{.json = record.data.text};
    const bool isTool = record.kind == ToolCall || record.kind == ToolResult || record.kind == FileEdit ||
                        record.kind == Command || record.kind == Approval;
    // Longer tool data isn't parsed: the detail then holds the raw JSON without tool values.
    if (isTool && record.data.text.size() <= longestToolData)
        detail.tools = readToolValues(record, TRY(json::parse(record.data.text, arena)), arena);
    return detail;
}

// Records that say something about an item, but make none.
bool makesNoItem(const ProviderRecord& record)
{
    return record.kind == ApprovalCancelled || record.kind == Control ||
           (record.kind == ToolResult && record.text.value_or("").empty() && !record.hasData()) ||
           (record.kind == Turn && record.name == turnStateName);
}

// What the record's text does to the stored one.
TextChange changeText(const ProviderRecord& record, const HistoryPosition& here, std::uint64_t segmentAfter, bool known,
                      HistoryEntry& entry)
{
    const std::size_t length = record.text.value_or("").size();
    // Only a text that isn't empty replaces the old one. It also closes a hole, since nothing of
    // the earlier text remains.
    if (length != 0 && record.mode != RecordMode::Delta) {
        entry.textBytes = length;
        entry.epoch = here;
        entry.incomplete = false;
        return TextChange::Replace;
    }
    entry.textBytes += length;
    // With `segmentAfter` 100, an item last changed at 90 may have missed text in between and is
    // marked, even if this record brings none. One changed at 101 is simply appended to.
    if (segmentAfter != 0 && (!known || entry.revision.sequence <= segmentAfter)) {
        entry.incomplete = true;
        return TextChange::AppendAfterGap;
    }
    return length != 0 ? TextChange::Append : TextChange::Unchanged;
}

} // namespace

Outcome HistoryStep::take(const ProviderRecord& record, Arena& arena)
{
    RecordStream& stream = cursor_.stream;
    const ItemId own = conversationItemId(target_, record, *stream.message, stream.messageRecords, stream.memo);
    TRY(endToolCall(record, arena));
    std::optional<Stored> stored = TRY(findRequest(record, arena));
    if (!stored)
        stored = TRY(sink_.findItem(own, arena));
    // Comes after `endToolCall`, so an empty tool result still ends its call though it makes no
    // item itself.
    if (!stored && makesNoItem(record))
        return {};
    TRY(checkPlace(stored));

    const ItemValue* const base = stored ? &stored->value : nullptr;
    const ItemValue value = TRY(mergeItem(record, TRY(readDetail(record, arena)), base, stream.memory()));
    HistoryEntry entry =
        stored ? stored->entry : HistoryEntry{.target = target_, .id = own, .first = here(), .epoch = here()};
    // Compares the entry's old revision with the gap, so it must run before `revision` is set
    // below.
    const TextChange change = changeText(record, here(), cursor_.segmentAfter, stored.has_value(), entry);
    const RequestReply reply = requestReply(record);
    // A reply that was only sent, or was rejected, leaves its request open. Other replies clear
    // `pending`.
    const bool reopens = reply == RequestReply::Sent || reply == RequestReply::Rejected;
    entry.pending =
        record.kind == Question || record.kind == Approval || (reopens && base != nullptr && base->isRequest());
    entry.revision = here();
    return sink_.store(entry, value, change, record.text.value_or(""), arena);
}

// The open request that the record answers. A decision that the agent confirms late belongs to the request that went
// away before, which is found by its turn. One that was decided stays as it is.
Result<std::optional<HistoryStep::Stored>> HistoryStep::findRequest(const ProviderRecord& record, Arena& arena) const
{
    if (requestReply(record) == RequestReply::None || !record.requestId)
        return std::nullopt;
    auto open = TRY(sink_.findOpenRequest(*record.requestId, arena));
    if (open || !confirmsDecision(record))
        return open;
    auto ended = TRY(sink_.findItem(requestItemId(target_, record), arena));
    return ended && wentUndecided(ended->value.outcome) ? std::move(ended) : std::nullopt;
}

// A result also ends the call that it belongs to.
Outcome HistoryStep::endToolCall(const ProviderRecord& result, Arena& arena) const
{
    if (result.kind != ToolResult || !result.toolStatus || !isFinal(*result.toolStatus))
        return {};
    auto call = TRY(sink_.findItem(toolCallItemId(target_, result), arena));
    TRY(checkPlace(call));
    if (!call)
        return {};
    const ItemValue ended = TRY(endTool(call->value, *result.toolStatus, result.at));
    // Only the revision moves. The call's text and epoch stay, which is why the text change is
    // `Unchanged`.
    call->entry.revision = here();
    return sink_.store(call->entry, ended, TextChange::Unchanged, {}, arena);
}

// What is stored was stored by an earlier record.
Outcome HistoryStep::checkPlace(const std::optional<Stored>& stored) const
{
    return !stored || stored->entry.revision < here() ? Outcome() : Error::InvalidStoredItem;
}

} // namespace korvo::core
