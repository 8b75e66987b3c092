// Measures how clients follow sessions: how long an event that was just stored takes to them, alone and among many busy
// sessions, and how fast they catch up with a long history.
//
//     korvo-follow-load
//
// Store and sockets are real and lie in a new folder, which is gone afterwards. The result is one line of JSON.

#include "base/Clock.h"
#include "base/JsonWriter.h"
#include "base/testing/TemporaryFolder.h"
#include "benchmarks/Times.h"
#include "core/records/EventBatch.h"
#include "core/testing/LocalClient.h"
#include "host/serve/testing/FollowedHost.h"
#include "host/store/Schema.h"
#include "host/view/testing/StoredEvents.h"

#include <fmt/format.h>

using namespace korvo;
using korvo::testing::LocalClient;

namespace {

constexpr std::size_t sessions = 50;
constexpr std::size_t rounds = 200;
constexpr std::int64_t history = 100'000;

// The same number yields the same ids, so callers name a session by its number and needn't keep
// the target. Session and incarnation both start with the number's four bytes, 00 00 00 02 for 2.
core::SessionTarget target(std::size_t number)
{
    core::SessionTarget target;
    target.host.value.fill(1);
    storeBigEndian(target.session.value.data(), static_cast<std::uint32_t>(number));
    storeBigEndian(target.incarnation.value.data(), static_cast<std::uint32_t>(number));
    return target;
}

void follow(LocalClient& client, const core::SessionTarget& session, std::uint64_t after)
{
    // The reply to the subscription is taken in here, so that callers can go on to receive pages
    // of events. Doubled braces are how fmt prints a single one.
    client.call(fmt::format(R"({{"id":"a","op":"session.subscribe","after":{},"target":{{"host":"{}","session":"{}",)"
                            R"("incarnation":"{}"}}}})",
                            after, session.host.text(), session.session.text(), session.incarnation.text()));
}

std::uint64_t lastEventIn(const LocalClient::Message& page)
{
    std::array<core::SessionEvent, core::maximumBatchEvents> events;
    // The page must hold at least one event, since back() on an empty batch is undefined.
    return core::readEventBatch(asBytes(page.payload), events).value().back().sequence;
}

// The members depend on each other from top to bottom: the database lies in the folder, the store
// comes from the database, and the followed host uses the store. Destruction runs the other way
// round, so their order must stay.
struct Host {
    Host()
    {
        for (std::size_t number = 0; number < sessions; ++number)
            store
                ->execute("INSERT INTO sessions(id,incarnation,provider,project,executable,state) "
                          "VALUES(?,?,'claude','/project','/agent','running')",
                          target(number).session.text(), target(number).incarnation.text())
                .value();
        store->setCommits(Store::Commits::returnAtOnce);
    }

    // Callers run this on the host's loop. The events are stored before the followers are told, so
    // they can be found when the news arrives.
    void say(std::size_t session, std::int64_t events = 1)
    {
        host::testing::storeEvents(*store, target(session), events, asBytes("something that an agent says"));
        served.followers.sessionChanged(target(session));
    }

    korvo::testing::TemporaryFolder folder;
    Database database{folder / "host.sqlite", PageKey(std::array<Byte, 32>{7})};
    std::unique_ptr<Store> store = host::migrateSchema(database, host::SchemaCheck::full).value();
    host::testing::FollowedHost served{*store, target(0).host, folder / "host.sock", systemClock()};
};

// Each agent says something in a commit of its own, all at once; the time until the follower of each has it.
Times fromAgentToClient(Host& host, std::size_t busy)
{
    std::vector<std::unique_ptr<LocalClient>> clients;
    for (std::size_t session = 0; session < busy; ++session) {
        clients.push_back(std::make_unique<LocalClient>(host.folder / "host.sock"));
        std::uint64_t cursor = 0;
        // Following from the current cursor leaves out events stored earlier. The cursor is used
        // right after this call, so onLoop has to return only when the work is done.
        host.served.onLoop([&] {
            const std::string id = target(session).session.text();
            cursor = static_cast<std::uint64_t>(
                host.store->queryInteger("SELECT cursor FROM sessions WHERE id=?", id).value());
        });
        follow(*clients.back(), target(session), cursor);
    }
    Times times;
    for (std::size_t round = 0; round < rounds; ++round) {
        std::vector<std::int64_t> said(busy);
        host.served.onLoop([&] {
            for (std::size_t session = 0; session < busy; ++session) {
                said[session] = systemClock().monotonicNanoseconds();
                host.say(session);
            }
        });
        // One receive per client matches the one event said in its session this round; 200 rounds
        // with 50 sessions give 10'000 times.
        for (std::size_t session = 0; session < busy; ++session) {
            clients[session]->receive();
            times.push_back(systemClock().monotonicNanoseconds() - said[session]);
        }
    }
    std::ranges::sort(times);
    return times;
}

std::int64_t eventsASecond(Host& host)
{
    // The history is stored before the client connects, so that only the delivery is timed. The
    // loop below ends at sequence 100'000, which counts on session 0 having had no events before;
    // main therefore calls this first. Two seconds would give 50'000 events a second.
    host.served.onLoop([&] { host.say(0, history); });
    LocalClient client(host.folder / "host.sock");
    const std::int64_t begin = systemClock().monotonicNanoseconds();
    follow(client, target(0), 0);
    while (lastEventIn(*client.receive()) < history) {
    }
    return history * 1'000'000'000 / (systemClock().monotonicNanoseconds() - begin);
}

// What the loop spends on telling that one session has changed while all places are taken by followers of others.
Times toldAmongAll(Host& host)
{
    std::vector<std::unique_ptr<LocalClient>> clients;
    while (clients.size() < host::Clients::most) {
        clients.push_back(std::make_unique<LocalClient>(host.folder / "host.sock"));
        follow(*clients.back(), target(1), 0);
    }
    Times times;
    // The clients follow session 1 and the change concerns session 2, so this times a change that
    // none of them waits for. All rounds run inside one onLoop call, which keeps the hand-over to
    // the loop out of the times.
    host.served.onLoop([&] {
        for (std::size_t round = 0; round < 10 * rounds; ++round) {
            const std::int64_t begin = systemClock().monotonicNanoseconds();
            host.served.followers.sessionChanged(target(2));
            times.push_back(systemClock().monotonicNanoseconds() - begin);
        }
    });
    std::ranges::sort(times);
    return times;
}

} // namespace

int main()
{
    Host host;
    std::string text;
    json::Writer writer(text);
    writer.beginObject().member("catch_up_events_per_second", eventsASecond(host));
    for (const std::size_t busy : {std::size_t{1}, sessions}) {
        const Times times = fromAgentToClient(host, busy);
        writer.key(fmt::format("event_to_client_with_{}_busy", busy)).beginObject();
        writer.member("p50_us", microsecondsAt(times, 0.5)).member("p95_us", microsecondsAt(times, 0.95)).endObject();
    }
    const Times told = toldAmongAll(host);
    // The times come sorted: of 2000, those at 1000 and 1900 are reported, in nanoseconds.
    writer.member("told_among_128_p50_ns", told[told.size() / 2]).member("told_among_128_p95_ns", told[told.size() * 95 / 100]);
    writer.endObject().finish().value();
    fmt::print("{}\n", text);
}
