/*
 * Drives a projection through its C interface and keeps the view that a client would build from
 * it. Events go in by feed; visit then asks for what changed since the last revision and puts the
 * next view together from new items and copies of old ones. seeItem turns the C record of an item
 * into strings that can be compared and printed, and leaves the text to whoever receives it. The
 * callbacks also check that places come in order without gaps.
 */
#pragma once

#include "core/records/EventExport.h"
#include "core/records/provider/ItemIdentity.h"
#include "core/testing/SessionEvents.h"
#include "core/testing/TestLender.h"

#include <map>

namespace korvo::core {

// An item as a client keeps it, apart from its place in the view.
struct SeenItem {
    std::string id;
    std::uint64_t sequence = 0;
    std::map<std::string, std::string> fields; // those that are there
    std::string text;
    bool pending = false;
    bool incomplete = false;

    // A field that isn't there reads as empty, and asking for it doesn't add it to the map, which
    // would upset comparisons.
    std::string field(const std::string& name) const
    {
        const auto found = fields.find(name);
        return found == fields.end() ? std::string() : found->second;
    }

    friend bool operator==(const SeenItem&, const SeenItem&) = default;
    // GoogleTest calls this to show an item when an expectation fails. Ids, values and text are
    // cut to 8, 60 and 100 bytes to keep that readable.
    friend void PrintTo(const SeenItem& item, std::ostream* to)
    {
        *to << item.id.substr(0, 8) << " @" << item.sequence << (item.pending ? " pending" : "")
            << (item.incomplete ? " incomplete" : "");
        for (const auto& [name, value] : item.fields)
            *to << ' ' << name << '=' << value.substr(0, 60);
        *to << " \"" << item.text.substr(0, 100) << '"';
    }
};

inline SeenItem seeItem(const korvo_projection_item& item)
{
    SeenItem seen{.id = hexText(item.id),
                  .sequence = item.sequence,
                  .pending = item.pending == 1,
                  .incomplete = item.text_incomplete == 1};
    // An empty text counts as absent, so a test can't tell the two apart by the map.
    const auto text = [&](const char* name, const korvo_text& value) {
        if (value.length != 0)
            seen.fields[name] = std::string(value.bytes, value.length);
    };
    // The last parameter is there for its type alone, which picks the enumeration whose name is
    // looked up. A code of -1 means that there is none.
    const auto word = [&]<class Word>(const char* name, std::int32_t code, Word) {
        if (code != -1)
            seen.fields[name] = nameOf(static_cast<Word>(code));
    };
    // Presence is told apart from the value: an exit status of 0 with its flag set is kept as "0",
    // while an admitted_at of 0 is left out below.
    const auto number = [&](const char* name, std::int64_t value, bool present) {
        if (present)
            seen.fields[name] = std::to_string(value);
    };
    word("provider", item.provider, AgentKind());
    word("kind", static_cast<std::int32_t>(item.kind), ProviderRecordKind());
    word("role", item.role, MessageRole());
    word("phase", item.phase, TurnPhase());
    word("tool status", item.tool_status, ToolStatus());
    word("origin", item.origin, RecordOrigin());
    word("outcome", item.outcome, RequestOutcome());
    word("notice", item.notice_reason, ProviderLimitReason());
    number("server side", 1, item.server_side == 1);
    number("exit status", item.exit_status, item.has_exit_status == 1);
    number("exit code", item.exit_code, item.has_exit_code == 1);
    number("duration", static_cast<std::int64_t>(item.duration), item.has_duration == 1);
    number("admitted at", static_cast<std::int64_t>(item.admitted_at), item.admitted_at != 0);
    number("decided at", static_cast<std::int64_t>(item.decided_at), item.decided_at != 0);
    number("request state", item.request_state, item.request_state != -1);
    number("step state", item.step_state, item.step_state != -1);
    text("turn", item.turn_id);
    text("name", item.name);
    text("detail", item.detail);
    text("request", item.request_id);
    text("tool", item.tool_id);
    text("parent tool", item.parent_tool_id);
    text("decided by", item.decided_by);
    text("answer", item.answer);
    text("path", item.path);
    text("command", item.command);
    text("diff", item.diff);
    text("output", item.output);
    return seen;
}

struct SeenTurn {
    std::string id;
    std::int32_t phase = -1;
    std::int32_t origin = -1;
    std::uint64_t startedAt = 0;
    std::uint64_t endedAt = 0;
    bool active = false;
    std::vector<std::string> items;
};

// A projection behind the C interface, and the view that a client builds of it.
class TestProjection {
public:
    explicit TestProjection(std::uint64_t itemLimit = 512, std::uint64_t memoryLimit = 67'108'864)
    {
        const korvo_projection_config config{&lender, TestLender::allocate, TestLender::release, memoryLimit,
                                             itemLimit};
        EXPECT_EQ(korvo_projection_init(state.get(), korvo_projection_size(), &config), KORVO_SUCCESS);
    }
    // The state gives its memory back here, before the destructor of lender checks that nothing is
    // still lent.
    ~TestProjection() { korvo_projection_deinit(state.get()); }
    TestProjection(const TestProjection&) = delete;

    // Neither this nor restore touches items or changes, so the next visit still asks from the
    // revision of the last one.
    korvo_status reset(const SessionTarget& target = targetOf(1, 1), std::uint64_t after = 0)
    {
        const korvo_target exported = exportTarget(target);
        return korvo_projection_reset(state.get(), &exported, after);
    }

    korvo_status feed(const SessionEvent& event)
    {
        const korvo_event exported = exportEvent(event);
        return korvo_projection_feed(state.get(), &exported);
    }

    // The first refusal, or success.
    korvo_status feedAll(std::span<const SessionEvent> events)
    {
        // Events before the refused one stay fed; those after it are never tried.
        for (const SessionEvent& event : events)
            if (const korvo_status status = feed(event); status != KORVO_SUCCESS)
                return status;
        return KORVO_SUCCESS;
    }

    korvo_projection_info_record info()
    {
        korvo_projection_info_record record{};
        EXPECT_EQ(korvo_projection_info(state.get(), &record), KORVO_SUCCESS);
        return record;
    }

    ByteVector checkpoint()
    {
        // Asks for the size without a buffer, which must be refused as too short, and then fetches
        // exactly that many bytes.
        std::size_t size = 0;
        EXPECT_EQ(korvo_projection_checkpoint(state.get(), nullptr, 0, &size), KORVO_TOO_SHORT);
        ByteVector bytes(size);
        EXPECT_EQ(korvo_projection_checkpoint(state.get(), bytes.data(), bytes.size(), &size), KORVO_SUCCESS);
        EXPECT_EQ(size, bytes.size());
        return bytes;
    }

    korvo_status restore(const ByteVector& checkpoint, std::uint64_t accepted,
                         const SessionTarget& target = targetOf(1, 1))
    {
        const korvo_target exported = exportTarget(target);
        return korvo_projection_restore(state.get(), &exported, accepted, checkpoint.data(), checkpoint.size());
    }

    // Builds the next view from the one before and what the visit hands over.
    const std::vector<SeenItem>& visit()
    {
        const korvo_projection_visitor visitor{
            .context = this,
            .turn = [](void* self,
                       const korvo_projection_turn* turn) { static_cast<TestProjection*>(self)->take(*turn); },
            .item = [](void* self,
                       const korvo_projection_item* item) { static_cast<TestProjection*>(self)->take(*item); },
            .text =
                [](void* self, std::uint32_t place, const std::uint8_t* bytes, std::size_t length) {
                    // Text may come in several pieces, which are joined in the order they arrive.
                    // The item must have been handed over before its text, or at throws.
                    static_cast<TestProjection*>(self)->next.at(place).text += asText({bytes, length});
                },
        };
        // An unchanged item comes as its place in the previous view and is copied from there, text
        // included. If only B of A, B, C changed, A and C are copied from places 0 and 2, and B
        // arrives anew. So items must stay untouched until the visit is over.
        const auto reused = [](void* self, std::uint32_t place, std::uint64_t previous, std::uint32_t turn) {
            auto& view = *static_cast<TestProjection*>(self);
            view.addItem(place, turn, view.items.at(previous));
        };
        // Turns are collected afresh at every visit, as only items can be reused.
        next.clear();
        turns.clear();
        // A copy, because changes is also where the same call writes its result. At the first
        // visit it is all zeros and items is empty, so there is nothing yet that could be reused.
        const korvo_projection_revision base = changes.revision;
        EXPECT_EQ(korvo_projection_visit_changes(state.get(), base, &visitor, reused, &changes), KORVO_SUCCESS);
        items = next;
        return items;
    }

    // Visits first, so the answer is up to date, but pointers and references into items from
    // earlier calls may no longer hold.
    const SeenItem* find(ProviderRecordKind kind)
    {
        visit();
        const auto found =
            std::ranges::find_if(items, [&](const SeenItem& item) { return item.field("kind") == nameOf(kind); });
        return found == items.end() ? nullptr : &*found;
    }

    TestLender lender;
    // Must be a multiple of eight bytes, since the division rounds down while init is told the
    // full size.
    std::unique_ptr<std::uint64_t[]> state = std::make_unique<std::uint64_t[]>(korvo_projection_size() / 8);
    std::vector<SeenItem> items;
    std::vector<SeenTurn> turns;
    korvo_projection_changes changes{};

private:
    void take(const korvo_projection_turn& turn)
    {
        // The position has to be the index that the turn is about to get, because items refer to
        // their turn by it.
        EXPECT_EQ(turn.position, turns.size());
        turns.push_back({std::string(turn.id.bytes, turn.id.length),
                         turn.phase,
                         turn.origin,
                         turn.started_at,
                         turn.ended_at,
                         turn.active == 1,
                         {}});
    }

    void take(const korvo_projection_item& item) { addItem(item.position, item.turn, seeItem(item)); }

    // Serves new and reused items alike. The turn must be there already, or at throws; 0xFFFFFFFF
    // stands for no turn, and such an item appears in the view but in no turn's list.
    void addItem(std::uint32_t place, std::uint32_t turn, const SeenItem& item)
    {
        EXPECT_EQ(place, next.size());
        next.push_back(item);
        if (turn != 0xFFFFFFFF)
            turns.at(turn).items.push_back(item.id);
    }

    // The view under construction, a member because the callbacks reach it only through the
    // context pointer.
    std::vector<SeenItem> next;
};

} // namespace korvo::core
