/*
 * Runs a history through its C interface against a database that is just two maps in memory.
 * prepare copies the committed items into written, and the library then reads and changes that
 * copy through the lookup and store callbacks. resolve makes the copy the committed state when the
 * outcome is a commit; otherwise the next prepare or gap overwrites it. restart carries nothing
 * but the checkpoint over into a new state, while items stays as it is.
 */
#pragma once

#include "core/records/provider/ItemIdentity.h"
#include "core/testing/TestProjection.h"

#include <map>

namespace korvo::core {

// A history behind the C interface, and the database that a client keeps for it. What a page stores counts once it is
// committed, together with the checkpoint.
class TestHistory {
public:
    struct Stored {
        korvo_history_entry entry;
        ByteVector metadata;
        SeenItem item;
    };
    using Items = std::map<std::string, Stored>; // by id

    explicit TestHistory(const SessionTarget& target = targetOf(1, 1), std::uint64_t memoryLimit = 33'554'432)
        : target(target), memoryLimit(memoryLimit)
    {
        EXPECT_EQ(init({}), KORVO_SUCCESS);
    }
    // This body runs before the members are destroyed, so the state has given its memory back by
    // the time lender counts what is still out.
    ~TestHistory() { korvo_history_deinit(state.get()); }
    TestHistory(const TestHistory&) = delete;

    korvo_status init(const ByteVector& checkpoint)
    {
        const korvo_history_config config{1, 0, &lender, TestLender::allocate, TestLender::release, memoryLimit};
        const korvo_target exported = exportTarget(target);
        return korvo_history_init(state.get(), korvo_history_size(), &config, &exported, checkpoint.data(),
                                  checkpoint.size());
    }

    // The program ends and starts again with what the database has.
    void restart()
    {
        const ByteVector saved = checkpoint(0);
        korvo_history_deinit(state.get());
        EXPECT_EQ(init(saved), KORVO_SUCCESS);
    }

    korvo_status prepare(std::span<const SessionEvent> page)
    {
        std::vector<korvo_event> events;
        std::ranges::transform(page, std::back_inserter(events), exportEvent);
        // Starting from the committed items drops whatever an uncommitted page left behind.
        written = items;
        const korvo_history_sink sink{this, lookup, store};
        return korvo_history_prepare_reporting(state.get(), events.data(), events.size(), &sink, &report);
    }

    korvo_status resolve(std::uint32_t outcome)
    {
        const korvo_status status = korvo_history_resolve(state.get(), outcome);
        if (status == KORVO_SUCCESS && outcome == KORVO_STORAGE_COMMITTED)
            items = written;
        return status;
    }

    // Page by page; the first refusal, or success.
    korvo_status reduce(std::span<const SessionEvent> events, std::size_t pageSize = 32, bool restarts = false)
    {
        // pageSize must be at least one, or the span never gets shorter. 70 events at the default
        // size go in pages of 32, 32 and 6; a refusal of the second leaves the first 32 committed.
        while (!events.empty()) {
            const auto page = events.first(std::min(pageSize, events.size()));
            if (const korvo_status status = prepare(page); status != KORVO_SUCCESS)
                return status;
            EXPECT_EQ(resolve(KORVO_STORAGE_COMMITTED), KORVO_SUCCESS);
            if (restarts)
                restart();
            events = events.subspan(page.size());
        }
        return KORVO_SUCCESS;
    }

    korvo_status gap(std::uint64_t after)
    {
        const korvo_target exported = exportTarget(target);
        // A gap brings no items, but resolve copies written on a commit, so a page that was given
        // up must not linger there.
        written = items;
        return korvo_history_prepare_gap(state.get(), &exported, after);
    }

    korvo_history_progress info()
    {
        korvo_history_progress progress{};
        EXPECT_EQ(korvo_history_info(state.get(), &progress), KORVO_SUCCESS);
        return progress;
    }

    ByteVector checkpoint(std::uint32_t which)
    {
        // The first call has no buffer and must answer KORVO_TOO_SHORT while it sets the size for
        // the second.
        std::size_t size = 0;
        EXPECT_EQ(korvo_history_checkpoint(state.get(), which, nullptr, 0, &size), KORVO_TOO_SHORT);
        ByteVector bytes(size);
        EXPECT_EQ(korvo_history_checkpoint(state.get(), which, bytes.data(), bytes.size(), &size), KORVO_SUCCESS);
        return bytes;
    }

    // Sees committed items only and takes the first by id. The pointer leads into items, so don't
    // keep it beyond the next commit.
    const SeenItem* find(ProviderRecordKind kind) const
    {
        for (const auto& [id, stored] : items)
            if (stored.item.field("kind") == nameOf(kind))
                return &stored.item;
        return nullptr;
    }

    std::string_view reason() const { return report.reason == nullptr ? "" : report.reason; }

    SessionTarget target;
    std::uint64_t memoryLimit;
    TestLender lender;
    // 64-bit words give the state its alignment. The size must be a multiple of eight, as the
    // division would drop a remainder that init still counts.
    std::unique_ptr<std::uint64_t[]> state = std::make_unique<std::uint64_t[]>(korvo_history_size() / 8);
    Items items;
    Items written; // by the page that is prepared
    korvo_history_report report{};
    std::size_t failAt = 0;                     // the call of the database to fail from now on, once
    std::function<void(Stored&)> whenLookedUp; // to spoil an answer

private:
    static constexpr std::uint32_t done = 0, notFound = 1, failed = 2;

    static std::uint32_t lookup(void* context, const korvo_target* target, std::uint32_t keyKind,
                                const std::uint8_t* key, std::size_t keyLength, korvo_history_entry* entry,
                                std::uint8_t* metadata, std::size_t capacity, std::uint64_t* length)
    {
        auto& self = *static_cast<TestHistory*>(context);
        // lookup and store share this countdown. With failAt at 3, two calls go through, the third
        // fails and leaves 0, so later ones work again.
        if (self.failAt != 0 && --self.failAt == 0)
            return failed;
        EXPECT_EQ(importTarget(*target), self.target);
        const std::string name =
            keyKind == KORVO_HISTORY_ITEM_ID ? hexText({key, keyLength}) : std::string(asText({key, keyLength}));
        // Searching written lets a page find what it has stored itself. An id is compared in hex
        // with the map's key; any other key is the text of a request and finds only an item that
        // is still pending.
        const auto found = std::ranges::find_if(self.written, [&](const auto& each) {
            return keyKind == KORVO_HISTORY_ITEM_ID
                       ? each.first == name
                       : each.second.item.pending && each.second.item.field("request") == name;
        });
        if (found == self.written.end())
            return notFound;
        // A copy, so that whenLookedUp spoils this answer and not what is stored.
        Stored stored = found->second;
        if (self.whenLookedUp)
            self.whenLookedUp(stored);
        *entry = stored.entry;
        *length = stored.metadata.size();
        // Capacity 0 asks for the entry and the length alone. Otherwise it must match exactly: for
        // 40 bytes of metadata, 39 and 41 both fail.
        if (capacity != 0 && capacity != stored.metadata.size())
            return failed;
        if (capacity != 0)
            std::ranges::copy(stored.metadata, metadata);
        return done;
    }

    static std::uint32_t store(void* context, const korvo_history_entry* entry, const korvo_projection_item* fields,
                               const std::uint8_t* metadata, std::size_t length, std::int32_t change,
                               const std::uint8_t* text, std::size_t textLength)
    {
        auto& self = *static_cast<TestHistory*>(context);
        if (self.failAt != 0 && --self.failAt == 0)
            return failed;
        Stored& stored = self.written[hexText(entry->id)];
        // The old text is taken out first because the whole record is overwritten below and
        // seeItem leaves the text empty. With "ab" stored, "cd" gives "abcd", or "cd" on a
        // replace, and text_bytes must be 4 or 2.
        std::string said = change == KORVO_TEXT_REPLACE ? std::string() : stored.item.text;
        said += asText({text, textLength});
        stored = {*entry, ByteVector(metadata, metadata + length), seeItem(*fields)};
        stored.item.text = said;
        EXPECT_EQ(entry->text_bytes, said.size());
        return done;
    }
};

} // namespace korvo::core
