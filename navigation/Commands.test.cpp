/*
 * Offers small commands that write their name into one string, presses keys or calls ids, and
 * reads from that string who ran and in which order. The lifetime of the returned offers matters:
 * a command can be found while its offer lives. Chords are tested at the end without any Commands.
 */
#include "navigation/Commands.h"

#include <gtest/gtest.h>

namespace korvo {
namespace {

struct CommandsTest : testing::Test {
    Commands commands;
    std::string done;

    // The result has to be kept; dropped, it would take the command back at once.
    Commands::Offer offer(const char* id, std::string what, bool can = true)
    {
        return commands.offer(id, [this, what] { done += what; }, [can] { return can; });
    }
    bool control(const char* key, const char* focus = "") { return commands.press(key, true, false, false, false, focus); }
};

TEST_F(CommandsTest, AreDoneByTheLastWhoCan)
{
    const auto first = offer("file.newSession", "first ");
    {
        // The idle one is the newest but can't run, so the key goes on to the second. At the end
        // of the block both are gone and the first is left.
        const auto second = offer("file.newSession", "second ");
        const auto idle = offer("file.newSession", "idle ", false);
        EXPECT_TRUE(control("n"));
    }
    EXPECT_TRUE(control("n"));
    EXPECT_EQ(done, "second first ");
    EXPECT_FALSE(control("k")); // nobody offers it
    EXPECT_FALSE(commands.press("n", true, false, true, false, "")); // another chord
}

TEST_F(CommandsTest, FollowThePersonsOwnKeys)
{
    const auto create = offer("file.newSession", "new ");
    EXPECT_EQ(commands.keysOf("file.newSession"), "Ctrl N");
    // This map replaces the usual chord of an id: Ctrl+N stops working for the new session, and
    // the empty text leaves client.close without keys.
    commands.own = {{"file.newSession", "alt+shift+n"}, {"client.close", ""}};
    EXPECT_EQ(commands.keysOf("file.newSession"), "Alt Shift N");
    EXPECT_EQ(commands.keysOf("client.close"), "");
    EXPECT_FALSE(control("n"));
    EXPECT_TRUE(commands.press("n", false, true, true, false, ""));
}

TEST_F(CommandsTest, LeaveTheFocusItsKeys)
{
    const auto close = offer("client.close", "close "), top = offer("client.scroll.top", "top "), tab = offer("client.tab.close", "tab ");
    EXPECT_FALSE(control("w", "terminal"));
    EXPECT_TRUE(commands.press("w", true, false, true, false, "terminal"));
    EXPECT_TRUE(control("w", "text"));
    EXPECT_FALSE(control("home", "text"));
    EXPECT_TRUE(control("home"));
    EXPECT_EQ(done, "tab close top ");
}

TEST_F(CommandsTest, MayTakeThemselvesBack)
{
    Commands::Offer once;
    // The function empties its own offer while it runs. That destroys the stored entry, and the
    // copy that run makes keeps the function alive until it returns.
    once = commands.offer("view.refresh", [&] { once = {}; });
    EXPECT_TRUE(commands.canRun("view.refresh"));
    EXPECT_TRUE(commands.run("view.refresh"));
    EXPECT_FALSE(commands.run("view.refresh"));
}

TEST(Chord, IsReadAsItIsWritten)
{
    constexpr std::pair<const char*, const char*> cases[] = {{"ctrl+k", "Ctrl K"}, {"Shift+Ctrl+J", "Ctrl Shift J"}, {"f11", "F11"}, {"ctrl+plus", "Ctrl +"}, {"ctrl+pageup", "Ctrl Page ↑"}, {"super+alt+return", "Alt Super Return"}};
    for (const auto& [written, shown] : cases)
        EXPECT_EQ(readChord(written)->text(), shown);
    for (const char* const wrong : {"", "ctrl", "ctrl+", "a+b", "+"})
        EXPECT_FALSE(readChord(wrong)) << wrong;
}

} // namespace
} // namespace korvo
