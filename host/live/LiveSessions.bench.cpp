#include "host/live/LiveSessions.h"

#include "base/Random.h"
#include "base/testing/TemporaryFolder.h"
#include "database/Database.h"
#include "host/live/delivery/TurnBegin.h"
#include "host/session/SessionTransitions.h"
#include "host/store/Schema.h"

#include <benchmark/benchmark.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

// From what agents write to what clients can read, over the real loop, with the disk being written beside it.
namespace korvo::host {
namespace {

class Host {
public:
    explicit Host(std::int64_t agents)
    {
        createSearchTable(*store_);
        store_->setCommits(Store::Commits::returnAtOnce);
        database_.durability()
            .start(Store::open(database_, Store::Access::readWrite).value(),
                   [this] { loop_->post([this] { sessions_.storeMoved(); }); })
            .value();
        for (std::uint32_t number = 0; number < agents; ++number)
            add(number);
        settle();
    }
    ~Host() { database_.durability().stop(); }

    // Each agent writes so many pieces of its answer; returns when all of them are stored.
    void speak(int pieces)
    {
        std::string text;
        for (int piece = 0; piece < pieces; ++piece)
            text +=
                fmt::format(R"({{"type":"stream_event","session_id":"s1","uuid":"u{}","event":{{"type":)"
                            R"("content_block_delta","index":0,"delta":{{"type":"text_delta","text":"and so on "}}}}}})"
                            "\n",
                            ++said_);
        for (const Agent& agent : agents_)
            if (::write(agent.connection.get(), text.data(), text.size()) != static_cast<ssize_t>(text.size()))
                throw std::runtime_error("the agent has to wait");
        settle();
    }

private:
    struct Agent {
        FileDescriptor connection;
        LiveSession* session;
    };

    void add(std::uint32_t number)
    {
        core::SessionTarget target;
        storeBigEndian(target.session.value.data(), number + 1);
        storeBigEndian(target.incarnation.value.data(), number + 1);
        const std::string id = target.session.text();
        const std::string incarnation = target.incarnation.text();

        std::array<int, 2> ends{};
        ::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends.data());
        auto live = std::make_unique<LiveSession>();
        live->slot = {.target = target, .provider = ProviderKind::Claude, .agent = AgentState()};
        live->runtime = {.project = "/project", .conversation = "s1", .isReady = true, .isAdoptable = true};
        live->errorPlace = *sessions_.freePlace();
        live->isStartSettled = true;
        live->connection = FileDescriptor(ends[0]);
        LiveSession& session = sessions_.add(std::move(live));
        agents_.push_back({FileDescriptor(ends[1]), &session});

        Arena arena;
        auto change = Transaction::begin(*store_).value();
        store_->execute("INSERT INTO sessions(id,incarnation,provider,project,executable,state) VALUES(?,?,'claude',"
                        "'/project','/agent','running')",
                        id, incarnation)
            .value();
        store_->execute("INSERT INTO provider_sessions(session) VALUES(?)", id).value();
        store_->execute("INSERT INTO runtime_checkpoints(session,incarnation) VALUES(?,?)", id, incarnation).value();
        applySessionEvent(*store_, target, {SessionCause::IncarnationStarted}, 1'800'000'000'000).value();
        BegunTurn turn = beginProviderTurn(services_, session, "turn", momentOf(services_).value(), arena).value();
        change.commit().value();
        applyBegunTurn(services_, session, std::move(turn));
        const std::string_view opening =
            R"({"type":"stream_event","session_id":"s1","uuid":"m","event":{"type":"message_start","message":)"
            R"({"id":"m1","role":"assistant","content":[],"model":"x"}}})"
            "\n"
            R"({"type":"stream_event","session_id":"s1","uuid":"b","event":{"type":"content_block_start","index":0,)"
            R"("content_block":{"type":"text","text":""}}})"
            "\n";
        (void)!::write(agents_.back().connection.get(), opening.data(), opening.size());
    }

    // Until nothing lies on any socket.
    void settle()
    {
        const auto isQuiet = [](const Agent& agent) {
            int bytes = 0;
            return ::ioctl(agent.session->connection.get(), FIONREAD, &bytes) == 0 && bytes == 0;
        };
        while (!std::ranges::all_of(agents_, isQuiet))
            loop_->pass(milliseconds(10)).value();
    }

    korvo::testing::TemporaryFolder folder_;
    Database database_{folder_ / "host.sqlite", PageKey(std::array<Byte, 32>{7})};
    std::unique_ptr<Store> store_ = migrateSchema(database_, SchemaCheck::full).value();
    std::unique_ptr<EventLoop> loop_ = EventLoop::open(systemClock()).value();
    const HostId host_{};
    const StoreKeyMaterial keys_ = deriveStoreKeyMaterial(MasterKey());
    Ingestion ingestion_{{*store_, keys_, systemRandom(), host_, "/state"}};
    Reservations reservations_{*store_};
    SessionProcesses processes_;
    LiveServices services_{.loop = *loop_,
                           .clock = systemClock(),
                           .random = systemRandom(),
                           .store = *store_,
                           .durability = database_.durability(),
                           .host = host_,
                           .ingestion = ingestion_,
                           .reservations = reservations_,
                           .processes = processes_};
    LiveSessions sessions_{services_};
    std::vector<Agent> agents_;
    int said_ = 0;
};

// How long until a short piece of each agent can be read by clients.
void piecesOfAll(benchmark::State& state)
{
    Host host(state.range(0));
    for (auto _ : state)
        host.speak(1);
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(piecesOfAll)->ArgName("agents")->Arg(1)->Arg(50)->Arg(256)->Unit(benchmark::kMicrosecond)->UseRealTime();

// One that never pauses.
void fastAgent(benchmark::State& state)
{
    constexpr int pieces = 80;
    Host host(1);
    for (auto _ : state)
        host.speak(pieces);
    state.SetItemsProcessed(state.iterations() * pieces);
}
BENCHMARK(fastAgent)->Unit(benchmark::kMicrosecond)->UseRealTime();

} // namespace
} // namespace korvo::host
