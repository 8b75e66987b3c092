/*
 * Runs settings against real files in a temporary folder, and works out the configuration folder
 * from the environment. A write to a setting goes in two steps: Changes::deliver tells the setting
 * of its new value, and the writer's thread then puts it into the file. So a test that wants the
 * file waits in runUntil or lets the objects go, and one that wants only the setting's answer
 * delivers by hand.
 */
#include "base/testing/TemporaryFolder.h"
#include "client/defaults/Settings.h"
#include "client/observe/WorkLoop.h"

#include <fstream>
#include <gtest/gtest.h>
#include <thread>

namespace korvo {
namespace {

using namespace std::chrono_literals;

class DefaultsTest : public ::testing::Test {
protected:
    template <class Condition>
    void runUntil(Condition condition)
    {
        // The test's thread has no loop that runs by itself, so both queues are turned here until
        // the condition holds.
        while (!condition()) {
            loop.runReady();
            Changes::deliver();
            std::this_thread::sleep_for(1ms);
        }
    }

    std::string saved(const char* key) const
    {
        // Reads the file anew, past any Defaults, so a string still has its JSON quotes and a
        // missing key gives an empty text.
        const auto values = DefaultsFile(folder.path()).read();
        const auto found = values->find(key);
        return found == values->end() ? "" : found->second;
    }

    void fill(std::string_view text) { std::ofstream(folder / "defaults.json") << text; }

    // Members go in reverse order, so the folder is there for as long as the two loops are.
    testing::TemporaryFolder folder;
    WorkLoop loop;
    LoopThread writer;
};

TEST_F(DefaultsTest, SavesItselfSoonAndIsThereAtTheNextStart)
{
    {
        Defaults defaults(folder.path(), writer);
        Settings settings(defaults);
        EXPECT_EQ(settings.theme(), "hills");
        settings.theme = "landsEnd";
        runUntil([&] { return saved("korvo.theme") == "\"landsEnd\""; });
        // Nothing is delivered after this: the destructor of the setting hands the value on, and
        // that of Defaults, which goes after it, writes it.
        settings.textSize = 3; // and the app ends at once
    }
    Defaults defaults(folder.path(), writer);
    const Settings settings(defaults);
    EXPECT_EQ(settings.theme(), "landsEnd");
    EXPECT_EQ(settings.textSize(), 3);
}

TEST_F(DefaultsTest, ProcessesFollowEachOtherAndLoseNothing)
{
    Defaults defaults(folder.path(), writer);
    Settings settings(defaults);
    // Still on its way when the other process writes, so both changes have to meet in the file.
    settings.mode = "dark";
    const DefaultsFile elsewhere(folder.path()); // another process has its own
    EXPECT_TRUE(elsewhere.change({{"korvo.theme", "\"bakerBeach\""}}));
    runUntil([&] { return settings.theme() == "bakerBeach" && saved("korvo.appearance") == "\"dark\""; });
    EXPECT_EQ(saved("korvo.theme"), "\"bakerBeach\"");

    // A key that is gone brings back the usual value, and the other key stays.
    EXPECT_TRUE(elsewhere.change({{"korvo.theme", std::nullopt}}));
    runUntil([&] { return settings.theme() == "hills"; });
    EXPECT_EQ(settings.mode(), "dark");
}

TEST_F(DefaultsTest, ManyWriteAtOnce)
{
    std::vector<std::jthread> writers;
    for (int writer = 0; writer < 4; ++writer)
        writers.emplace_back([this, writer] {
            const DefaultsFile file(folder.path());
            for (int count = 0; count < 25; ++count)
                EXPECT_TRUE(file.change({{fmt::format("{}.{}", writer, count), "true"}}));
        });
    // Joins the threads, so the count comes after the last write: 4 threads with 25 keys each,
    // from 0.0 to 3.24, make 100, and a lost change would make fewer.
    writers.clear();
    EXPECT_EQ(DefaultsFile(folder.path()).read()->size(), 100u);
}

TEST_F(DefaultsTest, TakesNothingThatItDoesNotKnow)
{
    // An unknown name, a number above 5 and a number in place of a string each give the usual
    // value, while the good fourth one still counts.
    fill(R"({"korvo.theme": "lava", "korvo.textSize": 9, "korvo.appearance": 4, "chat.workSteps": "expanded"})");
    Defaults defaults(folder.path(), writer);
    Settings settings(defaults);
    EXPECT_EQ(settings.theme(), "hills");
    EXPECT_EQ(settings.textSize(), 0);
    EXPECT_EQ(settings.mode(), "system");
    EXPECT_EQ(settings.workSteps(), "expanded");

    settings.theme = "snow";
    Changes::deliver();
    EXPECT_EQ(settings.theme(), "hills");
}

TEST_F(DefaultsTest, SetsADamagedFileAside)
{
    constexpr std::string_view damaged = R"({"korvo.theme": "hil)";
    fill(damaged);
    {
        Defaults defaults(folder.path(), writer);
        EXPECT_EQ(Settings(defaults).theme(), "hills");
        // Reading moves nothing; it takes a change to set the damaged file aside.
        defaults.set("a", true);
    }
    EXPECT_EQ(saved("a"), "true");
    std::string aside;
    for (const auto& entry : std::filesystem::directory_iterator(folder.path()))
        if (entry.path().filename().string().starts_with("defaults.damaged-"))
            std::getline(std::ifstream(entry.path()), aside);
    EXPECT_EQ(aside, damaged);
}

TEST_F(DefaultsTest, KeepsTheChoiceWhileAnotherValueHolds)
{
    Defaults defaults(folder.path(), writer);
    Settings settings(defaults);
    settings.theme = "landsEnd";
    // Has the choice taken before the hold, since nothing is taken as chosen while a value is
    // held.
    Changes::deliver();
    settings.theme.hold("bakerBeach");
    settings.theme = "hills";
    Changes::deliver();
    EXPECT_EQ(settings.theme(), "bakerBeach");
    EXPECT_TRUE(settings.theme.isHeld());
    settings.theme.hold(std::nullopt);
    EXPECT_EQ(settings.theme(), "landsEnd");
}

TEST(ConfigurationFolder, GoesByTheEnvironment)
{
    unsetenv("KORVO_CONFIG_DIR");
    setenv("HOME", "/home/ada", 1);
    setenv("XDG_CONFIG_HOME", "relative", 1);
    EXPECT_EQ(configurationFolder(), "/home/ada/.config/korvo");
    setenv("XDG_CONFIG_HOME", "/x", 1);
    EXPECT_EQ(configurationFolder(), "/x/korvo");
    setenv("KORVO_CONFIG_DIR", "/own", 1);
    EXPECT_EQ(configurationFolder(), "/own");
    unsetenv("KORVO_CONFIG_DIR");
}

} // namespace
} // namespace korvo
