/*
 * Checks which category an error falls into and which kinds the log still holds after many events.
 * The second test counts on KORVO_HOST_LOG not asking for connections, since its plain connect
 * must leave no trace.
 */
#include "host/request/HostEvent.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

TEST(HostEvent, CategorisesErrors)
{
    EXPECT_EQ(nameOf(errorCategory(Error::StorageBusy)), "storage_busy");
    EXPECT_EQ(nameOf(errorCategory(Error::RepositoryFilterRefused)), "invalid_request");
    EXPECT_EQ(nameOf(errorCategory(Error::OwnerConfirmationDecided)), "agent_scope");
    EXPECT_EQ(nameOf(errorCategory(Error::PublicationPending)), "other");
}

TEST(HostEvent, KeepsTheLatestKindsInOrder)
{
    const auto kindOf = [](int index) { return static_cast<HostEventKind>(index % 7); };
    for (int index = 0; index < 39; ++index)
        noteHostEventKind(kindOf(index));
    // Who merely comes and goes isn't worth a line, unless something went wrong.
    logHostEvent({.kind = HostEventKind::clientConnect});
    logHostEvent({.kind = HostEventKind::clientDrop, .failure = FailureCategory::memoryLimit});

    // 40 kinds are entered, 39 by the loop and one by the failed drop. The list holds 32, so 0 to
    // 7 have fallen out and 8 to 38 stand before the drop.
    std::vector<HostEventKind> expected;
    for (int index = 8; index < 39; ++index)
        expected.push_back(kindOf(index));
    expected.push_back(HostEventKind::clientDrop);
    EXPECT_EQ(latestHostEventKinds(), expected);
}

} // namespace
} // namespace korvo::host
