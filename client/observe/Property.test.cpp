/*
 * Checks who is told of changes, how often, and that the links between properties and watchers
 * stay right when either side is destroyed. Deliveries are made by hand, so each test decides
 * which changes fall together.
 */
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
    // Each time it's told, it reads again and notes the answer.
    Watcher watcher([&] { seen.push_back(watcher.read([&] { return composer.canSend(); })); });
    watcher.read([&] { return composer.canSend(); });

    composer.sending(); // not read while the text was empty
    composer.send();
    Changes::deliver();
    EXPECT_TRUE(seen.empty());

    composer.text = "a";
    composer.text = "ab";
    Changes::deliver();
    // Two changes before one delivery are told once. The answer is false although there is a text,
    // because `sending` is still true.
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
        // This queues the watcher, which is gone before the delivery and so must not be called.
        composer.text = "a";
    }
    Changes::deliver();
}

TEST(State, FollowsManyWhateverTheOrderTheyGoIn)
{
    std::vector<std::unique_ptr<Property<int>>> properties;
    std::vector<std::unique_ptr<Watcher>> watchers;
    std::vector<int> told(5);
    while (properties.size() < 5)
        properties.push_back(std::make_unique<Property<int>>());
    // Each watcher keeps a reference to its number, so `told` must not be resized.
    for (int& count : told)
        watchers.push_back(std::make_unique<Watcher>([&count] { ++count; }));
    // Each reads all, with another one's reading in the middle of its own.
    for (std::size_t place = 0; place < watchers.size(); ++place)
        watchers[place]->read([&] {
            for (const auto& property : properties) {
                (*property)();
                // The other reading in between makes the next read add a second link to the same
                // property. It also replaces what that watcher followed, so in the end watchers 0
                // to 3 follow the last property alone, and watcher 4 follows all five.
                if (place > 0)
                    watchers[place - 1]->read([&] { return (*property)(); });
                (*property)();
            }
        });
    const auto change = [&] {
        std::ranges::fill(told, 0);
        // Watcher 4 is affected by every one of these changes and still counts 1.
        for (const auto& property : properties)
            property->edit([](int& value) { ++value; });
        Changes::deliver();
        return told;
    };
    EXPECT_EQ(change(), (std::vector{1, 1, 1, 1, 1}));
    // Removing from the middle makes links from the end move into the gaps.
    properties.erase(properties.begin() + 1);
    watchers.erase(watchers.begin() + 2);
    EXPECT_EQ(change(), (std::vector{1, 1, 0, 1, 1}));
    watchers.erase(watchers.begin());
    properties.erase(properties.begin());
    // The numbers keep their places, so those of destroyed watchers stay 0.
    EXPECT_EQ(change(), (std::vector{0, 1, 0, 1, 1}));
    properties.pop_back(); // all but the last follow nothing else
    EXPECT_EQ(change(), (std::vector{0, 0, 0, 0, 1}));
}

} // namespace
} // namespace korvo
