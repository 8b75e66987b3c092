/*
 * Checks how session entries become the rows of the sidebar: their sections, order, marks and
 * search. Most tests fill `entries` through `add`, adjust `view`, and compare the whole list as
 * one string from `shown`, so a changed order fails as surely as a wrong state. The test of unseen
 * work drives a `Sidebar` instead, because that mark depends on what earlier calls showed.
 */
#include "client/observe/WorkLoop.h"
#include "workspace/Sidebar.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace korvo {
namespace {

using Activity = SessionEntry::Activity;

protocol::SessionRow session(std::string name, Activity activity)
{
    protocol::SessionRow row{.target = {std::string(32, 'a'), name, std::string(32, 'b')}, .provider = "claude"};
    row.project = "/home/me/src/" + name;
    row.activity = activity;
    row.turnStartedAt = 0;
    return row;
}

class SidebarRowsTest : public ::testing::Test {
protected:
    // Entries keep the order of the calls, and `sidebarRows` takes them newest first, so the
    // session added first counts as the newest.
    void add(const protocol::SessionRow& row, std::vector<protocol::AttentionItem> open = {}, bool isLive = true)
    {
        entries.push_back(makeSessionEntry(row, open, {"laptop", isLive}));
    }
    // Each row ends in a space, the last one too, so expected strings need it at their end.
    std::string shown()
    {
        std::string all;
        for (const auto& row : sidebarRows(entries, view))
            all += row->isHeading ? fmt::format("[{}{}] ", row->title, row->count) : fmt::format("{}:{} ", row->title, row->doing);
        return all;
    }

    std::vector<SessionEntryPointer> entries;
    SidebarView view{.now = 3 * 3'600'000};
};

TEST_F(SidebarRowsTest, PutsThoseThatWaitForThePersonFirst)
{
    add(session("rests", Activity::Idle));
    add(session("works", Activity::Working));
    auto asks = session("asks", Activity::WaitingInput);
    asks.waitingInput = protocol::AttentionRequest{.kind = protocol::AttentionKind::Question};
    add(asks, {{.id = 1, .target = asks.target, .kind = "question", .summary = "Which one?"}});
    auto crashed = session("crashed", Activity::Ended);
    crashed.endedBy = protocol::ExitReason::Signal;
    add(crashed);
    add(session("finished", Activity::Idle));
    // `rests` was added before `finished` and both are idle; only this mark makes one `done` and
    // lifts it above the other.
    view.unseen = {"finished"};
    EXPECT_EQ(shown(), "[Waiting for you] asks:waiting [Working] works:working [Stopped] crashed:failed finished:done rests:idle ");
    // Row 0 is the heading, so the first session is at 1.
    EXPECT_EQ(sidebarRows(entries, view)[1]->detail, "Which one?");
    EXPECT_EQ(sidebarRows(entries, view)[1]->spoken, "asks, laptop, Needs you, Which one?");

    // A folded section keeps its heading, which now carries the count 1, and loses its rows.
    view.folded = {"working"};
    EXPECT_EQ(shown(), "[Waiting for you] asks:waiting [Working1] [Stopped] crashed:failed finished:done rests:idle ");
}

TEST_F(SidebarRowsTest, MarksWhatFinishedUnseen)
{
    WorkLoop loop;
    Sidebar sidebar;
    // Replaces both sessions at each call, so `entries[1]` stays `left alone`.
    const auto show = [&](Activity activity) {
        entries.clear();
        add(session("looked at", activity));
        add(session("left alone", activity));
        sidebar.show(entries);
        std::string marked;
        for (const auto& row : sidebar.rows())
            if (row->doing == "done")
                marked += row->title;
        return marked;
    };
    sidebar.select(makeSessionEntry(session("looked at", Activity::Idle), {}, {"laptop", true})->id);
    EXPECT_EQ(show(Activity::Idle), "") << "it was so when the app began";
    show(Activity::Working);
    // Going from working to idle marks a session, unless it is the selected one.
    EXPECT_EQ(show(Activity::Idle), "left alone");
    sidebar.select(entries[1]->id);
    EXPECT_EQ(show(Activity::Idle), "");
}

TEST_F(SidebarRowsTest, FindsByWordsAndStates)
{
    add(session("rests", Activity::Idle));
    add(session("works", Activity::Working));
    view.search = SidebarSearch("WORK");
    EXPECT_EQ(shown(), "[Working] works:working ");
    view.selected = "rests";
    // The selected session stays listed under its own heading though the words don't match it.
    EXPECT_EQ(shown(), "[Open] rests:idle [Working] works:working ");
    view.search = SidebarSearch("is:Idle");
    EXPECT_EQ(shown(), "[Stopped] rests:idle ");
    // An unknown state matches nothing, and here even the selected session goes.
    view.search = SidebarSearch("is:odd");
    EXPECT_EQ(shown(), "");
}

TEST_F(SidebarRowsTest, TellsWhatWasLastSeenOfAComputerThatIsAway)
{
    // Being away changes what the row says, not its section.
    add(session("works", Activity::Working), {}, false);
    EXPECT_EQ(shown(), "[Working] works:offline ");
    EXPECT_EQ(stateWords(*entries[0]), "Last seen working");
}

} // namespace
} // namespace korvo
