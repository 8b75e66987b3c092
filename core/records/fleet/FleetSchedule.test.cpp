/*
 * Drives the schedule through its `korvo_fleet_*` functions, first in small scenes with known
 * numbers, then against a model. The fixture owns the memory that holds the state and wraps the
 * calls. `Model` follows the same rules with plain scans and `occupied` flags in place of counts
 * and owner bytes. The long random run feeds the same calls to both and compares their answers, so
 * the model has to serve computers and sessions in the same order and number its tickets alike.
 */
#include "core/testing/SessionEvents.h"
#include "core/records/EventExport.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

namespace korvo::core {
namespace {

// The schedule's rules, told as plainly as they can be.
struct Model {
    struct Item {
        SessionTarget target;
        std::uint64_t after = 0, through = 0, serial = 0;
        bool occupied = false;
    };
    struct Host {
        HostId id;
        std::size_t next = 0;
        bool occupied = false, busy = false, paused = false;
    };
    // As many places and computers as the schedule has, so that both run out of room on the same
    // offer.
    std::vector<Item> items = std::vector<Item>(4096);
    std::vector<Host> hosts = std::vector<Host>(128);
    std::size_t rotation = 0;
    std::uint32_t inFlight = 0, limit = 4;
    std::uint64_t serial = 0;

    Host* host(const HostId& id)
    {
        const auto found =
            std::ranges::find_if(hosts, [&](const Host& each) { return each.occupied && each.id == id; });
        return found == hosts.end() ? nullptr : &*found;
    }

    void remove(Item& item)
    {
        // Cleared first, or the item would find itself in the scan below and its computer would
        // never be released. Resetting the host also drops its pause and its turn.
        item.occupied = false;
        if (std::ranges::none_of(
                items, [&](const Item& each) { return each.occupied && each.target.host == item.target.host; }))
            *host(item.target.host) = {};
    }

    korvo_status offer(const SessionTarget& target, std::uint64_t after, std::uint64_t through)
    {
        if (through < after)
            return KORVO_INVALID_ARGUMENT;
        for (Item& item : items) {
            if (!item.occupied || item.target != target)
                continue;
            item.through = std::max(item.through, through);
            // The assignment is skipped for work under way, whose `after` has to stay as handed
            // out.
            if (item.serial == 0 && (item.after = std::max(item.after, after)) >= item.through)
                remove(item);
            return KORVO_SUCCESS;
        }
        if (after == through)
            return KORVO_SUCCESS;
        const auto free = std::ranges::find(items, false, &Item::occupied);
        Host* mine = host(target.host);
        if (!mine) {
            const auto unused = std::ranges::find(hosts, false, &Host::occupied);
            mine = unused == hosts.end() ? nullptr : &*unused;
        }
        // Both searches come before any write, so a refused offer leaves the model as it was.
        if (free == items.end() || !mine)
            return KORVO_TOO_LARGE;
        if (!mine->occupied)
            *mine = {.id = target.host, .occupied = true};
        *free = {target, after, through, 0, true};
        return KORVO_SUCCESS;
    }

    Item* next()
    {
        for (std::size_t i = 0; inFlight < limit && i < hosts.size(); ++i) {
            const std::size_t at = (rotation + i) % hosts.size();
            Host& mine = hosts[at];
            for (std::size_t j = 0; mine.occupied && !mine.busy && !mine.paused && j < items.size(); ++j) {
                // Begins behind the place served last and wraps: with `next` at 4095 the order is
                // 4095, 0, 1.
                const std::size_t place = (mine.next + j) % items.size();
                Item& item = items[place];
                if (!item.occupied || item.target.host != mine.id || item.serial != 0)
                    continue;
                item.serial = ++serial;
                ++inFlight;
                mine.busy = true;
                mine.next = (place + 1) % items.size();
                rotation = (at + 1) % hosts.size();
                return &item;
            }
        }
        return nullptr;
    }

    korvo_status complete(std::uint64_t ticket, std::uint64_t committed, std::uint32_t ending)
    {
        // Waiting items have serial 0, so a ticket of 0 can match one of them here. The separate
        // test for 0 below is what refuses it.
        const auto found =
            std::ranges::find_if(items, [&](const Item& item) { return item.occupied && item.serial == ticket; });
        if (ticket == 0 || found == items.end())
            return KORVO_STALE_TICKET;
        if (ending == KORVO_FLEET_COMMITTED && committed <= found->after)
            return KORVO_INVALID_ARGUMENT;
        found->serial = 0;
        --inFlight;
        host(found->target.host)->busy = false;
        if (ending == KORVO_FLEET_FAILED)
            host(found->target.host)->paused = true;
        if (ending == KORVO_FLEET_COMMITTED)
            found->after = committed;
        // Last, because `remove` may release the computer that the lookups above need.
        if (ending == KORVO_FLEET_RETIRED || (ending == KORVO_FLEET_COMMITTED && found->after >= found->through))
            remove(*found);
        return KORVO_SUCCESS;
    }
};

class FleetScheduleTest : public testing::Test {
protected:
    // The 77 given here has to come back with each completion; another number makes the ticket
    // stale.
    FleetScheduleTest() { EXPECT_EQ(korvo_fleet_init(state.get(), korvo_fleet_size(), 77), KORVO_SUCCESS); }

    korvo_status offer(const SessionTarget& target, std::uint64_t after, std::uint64_t through)
    {
        const korvo_target exported = exportTarget(target);
        return korvo_fleet_offer(state.get(), &exported, after, through);
    }

    std::optional<korvo_fleet_work> next()
    {
        korvo_fleet_work work;
        // Neither 0 nor 1, so the check below fails if the call leaves it unwritten.
        std::uint32_t found = 9;
        EXPECT_EQ(korvo_fleet_next(state.get(), &work, &found), KORVO_SUCCESS);
        EXPECT_LE(found, 1u);
        return found ? std::optional(work) : std::nullopt;
    }

    korvo_status complete(std::uint64_t serial, std::uint64_t committed, std::uint32_t ending)
    {
        return korvo_fleet_complete(state.get(), 77, serial, committed, ending);
    }

    std::unique_ptr<std::uint64_t[]> state = std::make_unique<std::uint64_t[]>(korvo_fleet_size() / 8);
};

TEST_F(FleetScheduleTest, ServesComputersInTurnAndOneRequestEach)
{
    for (std::uint32_t host = 1; host <= 5; ++host)
        for (std::uint32_t session = 1; session <= 2; ++session)
            ASSERT_EQ(offer(targetOf(host, host * 10 + session), 0, 5), KORVO_SUCCESS);
    std::vector<korvo_fleet_work> given;
    // Ends after four, the limit at the start, because nothing is completed meanwhile. The fifth
    // computer still waits.
    while (const auto work = next())
        given.push_back(*work);
    ASSERT_EQ(given.size(), 4u);
    for (std::uint32_t i = 0; i < 4; ++i)
        EXPECT_EQ(importTarget(given[i].target).host, idOf<HostId>(i + 1));

    // Committing 0 gets no further than `after`, which is 0. The refusal leaves the ticket usable,
    // as the success below shows.
    EXPECT_EQ(complete(given[0].ticket.serial, 0, KORVO_FLEET_COMMITTED), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(korvo_fleet_complete(state.get(), 78, given[0].ticket.serial, 5, KORVO_FLEET_COMMITTED),
              KORVO_STALE_TICKET);
    EXPECT_EQ(complete(given[0].ticket.serial, 5, KORVO_FLEET_COMMITTED), KORVO_SUCCESS);
    EXPECT_EQ(complete(given[0].ticket.serial, 5, KORVO_FLEET_COMMITTED), KORVO_STALE_TICKET);
    // Computer 1 is free again and has a second session waiting, but the turn has moved on to 5.
    EXPECT_EQ(importTarget(next()->target).host, idOf<HostId>(5));
}

TEST_F(FleetScheduleTest, PausesAComputerAfterAFailure)
{
    ASSERT_EQ(offer(targetOf(1, 1), 0, 5), KORVO_SUCCESS);
    ASSERT_EQ(complete(next()->ticket.serial, 0, KORVO_FLEET_FAILED), KORVO_SUCCESS);
    EXPECT_FALSE(next());
    korvo_fleet_resume(state.get(), idOf<HostId>(1).value.data());
    const auto again = next();
    ASSERT_TRUE(again);

    const auto isPaused = [&] {
        korvo_fleet_observation_record seen;
        EXPECT_EQ(korvo_fleet_observation(state.get(), &seen), KORVO_SUCCESS);
        // The first computer offered takes slot 0.
        return seen.host[0].paused == 1;
    };
    ASSERT_EQ(complete(again->ticket.serial, 0, KORVO_FLEET_FAILED), KORVO_SUCCESS);
    EXPECT_TRUE(isPaused());
    ASSERT_EQ(offer(targetOf(1, 1), 5, 5), KORVO_SUCCESS); // fetched in another way: its computer has nothing left
    EXPECT_FALSE(isPaused());
}

TEST_F(FleetScheduleTest, ObservesHowLongWorkWaits)
{
    korvo_fleet_observation_clock(state.get(), 100);
    ASSERT_EQ(offer(targetOf(1, 1), 0, 5), KORVO_SUCCESS);
    ASSERT_EQ(offer(targetOf(1, 2), 0, 5), KORVO_SUCCESS);
    // Work started now has waited 30. What is left has waited 50 when the clock reaches 150.
    korvo_fleet_observation_clock(state.get(), 130);
    ASSERT_TRUE(next());
    korvo_fleet_observation_clock(state.get(), 150);
    korvo_fleet_observation_record seen;
    ASSERT_EQ(korvo_fleet_observation(state.get(), &seen), KORVO_SUCCESS);
    EXPECT_EQ(seen.queued, 2u);
    EXPECT_EQ(seen.in_flight, 1u);
    EXPECT_EQ(seen.hosts, 1u);
    EXPECT_EQ(seen.longest_residence, 30u);
    EXPECT_EQ(seen.host[0].pending, 2u);
    EXPECT_EQ(seen.host[0].in_flight, 1u);
    EXPECT_EQ(seen.host[0].never_served, 1u);
    EXPECT_EQ(seen.host[0].oldest_wait, 50u);
    // The waiting session counts although its computer is busy with the other one.
    EXPECT_EQ(seen.host[0].eligible, 1u);
}

TEST_F(FleetScheduleTest, RefusesWhatHasNoRoom)
{
    // 32 sessions for each of 128 computers fill the places and the computer slots at once.
    for (std::uint32_t session = 0; session < 4096; ++session)
        ASSERT_EQ(offer(targetOf(session % 128, session), 0, 5), KORVO_SUCCESS);
    EXPECT_EQ(offer(targetOf(1, 5000), 0, 5), KORVO_TOO_LARGE);
    EXPECT_EQ(offer(targetOf(1, 1), 5, 5), KORVO_SUCCESS); // all of it is fetched already, which makes room
    // A place is free now, but computer 200 needs a slot too, and computer 1 keeps its own with 31
    // sessions left. The refusal must not use up the place, which the last offer needs.
    EXPECT_EQ(offer(targetOf(200, 5000), 0, 5), KORVO_TOO_LARGE);
    EXPECT_EQ(offer(targetOf(1, 5000), 0, 5), KORVO_SUCCESS);
}

TEST_F(FleetScheduleTest, AgreesWithAModelOverALongRandomRun)
{
    Model model;
    // A fixed seed makes a failing run repeatable.
    std::mt19937 random(7);
    const auto below = [&](std::uint32_t limit) { return static_cast<std::uint32_t>(random() % limit); };
    // Begins with 0, so there is a ticket to try before the first is handed out.
    std::vector<std::uint64_t> tickets{0};
    for (int step = 0; step < 20'000; ++step) {
        // 140 computers for 128 slots, so that offers can run out of slots as well.
        const HostId host = idOf<HostId>(below(140));
        switch (below(10)) {
        case 0: {
            const std::uint32_t available = below(8) != 0, constrained = below(2);
            ASSERT_EQ(korvo_fleet_path(state.get(), available, constrained), KORVO_SUCCESS);
            model.limit = !available ? 0 : constrained ? 1 : 4;
            break;
        }
        case 1:
        case 2:
            ASSERT_EQ(korvo_fleet_resume(state.get(), host.value.data()), KORVO_SUCCESS);
            // The computer may have no work at the moment, and then there is nothing to resume.
            if (Model::Host* known = model.host(host))
                known->paused = false;
            break;
        case 3:
        case 4:
        case 5: {
            const auto work = next();
            const Model::Item* expected = model.next();
            ASSERT_EQ(work.has_value(), expected != nullptr);
            if (!expected)
                break;
            ASSERT_EQ(importTarget(work->target), expected->target);
            ASSERT_EQ(work->ticket.serial, expected->serial);
            ASSERT_EQ(work->after, expected->after);
            ASSERT_EQ(work->through, expected->through);
            tickets.push_back(expected->serial);
            break;
        }
        case 6:
        case 7: {
            // One of the last six tickets, or of all while there are fewer: with 10 on the list,
            // index 4 to 9. It may be completed already, which puts stale tickets to the test.
            const std::uint64_t ticket =
                tickets[tickets.size() - 1 -
                        below(static_cast<std::uint32_t>(std::min<std::size_t>(tickets.size(), 6)))];
            const std::uint64_t committed = below(20);
            const std::uint32_t ending = below(3);
            ASSERT_EQ(complete(ticket, committed, ending), model.complete(ticket, committed, ending));
            break;
        }
        default: {
            const std::uint32_t session = below(300);
            // The session number fixes its computer, so the same number drawn again is the same
            // target and merges. 5, 145 and 285 all belong to computer 5.
            const SessionTarget target = targetOf(session % 140, session);
            // `through` can fall before `after`, as with 7 and 3, and both sides have to refuse
            // that.
            const std::uint64_t after = below(10), through = below(20);
            ASSERT_EQ(offer(target, after, through), model.offer(target, after, through));
            break;
        }
        }
    }
}

} // namespace
} // namespace korvo::core
