/*
 * Pits clients that die by SIGKILL against one that runs undisturbed, and expects both to end with
 * the same items. A fixture starts a host and a scripted agent, followAndDie drives one database
 * through many deaths, and follow turns the listing of a last, whole run into Items. The tests
 * move the session on between the rounds of killing, so that clients die over an open request, a
 * finished turn and a second prompt. The second test does the same to the app's own store, which
 * it then opens in this process once the host has stopped.
 */
#include "client/store/SavedConversations.h"
#include "client/store/history/HistorySnapshot.h"
#include "client/store/testing/AppStore.h"
#include "core/records/provider/ProviderRecord.h"
#include "host/store/HostStore.h"
#include "tests/testing/AgentScripts.h"
#include "tests/testing/RunningHost.h"

#include <gmock/gmock.h>

#include <csignal>
#include <map>
#include <set>

// What agents of a running host say and do, in front of a client that is killed over and over. It has nothing but the C
// interface and a file of its own.
namespace korvo {
namespace {

using ::testing::_;
using ::testing::AllOf;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Pair;
using testing::memberOf;
using testing::Program;
using testing::RunningHost;

// What a client lists: an item's id with all that a person may see of it, its text behind a vertical bar.
struct Items {
    // A list and not a map, so that the order counts in comparisons and an item shown twice stays
    // there twice.
    std::vector<std::pair<std::string, std::string>> shown; // from top to bottom
    std::map<std::string, std::string> stored;

    bool operator==(const Items&) const = default;
};

// Gives the form in which the client describes a number, such as "kind=2 ". The space at the end
// keeps a 2 from matching the start of 20.
std::string code(std::string_view name, auto value)
{
    return fmt::format("{}={} ", name, static_cast<int>(value));
}

class Records : public ::testing::TestWithParam<std::string> {
protected:
    // Each test begins with a session that has been given "Go", which is why that is the first
    // message expected later.
    Records()
    {
        host.serve();
        if (GetParam() == "Acp")
            host.startAcp(testing::countingAcpAgent(), R"(,"data":"Go")");
        else
            host.startClaude(testing::countingClaudeAgent(), R"(,"data":"Go")");
    }

    // The same database name gives the same file for the whole test, so a new client goes on where
    // a dead one stopped.
    Program client(const char* database, const char* program = "session-client")
    {
        return Program({testing::builtProgram(program), host.socket(), hexText(host.session().bytes()),
                        folder / database});
    }

    // Each client gets a little further than the one before and dies somewhere else, until one has heard everything.
    void followAndDie(const char* program = "session-client")
    {
        // The limits are 1, 2, 4, 8 and so on. The first step of a session client comes before its
        // transaction, so a client killed there may have saved nothing; doubling the limit makes
        // sure that a later one gets past any such place and the loop ends.
        for (int steps = 1;; steps *= 2) {
            Program dying = client("killed", program);
            std::optional<std::string> line;
            for (int step = 0; step < steps && (line = dying.readLine()) == "step"; ++step) {
            }
            // Either the output has ended or the listing has begun, whose first line is blank. In
            // both cases the client has fetched everything.
            if (line != "step")
                return;
            dying.signal(SIGKILL);
            // 128 + 9 = 137 tells that the signal ended it. A client that failed by itself would
            // leave with 1.
            EXPECT_EQ(dying.wait(), 128 + SIGKILL);
        }
    }

    Items follow(const char* database)
    {
        Items items;
        Program reader = client(database);
        while (const auto line = reader.readLine()) {
            // The id starts behind the first space, at 6 for "shown " and at 7 for "stored ". It
            // has 64 digits and a space follows, so the description starts 65 further on. In a
            // "step" line no space is found and the sum wraps to 0, which does no harm as neither
            // prefix matches.
            const std::size_t id = line->find(' ') + 1;
            if (line->starts_with("shown "))
                items.shown.emplace_back(line->substr(id, 64), line->substr(id + 65));
            if (line->starts_with("stored "))
                items.stored.emplace(line->substr(id, 64), line->substr(id + 65));
        }
        EXPECT_EQ(reader.wait(), 0) << reader.errors();
        return items;
    }

    // The host's index of what was said, each message under the item that it leads to.
    std::vector<std::pair<std::string, std::string>> searchIndex()
    {
        // The index is read from the host's own files once nothing writes to them any more. A test
        // can therefore ask the host for nothing after this.
        host.stop();
        const auto state = host::StateFolder::open(host.state()).value();
        const host::HostStore store = host::openHostStore(state, {}).value();
        auto rows = store.connection->prepare("SELECT item,text FROM search_messages ORDER BY rowid").value();
        std::vector<std::pair<std::string, std::string>> messages;
        while (rows.step().value())
            messages.emplace_back(rows.columnText(0), rows.columnText(1));
        return messages;
    }

    RunningHost host;
    const testing::TemporaryFolder folder;
};

TEST_P(Records, ComeThroughEveryCrashOnce)
{
    // The agent comes to a halt at a request for approval, so these clients die over a
    // conversation with that request still open.
    followAndDie();
    const std::string request = memberOf(host.statusUntil(R"("confirm_label")"), "pending_requests");
    // The approval carries the word of confirmation, as the request has a confirm_label.
    EXPECT_THAT(host.tell(fmt::format(R"("op":"session.approve","provider_request_id":{},"confirm":"remove")",
                                      memberOf(request, "id"))),
                HasSubstr(R"("ok":true)"));
    followAndDie();
    host.statusUntil(R"("session_state":"idle")");
    host.tell(R"("op":"session.message","data":"Well?")");
    host.activityUntil("Yes.");
    host.statusUntil(R"("session_state":"idle")");
    followAndDie();

    // The first client finishes what the killed ones left behind, while the second starts with an
    // empty database. The comparison covers the screen with its order as well as the stored rows.
    const Items items = follow("killed");
    EXPECT_EQ(items, follow("undisturbed"));
    std::set<std::string> ids;
    // A copy from which every item found on the screen is taken out. What is left at the end would
    // be stored but never shown.
    std::map<std::string, std::string> stored = items.stored;
    std::vector<std::pair<std::string, std::string>> messages;
    for (const auto& [id, item] : items.shown) {
        EXPECT_TRUE(ids.insert(id).second) << "twice: " << item;
        // The text is taken from behind the last bar, so bars in the description do no harm, but
        // the messages themselves must have none.
        if (item.starts_with(code("kind", ProviderRecordKind::Message)))
            messages.emplace_back(id, item.substr(item.rfind('|') + 1));
        // The history has no use for replies without a request, nor for the state of turns.
        if (item.starts_with(code("kind", ProviderRecordKind::Control)) || item.contains("name=korvo-turn-state"))
            continue;
        // An item that was not stored gets an empty entry here, which then differs from what is
        // shown.
        EXPECT_EQ(stored[id], item);
        stored.erase(id);
    }
    EXPECT_THAT(stored, IsEmpty());
    EXPECT_THAT(messages, ElementsAre(Pair(_, "Go"), Pair(_, testing::countedNumbers()), Pair(_, "It runs."), Pair(_, "Well?"),
                                      Pair(_, "Yes.")));
    // The raw string looks for a backslash and an n, as the client prints line breaks in that
    // form.
    EXPECT_THAT(items.shown, Contains(Pair(_, AllOf(HasSubstr(code("tool_status", ToolStatus::Completed)),
                                                    HasSubstr(R"(-old\n+new\n)")))));
    EXPECT_THAT(items.shown, Contains(Pair(_, AllOf(HasSubstr(code("tool_status", ToolStatus::Unknown)),
                                                    HasSubstr("command=rm -rf src")))));
    // Ids, texts and order have to agree with the screen. This comes last because it stops the
    // host.
    EXPECT_EQ(searchIndex(), messages);
}

TEST_P(Records, AreSavedByTheAppThroughEveryCrash)
{
    followAndDie("saving-client");
    const std::string request = memberOf(host.statusUntil(R"("confirm_label")"), "pending_requests");
    host.tell(fmt::format(R"("op":"session.approve","provider_request_id":{},"confirm":"remove")",
                          memberOf(request, "id")));
    host.statusUntil(R"("session_state":"idle")");
    followAndDie("saving-client");
    // The C client, with a database of its own, provides what the app's history is measured by.
    const std::map<std::string, std::string> expected = follow("undisturbed").stored;
    host.stop();

    testing::AppStore store(folder / "killed");
    SavedConversations conversations(*store);
    const std::uint64_t cursor = store.wait(conversations.cursor(host.session())).value();
    const EventPage newest = store.wait(conversations.events(host.session(), {.limit = 512, .newest = true})).value();
    // With a cursor of 40 there must be 40 events, with 600 the newest 512. Together with the loop
    // below this rules out gaps and repeats among them.
    ASSERT_EQ(newest.events().size(), std::min<std::uint64_t>(cursor, 512));
    // The page runs from old to new, so it is walked backwards while the number counts down from
    // the cursor.
    for (std::uint64_t sequence = cursor; const core::SessionEvent& event : newest.events() | std::views::reverse)
        EXPECT_EQ(event.sequence, sequence--);

    SavedHistory history(*store);
    const HistorySnapshot snapshot = store.wait(history.snapshot(host.session())).value().value();
    // The history must have been built up to the last saved event, even if a client was killed
    // between saving and building.
    EXPECT_EQ(snapshot.upperCursor, cursor);
    std::set<std::string> ids;
    HistoryRange range;
    // Goes from the newest page to older ones, until a page names nothing before it. The ids are
    // gathered across pages, so an item on two of them is noticed.
    do {
        const HistoryPage page = store.wait(history.page(snapshot, range)).value();
        for (const HistoryItem& item : page.items) {
            const std::string id = item.entry.id.text();
            EXPECT_TRUE(ids.insert(id).second);
            ASSERT_TRUE(expected.contains(id)) << item.preview;
            EXPECT_THAT(expected.at(id), EndsWith("|" + item.preview));
        }
        range.before = page.nextBefore;
    } while (range.before);
    // Every id was new and expected, so equal counts mean that none is missing.
    EXPECT_EQ(ids.size(), expected.size());
}

INSTANTIATE_TEST_SUITE_P(, Records, ::testing::Values("Acp", "Claude"), [](const auto& agent) { return agent.param; });

} // namespace
} // namespace korvo
