/*
 * Checks the recorded chain against the process that really started the test, and that each
 * entry's parent is the next entry.
 */
#include "host/process/HostOrigin.h"

#include <gtest/gtest.h>
#include <unistd.h>

namespace korvo::host {
namespace {

TEST(HostOrigin, NamesWhoStartedTheHostNearestFirst)
{
    const HostOrigin origin = recordHostOrigin();
    // With a parent of 0 or 1 the walk ends before it begins, and the list is rightly empty.
    if (::getppid() > 1) {
        ASSERT_FALSE(origin.ancestors.empty());
        EXPECT_EQ(origin.ancestors[0].identity.id, ::getppid());
    }
    EXPECT_LE(origin.ancestors.size(), 16u);
    for (std::size_t place = 1; place < origin.ancestors.size(); ++place)
        EXPECT_EQ(origin.ancestors[place - 1].parent, origin.ancestors[place].identity.id);
    for (const ProcessSnapshot& ancestor : origin.ancestors)
        EXPECT_GT(ancestor.identity.id, 1);
}

} // namespace
} // namespace korvo::host
