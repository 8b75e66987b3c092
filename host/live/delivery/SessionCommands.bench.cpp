/*
 * Measures the way of a message from the client's request to the first byte at the agent, through
 * the real command handling, store and event loop. Each agent is just the far end of a socket
 * pair, with no process behind it. A round says something to all agents at once, polls until each
 * has heard it, and then feeds in the end of each turn, so that the next round finds the sessions
 * free. The slowest message of a round is its time, while the percentiles are taken over all
 * single messages.
 */
#include "base/Random.h"
#include "base/testing/TemporaryFolder.h"
#include "database/Database.h"
#include "host/live/LiveSessions.h"
#include "host/live/delivery/SessionCommands.h"
#include "host/request/RequestReader.h"
#include "host/request/Requester.h"
#include "host/session/SessionTransitions.h"
#include "host/store/Schema.h"

#include <benchmark/benchmark.h>
#include <sys/socket.h>
#include <unistd.h>

// Messages on their way to agents, each on disk before its first byte leaves. After each message its turn is ended, which
// isn't timed.
namespace korvo::host {
namespace {

struct Agent {
    core::SessionTarget session;
    FileDescriptor connection;
    std::int64_t arrived = 0; // of the message that it hasn't got yet
};

class Host final : public Answers {
public:
    // Durability gets a store of its own on the same database. Its news is posted to the loop, so
    // the sessions are told during a pass.
    explicit Host(std::size_t agents)
    {
        database_.durability()
            .start(Store::open(database_, Store::Access::readWrite).value(),
                   [this] { loop_->post([this] { sessions_.storeMoved(); }); })
            .value();
        store_->setCommits(Store::Commits::returnAtOnce);
        services_.commandSettled = [this](std::string_view command) { commands_.settled(command); };
        for (std::size_t number = 0; number < agents; ++number)
            start(static_cast<Byte>(number + 1));
    }
    // Has to stop before the members go: the callback uses the loop and the sessions, and both are
    // destroyed before the database.
    ~Host() override { database_.durability().stop(); }

    // To all of them at once. How long each message took to the agent's first byte, in nanoseconds.
    std::vector<double> sayToAll()
    {
        std::vector<double> times;
        // All messages are under way before the loop runs, so they can share commits.
        for (Agent& agent : agents_)
            say(agent);
        while (times.size() < agents_.size()) {
            loop_->pass(milliseconds(10)).value();
            // `arrived` is set back to 0 as soon as an agent has heard something, so each agent
            // adds exactly one time a round.
            for (Agent& agent : agents_)
                if (agent.arrived != 0 && hear(agent))
                    times.push_back(static_cast<double>(clock().monotonicNanoseconds() -
                                                        std::exchange(agent.arrived, 0)));
        }
        return times;
    }

    void endTurns()
    {
        for (const Agent& agent : agents_) {
            const std::string end = fmt::format(
                R"({{"type":"result","subtype":"success","session_id":"native","uuid":"{}","is_error":false}})"
                "\n",
                ++events_);
            benchmark::DoNotOptimize(::write(agent.connection.get(), end.data(), end.size()));
        }
        // Both are needed: while a session still has its delivery or an open turn, `NewMessages`
        // refuses the next message as `InputBusy`.
        const auto isOver = [this](const Agent& agent) {
            const LiveSession& session = *sessions_.find(agent.session);
            return !session.delivery && hasEnded(session.slot.agent->tracker.phase);
        };
        while (!std::ranges::all_of(agents_, isOver))
            loop_->pass(milliseconds(10)).value();
    }

    // The client's answer isn't measured; what counts is what comes out of the socket.
    void answer(const ReplyAddress&, std::string_view) override {}
    // A refused message would never reach its agent, and `sayToAll` would wait for it without end.
    void refuse(const ReplyAddress&, Error error, bool, const ErrorDetail&) override
    {
        fmt::print(stderr, "{}\n", errorName(error));
        std::abort();
    }

private:
    static Clock& clock() { return systemClock(); }

    void start(Byte number)
    {
        core::SessionTarget session{.host = host_};
        session.session.value.fill(number);
        session.incarnation.value.fill(number);
        const std::string id = session.session.text();
        const std::string incarnation = session.incarnation.text();
        store_
            ->execute("INSERT INTO sessions(id,incarnation,provider,project,executable,state) "
                      "VALUES(?,?,'claude','/project','/agent','running')",
                      id, incarnation)
            .value();
        // The last turn is stored as finished, so the session can take a message from the start.
        store_->execute("INSERT INTO provider_sessions(session,phase) VALUES(?,'finished')", id).value();
        store_->execute("INSERT INTO runtime_checkpoints(session,incarnation) VALUES(?,?)", id, incarnation).value();

        std::array<int, 2> ends{};
        // Neither end blocks. The session writes to the first, and the agent keeps the second for
        // reading and for ending its turns.
        if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends.data()) != 0)
            std::abort();
        auto live = std::make_unique<LiveSession>();
        live->slot = {.target = session, .provider = ProviderKind::Claude, .agent = AgentState()};
        // Set by hand to what a completed start would leave, as no agent program is started.
        live->runtime = {.kind = AgentKind::Claude, .project = "/project", .conversation = "native", .isReady = true};
        live->errorPlace = *sessions_.freePlace();
        live->isStartSettled = true;
        live->connection = FileDescriptor(ends[0]);
        sessions_.add(std::move(live));
        agents_.push_back({session, FileDescriptor(ends[1])});
    }

    void say(Agent& agent)
    {
        const auto& [host, session, incarnation] = agent.session;
        const std::string text = fmt::format(
            R"({{"id":"1","op":"session.message","command_id":"c{}","target":{{"host":"{}","session":"{}",)"
            R"("incarnation":"{}"}},"data":"Look at the tests, please."}})",
            ++events_, host.text(), session.text(), incarnation.text());
        // Taken before the request is parsed, so parsing and serving are part of the measured
        // time.
        agent.arrived = clock().monotonicNanoseconds();
        Arena arena;
        const Requester person;
        Call call{.request = *parseHostRequest(text, arena).value(),
                  .requester = person,
                  .correlation = {},
                  .now = {agent.arrived, clock().unixMilliseconds().value()},
                  .arena = arena};
        commands_.serve(call).value();
    }

    static bool hear(const Agent& agent)
    {
        std::array<char, 4096> line;
        // Without data the read fails at once, which counts as not heard yet. Any byte is enough,
        // as the line needn't be complete.
        return ::read(agent.connection.get(), line.data(), line.size()) > 0;
    }

    // The order matters: members are built from top to bottom, and each one uses those above it,
    // such as the store the database and the sessions the services. They are destroyed in reverse.
    korvo::testing::TemporaryFolder folder_;
    Database database_{folder_ / "host.sqlite", PageKey(std::array<Byte, 32>{7})};
    std::unique_ptr<Store> store_ = migrateSchema(database_, SchemaCheck::full).value();
    std::unique_ptr<EventLoop> loop_ = EventLoop::open(clock()).value();
    const HostId host_{};
    const StoreKeyMaterial keys_ = deriveStoreKeyMaterial(MasterKey());
    Ingestion ingestion_{{*store_, keys_, systemRandom(), host_, "/state", false}};
    Reservations reservations_{*store_};
    SessionProcesses processes_;
    LiveServices services_{*loop_,     clock(),       systemRandom(), *store_,  database_.durability(),
                           host_,      ingestion_,    reservations_,  processes_};
    LiveSessions sessions_{services_};
    CommandJournal journal_{*store_, host_};
    SessionCommands commands_{{sessions_, journal_, *this, "/state"}};
    std::vector<Agent> agents_;
    std::uint64_t events_ = 0;
};

void messageToFirstByte(benchmark::State& state)
{
    Host host(static_cast<std::size_t>(state.range(0)));
    std::vector<double> times;
    for (auto _ : state) {
        const std::vector<double> round = host.sayToAll();
        // The library wants seconds and the times are in nanoseconds. With 16 agents the round
        // lasts as long as the slowest of the 16 messages.
        state.SetIterationTime(*std::ranges::max_element(round) / 1e9);
        times.insert(times.end(), round.begin(), round.end());
        // Outside the time that was set above, so it doesn't count.
        host.endTurns();
    }
    std::ranges::sort(times);
    state.SetItemsProcessed(static_cast<std::int64_t>(times.size()));
    // The index is into the sorted times: of 200, p50 is the one at index 100 and p99 the one at
    // 198. Dividing by 1,000 gives microseconds.
    state.counters["p50_us"] = times[times.size() / 2] / 1e3;
    state.counters["p99_us"] = times[times.size() * 99 / 100] / 1e3;
}
// Manual time makes the library use what `SetIterationTime` was given instead of its own clock,
// which would include the ending of turns.
BENCHMARK(messageToFirstByte)->ArgName("agents")->Arg(1)->Arg(16)->UseManualTime()->Unit(benchmark::kMicrosecond);

} // namespace
} // namespace korvo::host
