/*
 * Checks the writers by reading their output back with the clients' readers, so that both have to
 * agree on the layout.
 */
#include "core/records/fleet/FleetWriter.h"

#include "core/testing/SessionEvents.h"

#include <gtest/gtest.h>

namespace korvo::core {
namespace {

TEST(FleetWriter, WritesHeadsThatClientsRead)
{
    const HostId host = idOf<HostId>(1);
    std::vector<FleetHead> heads;
    for (std::uint32_t session = 1; session <= maximumFleetHeads; ++session)
        heads.push_back({targetOf(1, session), session * 10});
    std::array<FleetHead, maximumFleetHeads> read;

    ByteVector one;
    ASSERT_TRUE(writeFleetHeads(one, host, std::span(heads).first(1)));
    // Four letters, two single bytes, 48 bytes of ids and 8 of cursor.
    EXPECT_EQ(one.size(), 62u);
    EXPECT_EQ(readFleetHeads(one, host, read).value(), 1u);

    ByteVector all;
    ASSERT_TRUE(writeFleetHeads(all, host, heads));
    ASSERT_EQ(readFleetHeads(all, host, read).value(), maximumFleetHeads);
    // The last of 128 heads comes out right only if the reader steps over the others by the right
    // width.
    EXPECT_EQ(read.back().target, heads.back().target);
    EXPECT_EQ(read.back().cursor, heads.back().cursor);

    // One more than the 128 allowed.
    heads.push_back(heads.front());
    EXPECT_EQ(writeFleetHeads(all, host, heads).error(), Error::BatchLimit);
    EXPECT_EQ(writeFleetHeads(all, host, {}).error(), Error::BatchLimit);
    // The count is fine here, so the refusal is about the host.
    EXPECT_EQ(writeFleetHeads(all, idOf<HostId>(2), std::span(heads).first(1)).error(), Error::WrongHost);
}

TEST(FleetWriter, WritesPagesThatClientsRead)
{
    const SessionTarget target = targetOf(1, 2);
    const ByteVector batch = buildBatch(std::vector<SessionEvent>{{.target = target, .sequence = 8, .kind = 5}});
    std::array<Byte, 1'024> scratch;
    // Three answers to a client at 7: an event at 8, nothing new with the cursor still at 7, and a
    // pruned range that moves the cursor to 10 without events.
    for (const FleetPage& page : {FleetPage{.batch = batch, .cursor = 8}, FleetPage{.batch = {}, .cursor = 7},
                                  FleetPage{.batch = {}, .cursor = 10, .pruned = true}}) {
        ByteVector answer;
        ASSERT_TRUE(writeFleetPage(answer, target, 7, page));
        const FleetPage read = readFleetPage(answer, "", target, 7, scratch).value();
        EXPECT_EQ(read.cursor, page.cursor);
        EXPECT_EQ(read.pruned, page.pruned);
        EXPECT_EQ(read.batch.size(), page.batch.size());
    }
}

} // namespace
} // namespace korvo::core
