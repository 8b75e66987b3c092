/*
 * Feeds saved events into a ConversationState, page by page and in slices with a pause after each.
 * readSaved goes forward from the state's cursor. readPreview goes backward from the newest page
 * until TurnSearch finds where a turn begins, 4 MiB are read or nothing older is left, and then
 * gives the pages to a new state, oldest first.
 */
#include "client/conversation/SavedReader.h"

#include "client/store/SavedConversations.h"
#include "core/records/stream/RecordStream.h"

namespace korvo {
namespace {

using core::SessionEvent;

constexpr std::size_t eventsInPage = 128;
constexpr std::size_t bytesInSlice = 160 * 1024;
constexpr std::size_t mostForPreview = 4 * 1024 * 1024; // bytes of events

Task<> takeInSlices(ConversationState& state, std::span<const SessionEvent> rest)
{
    while (!rest.empty()) {
        std::size_t count = 0;
        // The size is looked at before an event is added, so each slice has at least one and the
        // loop moves on. Of events of 100 KiB each, a slice takes two: 100 is below 160, 200
        // isn't.
        for (std::size_t bytes = 0; count < rest.size() && bytes < bytesInSlice; ++count)
            bytes += rest[count].data.size();
        state.take(rest.first(count));
        rest = rest.subspan(count);
        co_await pause({});
    }
}

// Finds the first turn that begins among events, which may begin anywhere themselves.
class TurnSearch final : public core::RecordTaker {
public:
    // The number of the event in the list.
    std::optional<std::size_t> in(std::span<const SessionEvent> events)
    {
        if (!events.empty() && events.front().sequence == 1)
            return 0;
        core::RecordStream stream(*std::pmr::new_delete_resource());
        stream.midRecord = true;
        for (std::size_t place = 0; place < events.size() && !found_; ++place) {
            // A turn shows only when a record is handed to `take`, which may be some events later,
            // so the place where its message began is kept.
            if (stream.message != events[place].message)
                message_ = place;
            if (!stream.follow(events[place], core::Projection::mostLines, *this))
                return std::nullopt;
        }
        return found_;
    }

private:
    Outcome take(const ProviderRecord& record, Arena&) override
    {
        // The first turn that is seen doesn't count, as it may have begun before these events.
        // With records of turns a, a, b, the search ends at the message that brought b.
        if (record.turnId && !turn_.empty() && turn_ != *record.turnId && !found_)
            found_ = message_;
        turn_ = record.turnId.value_or(turn_);
        return {};
    }

    std::string turn_;
    std::size_t message_ = 0; // where the one that is arriving began
    std::optional<std::size_t> found_;
};

} // namespace

Task<> readSaved(ConversationState& state, SavedConversations& saved, std::uint64_t through)
{
    while (state.cursor() < through) {
        const EventPage page = co_await saved.events(
            state.target(), {.limit = eventsInPage, .after = state.cursor(), .through = through});
        if (page.events().empty())
            co_return; // nothing is left behind a gap
        co_await takeInSlices(state, page.events());
    }
}

Task<ConversationSnapshotPointer> readPreview(core::SessionTarget target, SavedConversations& saved)
{
    std::vector<EventPage> pages; // the newest first
    std::optional<std::size_t> turn; // where one begins in the last of them
    std::size_t bytes = 0;
    for (std::optional<std::uint64_t> through; !turn && bytes < mostForPreview;) {
        EventPage page = co_await saved.events(target, {.limit = eventsInPage, .through = through, .newest = true});
        if (page.events().empty())
            break;
        for (const SessionEvent& event : page.events())
            bytes += event.data.size();
        // If this page begins with event 873, the next older one ends with 872. A page that begins
        // with event 1 ends the search, so 0 is never asked for.
        through = page.events().front().sequence - 1;
        turn = TurnSearch().in(page.events());
        pages.push_back(std::move(page));
    }
    ConversationState state(target);
    if (turn)
        state.beginWithTurn(pages.back().events()[*turn].sequence);
    // Only the oldest page is cut, and it comes first here. With a turn at 40, that page is taken
    // from its place 40, and the exchange leaves 0 for the pages after it.
    for (const EventPage& page : std::views::reverse(pages))
        co_await takeInSlices(state, page.events().subspan(std::exchange(turn, 0).value_or(0)));
    co_return state.snapshot();
}

} // namespace korvo
