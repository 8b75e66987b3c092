#include "client/observe/Property.h"

#include <gtest/gtest.h>
#include <string>

namespace korvo {
namespace {

struct Composer {
    Property<std::string> text;
    Property<bool, Composer> sending;
    bool canSend() const { return !text().empty() && !sending(); }
    void send() { sending = true; }
};

TEST(State, TellsOnceOfAllThatChangedAndOnlyOfWhatWasRead)
{
    Composer composer;
    std::vector<bool> seen;
    Watcher watcher([&] { seen.push_back(watcher.read([&] { return composer.canSend(); })); });
    watcher.read([&] { return composer.canSend(); });

    composer.sending(); // not read while the text was empty
    composer.send();
    Changes::deliver();
    EXPECT_TRUE(seen.empty());

    composer.text = "a";
    composer.text = "ab";
    Changes::deliver();
    EXPECT_EQ(seen, std::vector<bool>{false});

    composer.text = "ab"; // no change
    Changes::deliver();
    EXPECT_EQ(seen.size(), 1u);
}

TEST(State, ForgetsWhoIsGone)
{
    Composer composer;
    {
        Watcher watcher([] { FAIL(); });
        watcher.read([&] { return composer.text(); });
        composer.text = "a";
    }
    Changes::deliver();
}

} // namespace
} // namespace korvo
