/*
 * Gathers what the records of one event do to items in working copies, then writes these into the
 * list in one go. `take` runs once per record and builds on the copy that an earlier record of the
 * event left, or else on the stored item. `prepare` has to follow the last `take`: it refuses what
 * can't fit and makes the room that `commit` moves into. Until `commit` the stored items keep
 * their values, so the event can still be given up.
 */
#include "core/records/projection/ItemChanges.h"

#include "core/records/items/CompactJson.h"
#include "core/records/items/ItemMerge.h"
#include "core/records/items/RequestReply.h"

namespace korvo::core {
namespace {

constexpr std::size_t longestText = 524'288;
constexpr std::size_t mostBytes = 4'194'304;

// What the record's data gives to its item. Replies to requests bring data about themselves, not about a tool. `trees`
// has memory of its own, so that data with no room for its tree leaves enough for everything else.
Result<RecordDetail> readDetail(const ProviderRecord& record, Arena& arena, Arena& trees)
{
    RecordDetail detail;
    if (!record.hasData())
        return detail;
    detail.json = compactJson(record.data.text, arena);
    if (requestReply(record) != RequestReply::None)
        return detail;
    const auto data = json::parse(record.data.text, trees);
    // A tree that finds no memory is given up only for texts longer than `longestToolData`: the
    // item then keeps its JSON and goes without tool values. Other parse errors refuse the record
    // at any length.
    if (data)
        detail.tools = readToolValues(record, *data, trees);
    else if (data.error() != Error::OutOfMemory || record.data.text.size() <= longestToolData)
        return data.error();
    else
        trees.reset();
    return detail;
}

// Requests have a tool status too, but end with their answer.
bool isOpenTool(const Item& item)
{
    return item.value.toolStatus && !isFinal(*item.value.toolStatus) && !item.value.isRequest();
}

} // namespace

ItemChanges::ItemChanges(const SessionTarget& target, const SessionEvent& event, std::uint64_t joinedAt,
                         RecordStream& stream, ItemList& items)
    : target_(target), event_(event), joinedAt_(joinedAt), stream_(stream), items_(items), changes_(&stream.memory()),
      turnSteps_(&stream.memory())
{
}

Outcome ItemChanges::take(const ProviderRecord& record, Arena& arena)
{
    const ItemId id = itemOf(record);
    const Change* const changed = findChange(id);
    const Item* const base = changed != nullptr ? changed->now.get() : items_.find(id);
    Arena trees(&stream_.memory());
    const RecordDetail detail = TRY(readDetail(record, arena, trees));
    ItemValue value = TRY(mergeItem(record, detail, base != nullptr ? &base->value : nullptr, stream_.memory()));

    const RequestReply reply = requestReply(record);
    // Pinning is decided anew for each record. A reply that was only sent, or was rejected, leaves
    // its request open; other replies unpin it, and from then on `commit` may drop it.
    const bool reopens = reply == RequestReply::Sent || reply == RequestReply::Rejected;
    const bool pinned = record.kind == ProviderRecordKind::Question || record.kind == ProviderRecordKind::Approval ||
                        (reopens && base != nullptr && base->value.isRequest());
    const bool delta = record.mode == RecordMode::Delta;
    const std::string_view text = record.text.value_or(std::string_view());
    const bool wholeText = !text.empty() && !delta;
    // Joined behind event 50, a delta for an unknown item may start in the middle, so its text
    // counts as incomplete. The next delta finds the item changed at 51, where `beganBefore` is
    // false, which is why the old flag is carried on until a whole text comes.
    const bool beganBefore = joinedAt_ != 0 && (base == nullptr || base->changedAt <= joinedAt_);
    const bool incomplete = !wholeText && (beganBefore || (base != nullptr && base->textIncomplete));

    Change& change = changeOf(id);
    Item& now = *change.now;
    now.value = std::move(value);
    now.pinned = pinned;
    now.streaming = delta;
    now.textIncomplete = incomplete;
    // Whole text voids what came before it, in the copy at once and in the stored item at
    // `commit`. After "ab" and then a delta "c", the copy holds "abc" and still replaces. Empty
    // text that isn't a delta clears nothing.
    if (wholeText) {
        now.text.clear();
        change.replacesText = true;
    }
    now.text.append(text);

    if (record.turnId && record.phase)
        turnSteps_.push_back({TurnTable::keyOf(*record.turnId), *record.phase, record.at});
    TRY(endToolCall(record));
    return endOpenTools(record);
}

// A reply belongs to the request that it answers, everything else has an item of its own. The id is worked out in any
// case, since that also tells where a streamed message ends.
ItemId ItemChanges::itemOf(const ProviderRecord& record)
{
    const ItemId own = conversationItemId(target_, record, event_.message, stream_.messageRecords, stream_.memo);
    if (requestReply(record) == RequestReply::None || !record.requestId)
        return own;
    const auto isAsked = [&](const Item& item) { return item.value.requestId.view() == *record.requestId; };
    // Open requests come first. Only a reply that confirms a decision may also reach one that went
    // undecided, so that an approval after a withdrawal corrects the same item instead of making
    // another.
    const Item* request = findLatest([&](const Item& item) { return item.pinned && isAsked(item); });
    if (request == nullptr && confirmsDecision(record))
        request = findLatest([&](const Item& item) { return wentUndecided(item.value.outcome) && isAsked(item); });
    return request != nullptr ? request->id : own;
}

// Among the items as they are now, those changed by this event first.
template <class Predicate>
const Item* ItemChanges::findLatest(Predicate predicate) const
{
    for (const Change& change : changes_)
        if (predicate(*change.now))
            return change.now.get();
    // A stored item with a working copy is skipped, because it is out of date: a request answered
    // earlier in this event is still pinned in the list.
    return items_.findIf([&](const Item& item) { return predicate(item) && &latest(item) == &item; });
}

const Item& ItemChanges::latest(const Item& stored) const
{
    const Change* const change = findChange(stored.id);
    return change != nullptr ? *change->now : stored;
}

const ItemChanges::Change* ItemChanges::findChange(const ItemId& id) const
{
    const auto found = std::ranges::find_if(changes_, [&](const Change& change) { return change.now->id == id; });
    return found == changes_.end() ? nullptr : &*found;
}

// The reference holds only until the next new change, which may move the vector's elements. The
// items themselves stay where they are, so pointers to them outlast that.
ItemChanges::Change& ItemChanges::changeOf(const ItemId& id)
{
    if (const Change* const change = findChange(id))
        return changes_[static_cast<std::size_t>(change - changes_.data())];
    Item* const stored = items_.find(id);
    // The stored text isn't copied: `now` collects just the addition, so a delta's cost doesn't
    // grow with the text that is there already.
    OwnedItem now = makeItem(id, stream_.memory());
    now->changedAt = event_.sequence;
    if (stored != nullptr) {
        now->value = stored->value;
        now->pinned = stored->pinned;
        now->streaming = stored->streaming;
        now->textIncomplete = stored->textIncomplete;
    }
    return changes_.emplace_back(stored, std::move(now));
}

// A result also ends the call that it belongs to.
Outcome ItemChanges::endToolCall(const ProviderRecord& result)
{
    if (result.kind != ProviderRecordKind::ToolResult || !result.toolStatus || !isFinal(*result.toolStatus))
        return {};
    const ItemId id = toolCallItemId(target_, result);
    const Change* const changed = findChange(id);
    const Item* const call = changed != nullptr ? changed->now.get() : items_.find(id);
    return call != nullptr ? end(*call, *result.toolStatus, result.at) : Outcome();
}

// When a turn ends, so do its tools, and nobody knows how; with the program, all tools. Hosts write the same of each of
// them, for the history, which can't look them up.
Outcome ItemChanges::endOpenTools(const ProviderRecord& record)
{
    const bool isEnd = record.kind == ProviderRecordKind::Turn || record.kind == ProviderRecordKind::Status;
    // `exitStatus` counts by being set, so 0 ends the program as well. A record without a phase
    // ends nothing, even with an exit status.
    if (!isEnd || !record.phase || (!record.exitStatus && !hasEnded(*record.phase)))
        return {};
    const auto ends = [&](const Item& item) {
        // Background tools outlive their turn but not the program. A missing turn id matches the
        // tools whose own is empty.
        return isOpenTool(item) && (record.exitStatus || (item.value.origin != RecordOrigin::Background &&
                                                      item.value.turnId.view() == record.turnId.value_or("")));
    };
    // Places instead of iterators, because `end` can add to `changes_` on the way. This pass sees
    // the stored items in their latest form; the second reaches those that are new in this event.
    for (std::size_t place = 0; place < items_.size(); ++place)
        if (const Item& item = latest(items_.at(place)); ends(item))
            TRY(end(item, ToolStatus::Unknown, std::nullopt));
    for (std::size_t place = 0; place < changes_.size(); ++place)
        if (const Item& item = *changes_[place].now; ends(item))
            TRY(end(item, ToolStatus::Unknown, std::nullopt));
    return {};
}

Outcome ItemChanges::end(const Item& tool, ToolStatus status, std::optional<std::int64_t> at)
{
    ItemValue ended = TRY(endTool(tool.value, status, at));
    changeOf(tool.id).now->value = std::move(ended);
    return {};
}

Outcome ItemChanges::prepare(std::size_t itemLimit)
{
    // Works out what the pinned totals will be after `commit`. A pinned item counted with 600
    // bytes, whose copy takes 500 and whose kept text takes 200, adds 500 + 200 - 600 = 100; one
    // that is no longer pinned just drops out.
    ItemList::Totals pinned = items_.pinned();
    for (const Change& change : changes_) {
        if (change.stored != nullptr && change.stored->pinned)
            pinned = {pinned.count - 1, pinned.bytes - change.stored->counted.bytes};
        const std::size_t keptText =
            change.stored != nullptr && !change.replacesText ? change.stored->text.footprint() : 0;
        if (change.now->pinned)
            pinned = {pinned.count + 1, pinned.bytes + change.now->footprint() + keptText};
    }
    if (pinned.count > itemLimit || pinned.bytes > mostBytes)
        return Error::HistoryNeeded;

    // Room for as many items as there are changes, more than enough when some are stored already.
    // `commit` must not run out of memory, since an exception out of a `noexcept` function ends
    // the program.
    items_.makeRoomFor(changes_.size());
    for (const Change& change : changes_)
        if (change.stored != nullptr && !change.replacesText)
            change.stored->text.makeRoomFor(change.now->text);
    return {};
}

bool ItemChanges::commit(std::size_t itemLimit) noexcept
{
    bool leftOut = false;
    for (Change& change : changes_) {
        Item& item = change.stored != nullptr ? *change.stored : *change.now;
        if (change.stored == nullptr) {
            items_.append(std::move(change.now));
        } else {
            Item& now = *change.now;
            item.value = std::move(now.value);
            item.changedAt = now.changedAt;
            item.pinned = now.pinned;
            item.streaming = now.streaming;
            item.textIncomplete = now.textIncomplete;
            if (change.replacesText)
                item.text = std::move(now.text);
            else
                item.text.take(std::move(now.text));
        }
        if (!item.pinned && item.text.size() > longestText) {
            item.text.keepLast(longestText);
            leftOut = true;
        }
        // Comes after the cut, which changes the footprint that `append` has counted for a new
        // item.
        items_.recount(item);
    }
    const auto isOver = [&] { return items_.size() > itemLimit || items_.all().bytes > mostBytes; };
    // Stops when only pinned items are left, as `dropOldest` needs one that isn't. With 8 pinned
    // items and a limit of 8, a new message is itself the oldest unpinned one and goes at once.
    while (isOver() && items_.pinned().count < items_.size()) {
        items_.dropOldest();
        leftOut = true;
    }
    return leftOut;
}

} // namespace korvo::core
