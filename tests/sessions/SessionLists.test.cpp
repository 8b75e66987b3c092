/*
 * Checks the lists and states that clients get about sessions, by passing the daemon's raw replies
 * to the readers of the app, which return an empty text when they find no fault. One test takes a
 * single session through waiting, idle and ended and reads everything in each state. The other
 * fills the store with thousands of sessions before the daemon starts, and then pages through the
 * lists while new agents run.
 */
#include "base/JsonValue.h"
#include "host/session/Attention.h"
#include "host/view/testing/AppReaders.h"
#include "tests/testing/HostPast.h"

#include <gmock/gmock.h>
#include <set>

// What clients see of sessions while agents work in them, as the app reads it.
namespace korvo {
namespace {

using ::testing::HasSubstr;
using host::testing::AskedPage;
using testing::memberOf;
using testing::RunningHost;

// Asks for permission, and is done when it has an answer.
std::string careful()
{
    // Any answer to request 7 ends the turn, also a refusal. The last line waits for input that
    // doesn't come, so the agent stays alive and the session is idle and not ended until it is
    // stopped.
    return std::string(RunningHost::acpOpening()) + R"(
        < "method":"session/prompt"
        take id id
        > {"jsonrpc":"2.0","id":7,"method":"session/request_permission","params":{"sessionId":"native","toolCall":{"toolCallId":"tool","title":"Remove x","kind":"execute","rawInput":{"command":"rm -r x"}},"options":[{"optionId":"yes","name":"Yes","kind":"allow_once"},{"optionId":"no","name":"No","kind":"reject_once"}]}}
        < "id":7
        > {"jsonrpc":"2.0","id":${id},"result":{"stopReason":"end_turn"}}
        < never)";
}

class SessionLists : public ::testing::Test {
protected:
    // All that a client can ask about sessions, each reply read as the app reads it.
    void expectReadable(std::string_view when)
    {
        // The readers also get the expected identity, so a reply that is well formed but about
        // another session or host counts as a fault.
        const core::SessionTarget session = host.session();
        const AskedPage first{session.host};
        const std::string status = host.ask(fmt::format(R"("op":"session.status","target":{})", host.target));
        EXPECT_EQ(host::testing::faultOfStatus(status, session), "") << when;
        const std::string list = host.ask(R"("op":"session.list")");
        EXPECT_EQ(host::testing::faultOfSessionList(list, first), "") << when;
        const std::string overview = host.ask(R"("op":"session.list","after":0,"overview_revision":0)");
        EXPECT_EQ(host::testing::faultOfSessionOverview(overview, first), "") << when;
        const std::string attention = host.ask(R"("op":"attention.list","after":0,"overview_revision":0)");
        EXPECT_EQ(host::testing::faultOfAttentionOverview(attention, first), "") << when;
        const std::string activity = host.ask(fmt::format(R"("op":"session.activity","target":{})", host.target));
        EXPECT_EQ(host::testing::faultOfReply(activity), "") << when;
    }

    // Walks through all pages of a list while agents begin, finish and end. What each entry is called by `nameOf`.
    template <class NameOf>
    std::multiset<std::string> walk(std::string_view list, std::string_view entries, const HostId& id, NameOf nameOf)
    {
        constexpr int pagesForEachAgent = 10;
        // A multiset keeps repetitions, so an entry that appears on two pages is counted twice
        // instead of vanishing.
        std::multiset<std::string> seen;
        std::uint64_t after = 0;
        // Zero is both the start of the first page and the sign that no page follows, so the first
        // round is let in by its number.
        for (int page = 0; page == 0 || after != 0; ++page) {
            // An agent is started before pages 1, 11, 21 and so on. Page 0 is thus read from the
            // old entries alone, and the changes come while the walk is under way. Each of these
            // agents takes a prompt, finishes its turn and exits.
            if (page % pagesForEachAgent == 1)
                host.startAcp(std::string(RunningHost::acpOpening()) + R"(< "session/prompt"
                    take id id
                    > {"jsonrpc":"2.0","id":${id},"result":{"stopReason":"end_turn"}}
                    exit 0)",
                              R"(,"data":"Go")");
            const std::string reply = host.ask(fmt::format(R"("op":"{}","after":{})", list, after));
            const host::testing::AskedPage asked{id, after};
            EXPECT_EQ(list == "session.list" ? host::testing::faultOfSessionList(reply, asked)
                                             : host::testing::faultOfAttentionOverview(reply, asked),
                      "");
            Arena arena;
            // The tree is built in the arena and read only within this round, so nameOf has to
            // return a string of its own and not a view.
            const json::Value tree = json::parse(reply, arena).value();
            for (const json::Value& entry : tree.find(entries)->elements())
                seen.insert(nameOf(entry));
            const json::Value* const next = tree.find("next_after");
            // A reply without next_after is the last page and ends the loop.
            after = next ? next->unsignedInteger().value() : 0;
        }
        return seen;
    }

    RunningHost host;
};

TEST_F(SessionLists, CanBeReadAtEveryTurn)
{
    host.serve();
    host.startAcp(careful(), R"(,"data":"Clean up")");
    const std::string asking = host.statusUntil(R"("session_state":"waiting_input")");
    EXPECT_THAT(asking, HasSubstr("rm -r x"));
    expectReadable("while it asks");
    EXPECT_THAT(host.ask(R"("op":"attention.list")"), HasSubstr(R"("kind":"approval")"));

    // The id is cut out as JSON text with its quotes, so it is put into the next command without
    // adding any.
    const std::string request = memberOf(memberOf(asking, "pending_requests"), "id");
    host.tell(fmt::format(R"("op":"session.deny","provider_request_id":{})", request));
    host.statusUntil(R"("session_state":"idle")");
    expectReadable("when the turn is over");
    host.tell(R"("op":"session.stop")");
    host.statusUntil(R"("state":"ended")");
    expectReadable("when the session has ended");
}

TEST_F(SessionLists, GiveEachOfThousandsOnceWhileAgentsComeAndGo)
{
    constexpr std::uint32_t unseen = 1'000;
    std::set<std::string> old;
    HostId id;
    {
        // The past is written directly to the store and has to be complete before the daemon
        // serves from it; the block closes the writer first.
        testing::HostPast past(host);
        // One transaction for all 5,000 sessions saves a commit for each of them.
        auto change = Transaction::begin(past.store()).value();
        for (std::uint32_t number = 1; number <= 5'000; ++number) {
            const core::SessionTarget session = past.addSession(number);
            id = session.host;
            old.insert(session.session.text());
            // The number is written into the key to make it different for each session, so that no
            // two of these entries share one.
            host::AttentionKey key{};
            storeBigEndian(key.value.data(), number);
            if (number <= unseen)
                insertAttention(past.store(), session, host::AttentionTopic::Finished, key, 1).value();
        }
        change.commit().value();
    }
    host.serve();
    const auto sessions = walk("session.list", "sessions", id, [](const json::Value& session) {
        return std::string(session.find("target")->find("session")->string().value());
    });
    // Only the old sessions are counted. Those that began during the walk may or may not be seen,
    // depending on when they came.
    for (const std::string& session : old)
        EXPECT_EQ(sessions.count(session), 1u) << session;
    const auto attentions = walk("attention.list", "attention", id, [](const json::Value& attention) {
        return std::to_string(attention.find("id")->integer().value());
    });
    // The entries were inserted in order into a new store, so their ids are expected to be 1 to
    // 1,000.
    for (std::uint32_t item = 1; item <= unseen; ++item)
        EXPECT_EQ(attentions.count(std::to_string(item)), 1u) << item;
}

} // namespace
} // namespace korvo
