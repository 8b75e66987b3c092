/*
 * Checks `negotiateHello` against a table of offers, each with the frame version or the exact
 * error that has to come of it, and then a client without an offer.
 */
#include "host/serve/Hello.h"

#include "core/protocol/HostRequest.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

using Names = std::vector<std::string_view>;

TEST(Hello, NegotiatesOrSaysWhoHasToBeNewer)
{
    // The row below holds only a view of this string, so it has to outlive the table.
    const std::string tooLong(65, 'x');
    // The highest frame version that both sides know wins: 4 to 9 gives 6, and 1 to 5 gives 5. The
    // rows hold only for a host that speaks 4 to 6.
    const struct {
        VersionRange protocol;
        VersionRange frames;
        Names required;
        Result<std::uint16_t> agreed;
    } cases[] = {
        {{1, 1}, {4, 6}, {}, 6},
        {{1, 3}, {4, 9}, {"envelope_v1"}, 6},
        {{1, 1}, {1, 5}, {}, 5},
        {{0, 1}, {4, 6}, {}, Error::InvalidNegotiation},
        {{2, 1}, {4, 6}, {}, Error::InvalidNegotiation},
        {{2, 3}, {4, 6}, {}, Error::HostUpgradeRequired},
        {{1, 1}, {6, 4}, {}, Error::InvalidNegotiation},
        {{1, 1}, {7, 9}, {}, Error::TerminalHostUpgradeRequired},
        {{1, 1}, {1, 3}, {}, Error::TerminalClientUpgradeRequired},
        {{1, 1}, {4, 6}, {"envelope_v1", "envelope_v1"}, Error::InvalidNegotiation},
        {{1, 1}, {4, 6}, {tooLong}, Error::InvalidNegotiation},
        {{1, 1}, {4, 6}, Names(33, "envelope_v1"), Error::InvalidNegotiation},
        {{1, 1}, {4, 6}, {"voice"}, Error::RequiredCapabilityUnavailable},
    };
    for (std::size_t index = 0; index < std::size(cases); ++index) {
        const auto& [protocol, frames, required, agreed] = cases[index];
        const Compatibility offer{protocol, frames, required};
        const auto result = negotiateHello(&offer, hostCapabilities());
        // Ends the test on a mismatch, as the lines below read the value or the error that is
        // expected.
        ASSERT_EQ(result.has_value(), agreed.has_value()) << index;
        if (agreed)
            EXPECT_EQ(result->terminalFrameVersion, *agreed) << index;
        else
            EXPECT_EQ(result.error(), agreed.error()) << index;
    }
    EXPECT_EQ(negotiateHello(nullptr, hostCapabilities())->terminalFrameVersion, 4) << "a client that offers nothing";
}

} // namespace
} // namespace korvo::host
