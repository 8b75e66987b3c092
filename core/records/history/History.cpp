/*
 * Advances a session's history page by page and leaves the committed cursor alone until the caller
 * reports the outcome. `prepare` and `prepareGap` build a new cursor beside `committed_` and park
 * it in `prepared_` with a digest of the plan; `resolve` then takes it over or drops it. While one
 * is parked, both refuse further work.
 */
#include "core/records/history/History.h"

#include "core/records/history/HistoryStep.h"

namespace korvo::core {
namespace {

constexpr std::string_view gapLabel = "korvo.history.gap.v1";
constexpr std::string_view batchLabel = "korvo.history.batch.v1";

void addNumbers(Sha256& hash, std::initializer_list<std::uint64_t> numbers)
{
    for (const std::uint64_t number : numbers) {
        std::array<Byte, 8> bytes;
        storeLittleEndian(bytes.data(), number);
        hash.add(bytes);
    }
}

Digest batchDigest(std::span<const SessionEvent> events, std::uint64_t cursor)
{
    Sha256 hash;
    hash.add(batchLabel);
    for (const SessionEvent& event : events) {
        hash.add(event.target.bytes());
        // The size goes in ahead of the data, so bytes can't move from one event to the next and
        // leave the digest the same.
        addNumbers(hash, {cursor, event.sequence, event.data.size()});
        hash.add(event.message.bytes());
        hash.add(std::array{static_cast<Byte>(event.kind)});
        hash.add(event.data);
    }
    return hash.finish();
}

} // namespace

Outcome History::prepare(std::span<const SessionEvent> events, HistorySink& sink, Stop& stop)
{
    if (prepared_)
        return Error::StorageUnresolved;
    OwnedCursor next = makeCursor(committed_);
    HistoryStep step(target_, *next, sink);
    for (const SessionEvent& event : events) {
        stop = {event.sequence, 0};
        if (event.target != target_)
            return Error::WrongTarget;
        if (event.sequence == 0 || event.sequence > HistoryCursor::lastSequence)
            return Error::InvalidEvent;
        // With the cursor at 2, events 1 to 3 leave just 3 to follow, so a page may overlap what
        // was reduced.
        if (event.sequence <= next->stream.cursor)
            continue;
        if (event.sequence != next->stream.cursor + 1)
            return Error::SequenceGap;
        const Outcome followed = next->stream.follow(event, HistoryCursor::mostLines, step);
        stop.line = next->stream.line;
        TRY(followed);
    }
    if (next->stream.cursor == committed_.stream.cursor)
        return {};
    planDigest_ = batchDigest(events, committed_.stream.cursor);
    prepared_ = std::move(next);
    return {};
}

Outcome History::prepareGap(std::uint64_t after)
{
    if (prepared_)
        return Error::StorageUnresolved;
    if (after > HistoryCursor::lastSequence || after <= committed_.stream.cursor)
        return Error::InvalidCheckpoint;
    // Built from the memory alone: an unfinished message and its partial text end at the gap,
    // while provider and session are carried over below.
    OwnedCursor next = makeCursor(committed_.stream.memory());
    next->stream.cursor = next->segmentAfter = after;
    // The first bytes behind the gap may be the tail of a record.
    next->stream.midRecord = true;
    next->stream.provider = committed_.stream.provider;
    next->stream.session = committed_.stream.session;

    Sha256 hash;
    hash.add(gapLabel);
    hash.add(target_.bytes());
    addNumbers(hash, {committed_.stream.cursor, after});
    planDigest_ = hash.finish();
    prepared_ = std::move(next);
    return {};
}

Outcome History::resolve(bool stored)
{
    if (!prepared_)
        return Error::NotPrepared;
    if (stored)
        committed_ = std::move(*prepared_);
    prepared_.reset();
    planDigest_ = {};
    return {};
}

} // namespace korvo::core
