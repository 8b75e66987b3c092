/*
 * Drives the exported projection and history calls with one list of events made from the input,
 * and aborts as soon as an expectation fails, which the fuzzer reports as a crash. project() and
 * reduce() each set up their own state and lender, stop at the first refused event and tear down
 * before counting the memory. The history keeps its items in a Database, which lives as long as
 * one input.
 */
#include "core/records/EventExport.h"
#include "core/testing/PlainLender.h"
#include "core/testing/SessionEvents.h"

#include <cstdlib>
#include <map>

// Record data as it arrives, cut into events, goes to a projection and to a history. The first byte tells how. A
// refused event must change nothing, and in the end all memory has to be back.
namespace korvo::core {
namespace {

// Unlike assert, this also works in builds that define NDEBUG.
void check(bool holds)
{
    if (!holds)
        std::abort();
}

// Bit 2 of `how` picks pieces of 97 bytes, bit 4 starts another message after every three events.
// With `how` 6, `after` 50 and 200 bytes, the pieces are 97, 97 and 6 bytes long, numbered 51 to
// 53, all of message 0; a fourth would belong to message 1.
std::vector<SessionEvent> cut(Bytes data, Byte how, std::uint64_t after)
{
    const std::size_t piece = how & 2 ? 97 : maximumEventData;
    std::vector<SessionEvent> events;
    for (; !data.empty(); data = data.subspan(std::min(piece, data.size()))) {
        const auto message = static_cast<std::uint32_t>(how & 4 ? events.size() / 3 : 0);
        events.push_back({targetOf(1, 1), ++after, idOf<MessageId>(message), SessionEvent::recordData,
                          data.first(std::min(piece, data.size()))});
    }
    return events;
}

ByteVector checkpoint(void* projection)
{
    // The first call has no buffer and just asks for the size, so its status isn't looked at.
    std::size_t size = 0;
    korvo_projection_checkpoint(projection, nullptr, 0, &size);
    ByteVector bytes(size);
    check(korvo_projection_checkpoint(projection, bytes.data(), size, &size) == KORVO_SUCCESS);
    return bytes;
}

// Comparing takes most of the time, so only some inputs ask for it.
void project(std::span<const SessionEvent> events, std::uint64_t after, bool compares)
{
    // Kept from input to input, so each run has to begin with init. Allocating it as 64-bit words
    // gives the alignment of 8, and the size has to divide by 8 for the array to hold it all.
    static const auto state = std::make_unique<std::uint64_t[]>(korvo_projection_size() / 8);
    PlainLender lender;
    const korvo_projection_config config{&lender, PlainLender::allocate, PlainLender::release, 67'108'864, 5};
    const korvo_target target = exportTarget(targetOf(1, 1));
    check(korvo_projection_init(state.get(), korvo_projection_size(), &config) == KORVO_SUCCESS);
    check(korvo_projection_reset(state.get(), &target, after) == KORVO_SUCCESS);
    for (const SessionEvent& event : events) {
        const ByteVector before = compares ? checkpoint(state.get()) : ByteVector();
        const korvo_event exported = exportEvent(event);
        if (korvo_projection_feed(state.get(), &exported) == KORVO_SUCCESS)
            continue;
        check(!compares || checkpoint(state.get()) == before);
        break;
    }
    // The restore names the sequence of the last event, even where feeding stopped at an earlier
    // one. It has to accept that and give the same bytes again.
    const ByteVector saved = checkpoint(state.get());
    check(korvo_projection_restore(state.get(), &target, after + events.size(), saved.data(), saved.size()) ==
          KORVO_SUCCESS);
    check(checkpoint(state.get()) == saved);
    korvo_projection_deinit(state.get());
    check(lender.lent == 0);
}

struct Database {
    struct Item {
        korvo_history_entry entry;
        ByteVector metadata;
        std::string request;
    };
    std::map<std::string, Item> items;

    // Returns 0 for an item that was found and 1 for none. An item id is compared with the map's
    // key; any other kind of key is a request id, which matches pending items alone. That needs a
    // walk over all items.
    static std::uint32_t lookup(void* context, const korvo_target*, std::uint32_t keyKind, const std::uint8_t* key,
                                std::size_t keyLength, korvo_history_entry* entry, std::uint8_t* metadata,
                                std::size_t capacity, std::uint64_t* length)
    {
        const std::string name(asText({key, keyLength}));
        for (const auto& [id, item] : static_cast<Database*>(context)->items) {
            if (keyKind == KORVO_HISTORY_ITEM_ID ? id != name : item.entry.pending == 0 || item.request != name)
                continue;
            *entry = item.entry;
            *length = item.metadata.size();
            // With a capacity of 0 the caller learns the entry and the length, without the
            // metadata.
            if (capacity != 0)
                std::ranges::copy(item.metadata, metadata);
            return 0;
        }
        return 1;
    }

    static std::uint32_t store(void* context, const korvo_history_entry* entry, const korvo_projection_item* fields,
                               const std::uint8_t* metadata, std::size_t length, std::int32_t, const std::uint8_t*,
                               std::size_t)
    {
        // An item stored again under the same id replaces the earlier one. Metadata and request id
        // are copied out of the caller's memory.
        static_cast<Database*>(context)->items[std::string(asText(entry->id))] = {
            *entry, ByteVector(metadata, metadata + length),
            std::string(fields->request_id.bytes, fields->request_id.length)};
        return 0;
    }
};

void reduce(std::span<const SessionEvent> events, std::uint64_t after)
{
    alignas(8) static std::array<Byte, 1072> state;
    PlainLender lender;
    Database database;
    const korvo_history_config config{1, 0, &lender, PlainLender::allocate, PlainLender::release, 33'554'432};
    const korvo_target target = exportTarget(targetOf(1, 1));
    const korvo_history_sink sink{&database, Database::lookup, Database::store};
    check(korvo_history_init(state.data(), state.size(), &config, &target, nullptr, 0) == KORVO_SUCCESS);
    // A new history expects the events from the start. The committed gap moves it to `after`, so
    // that event 51 can follow 50.
    if (after != 0) {
        check(korvo_history_prepare_gap(state.data(), &target, after) == KORVO_SUCCESS);
        check(korvo_history_resolve(state.data(), KORVO_STORAGE_COMMITTED) == KORVO_SUCCESS);
    }
    for (const SessionEvent& event : events) {
        const korvo_event exported = exportEvent(event);
        korvo_history_report report{};
        if (korvo_history_prepare_reporting(state.data(), &exported, 1, &sink, &report) != KORVO_SUCCESS) {
            // What the history stored itself has to suit it.
            check(std::string_view(report.reason) != "InvalidStoredItem" &&
                  std::string_view(report.reason) != "InvalidCheckpoint");
            break;
        }
        // Each event is committed by itself, as the next prepare needs the one before it resolved.
        check(korvo_history_resolve(state.data(), KORVO_STORAGE_COMMITTED) == KORVO_SUCCESS);
    }
    korvo_history_deinit(state.data());
    check(lender.lent == 0);
}

} // namespace
} // namespace korvo::core

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    using namespace korvo::core;
    // Without a first byte there are no choices to read. With that byte alone there are no events,
    // yet both states are still set up and torn down.
    if (size == 0)
        return 0;
    // Bit 1 sets the start and bit 8 the comparing, next to the two bits that cut() reads. A first
    // byte of 11 starts after 50, cuts into 97 bytes and compares.
    const std::uint64_t after = data[0] & 1 ? 50 : 0;
    const auto events = cut({data + 1, size - 1}, data[0], after);
    project(events, after, (data[0] & 8) != 0);
    reduce(events, after);
    return 0;
}
