/*
 * Times the way of an agent's line through translation, ingestion and the update of memory. A host
 * with a database in a temporary folder sets up its agents, each with a turn begun, and the
 * benchmarks then feed it lines. All of it runs in one open transaction, which ingestion asks for.
 */
#include "base/Random.h"
#include "base/testing/TemporaryFolder.h"
#include "database/Database.h"
#include "host/ingest/Ingestion.h"
#include "host/session/SessionTransitions.h"
#include "host/store/Schema.h"

#include <benchmark/benchmark.h>

// From a line of an agent to its rows in the store, without the disk's part.
namespace korvo::host {
namespace {

constexpr Moment now{.monotonic = 1, .milliseconds = 1'800'000'000'000};

// A session as it is once its agent has started: the rows that ingestion updates, with the slot
// and the runtime that match them.
struct Agent {
    Agent(Store& store, std::uint32_t number)
    {
        slot.provider = ProviderKind::Claude;
        slot.agent.emplace();
        // Numbers start at 0 and the identifiers at 1, so that no agent gets one of zeros alone.
        storeBigEndian(slot.target.session.value.data(), number + 1);
        storeBigEndian(slot.target.incarnation.value.data(), number + 1);
        const std::string id = slot.target.session.text();
        const std::string incarnation = slot.target.incarnation.text();
        store.execute("INSERT INTO sessions(id,incarnation,provider,project,executable,state) VALUES(?,?,'claude',"
                      "'/project','/agent','running')",
                      id, incarnation)
            .value();
        store.execute("INSERT INTO provider_sessions(session) VALUES(?)", id).value();
        store.execute("INSERT INTO runtime_checkpoints(session,incarnation) VALUES(?,?)", id, incarnation).value();
        applySessionEvent(store, slot.target, {SessionCause::IncarnationStarted}, now.milliseconds).value();
        // The conversation is the same "s1" as in the benchmarks' lines, so it is known from the
        // start.
        runtime = {.project = "/project", .conversation = "s1", .isReady = true};
    }

    SessionSlot slot;
    AgentRuntime runtime;
};

class Host {
public:
    explicit Host(std::int64_t agents)
    {
        createSearchTable(*store_);
        // It has to be open before the first agent is added, because beginning a turn already goes
        // through ingestion.
        change_.emplace(Transaction::begin(*store_).value());
        for (std::uint32_t number = 0; number < agents; ++number) {
            agents_.emplace_back(*store_, number);
            take(agents_.back(), {.bytes = "begin", .beginsTurn = "turn"});
        }
    }

    // The next agent says something.
    void say(std::string_view line)
    {
        // The agents take turns: of 50, the first gets calls 0, 50, 100 and so on. As many calls
        // as there are agents therefore reach each of them once.
        Agent& agent = agents_[next_++ % agents_.size()];
        Arena arena;
        const auto translation =
            translateProviderLine(line, {.nativeSession = "s1"}, agent.runtime.translation, arena).value();
        // The records come from the arena above, which lives until they have been taken.
        take(agent, {.bytes = line, .records = translation.records});
    }

private:
    void take(Agent& agent, const TranslatedOutput& output)
    {
        Arena arena;
        const IngestedSession session{agent.slot, agent.runtime};
        // Memory follows without a commit, so that the next line finds the slot and the tracker up
        // to date.
        applyProviderUpdate(enterProviderIngestion(ingestion_, session, output, now, arena).value(), session);
    }

    // Members go in reverse order: the transaction before the store, the store before its
    // database, and the folder last.
    korvo::testing::TemporaryFolder folder_;
    Database database_{folder_ / "host.sqlite", PageKey(std::array<Byte, 32>{7})};
    std::unique_ptr<Store> store_ = migrateSchema(database_, SchemaCheck::full).value();
    const StoreKeyMaterial keys_ = deriveStoreKeyMaterial(MasterKey());
    const HostId id_{};
    const Ingestion ingestion_{{*store_, keys_, systemRandom(), id_, "/state"}};
    std::optional<Transaction> change_;
    std::vector<Agent> agents_;
    std::size_t next_ = 0;
};

// A piece of an answer: what agents write most.
void streamedPiece(benchmark::State& state)
{
    Host host(state.range(0));
    // Outside the timed loop, every agent gets the beginning of a message and then that of its
    // text block, which the timed pieces continue.
    for (std::int64_t agent = 0; agent < state.range(0); ++agent)
        host.say(R"({"type":"stream_event","session_id":"s1","uuid":"a","event":{"type":"message_start","message":)"
                 R"({"id":"m1","role":"assistant","content":[]}}})");
    for (std::int64_t agent = 0; agent < state.range(0); ++agent)
        host.say(R"({"type":"stream_event","session_id":"s1","uuid":"b","event":{"type":"content_block_start",)"
                 R"("index":0,"content_block":{"type":"text","text":""}}})");
    for (auto _ : state)
        host.say(R"({"type":"stream_event","session_id":"s1","uuid":"c","event":{"type":"content_block_delta",)"
                 R"("index":0,"delta":{"type":"text_delta","text":"some more words"}}})");
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(streamedPiece)->ArgName("agents")->Arg(1)->Arg(50)->Unit(benchmark::kMicrosecond);

// A tool with its result.
void toolAndResult(benchmark::State& state)
{
    Host host(1);
    std::int64_t number = 0;
    for (auto _ : state) {
        // A new number in each round gives the message, the tool and the lines identifiers of
        // their own, and it ties the result to its tool: "t1" answers "t1".
        ++number;
        host.say(fmt::format(R"({{"type":"assistant","session_id":"s1","uuid":"a{0}","message":{{"id":"m{0}",)"
                             R"("role":"assistant","content":[{{"type":"tool_use","id":"t{0}","name":"Bash",)"
                             R"("input":{{"command":"make"}}}}]}}}})",
                             number));
        host.say(fmt::format(R"({{"type":"user","session_id":"s1","uuid":"r{0}","message":{{"role":"user","content":)"
                             R"([{{"type":"tool_result","tool_use_id":"t{0}","content":"done"}}]}}}})",
                             number));
    }
    // The time is that of a pair, while the items count its two lines.
    state.SetItemsProcessed(state.iterations() * 2);
}
BENCHMARK(toolAndResult)->Unit(benchmark::kMicrosecond);

} // namespace
} // namespace korvo::host
