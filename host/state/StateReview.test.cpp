/*
 * Fixes the exact text of a review, once without and once with a retained folder, and reads the
 * second back under strict rules. A change of names, order or number format fails here.
 */
#include "host/state/StateReview.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

// Its digest is what a person confirms, so each byte counts.
TEST(StateReview, KeepsItsText)
{
    // The inode is 2^53 + 1 = 9007199254740993, the first whole number that a double can't hold,
    // so a detour through one would show.
    StateReview review{.publicKey = {{1}},
                       .stateDirectory = "/home/ann/state",
                       .directoryDevice = 1,
                       .directoryInode = (1ull << 53) + 1,
                       .launchGeneration = "g",
                       .counts = {1, 2, 3, 4, 5},
                       .files = 6,
                       .bytes = 7};
    // Operation and host are left at their defaults and print as 32 zeros. The key's first byte is
    // 1, hence "01" and 62 zeros.
    const std::string id(32, '0');
    const std::string text =
        R"({"operation_id":")" + id + R"(","host":")" + id + R"(","public_key":"01)" + std::string(62, '0') +
        R"(","state_directory":"/home/ann/state","directory_device":1,"directory_inode":9007199254740993,)"
        R"("launch_generation":"g","counts":{"sessions":1,"receipts":2,"unresolved_receipts":3,"paired_devices":4,)"
        R"("attachments":5},"files":6,"bytes":7,"manifest_digest":")" +
        id + id + R"(","retained_workspaces":)";
    EXPECT_EQ(json::toText(review).value(), text + "null}");
    review.retainedWorkspaces = {1, 2, 3};
    const std::string retained = text + R"({"device":1,"inode":2,"checkouts":3}})";
    EXPECT_EQ(json::toText(review).value(), retained);

    Arena arena;
    const json::ReadOptions strictly{.accept = Accept::Nothing};
    EXPECT_EQ(json::read<StateReview>(retained, arena, strictly).value(), review);
    // `substr(1)` drops the opening brace, so that a member nobody knows can be put in front.
    EXPECT_EQ(json::read<StateReview>(R"({"owner":1,)" + text.substr(1) + "null}", arena, strictly).error(),
              Error::UnknownField);
}

} // namespace
} // namespace korvo::host
