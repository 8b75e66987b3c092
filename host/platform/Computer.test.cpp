#include "host/platform/Computer.h"

#include "base/testing/TemporaryFolder.h"

#include <fstream>
#include <gtest/gtest.h>
#include <map>

namespace korvo::host {
namespace {

using Files = std::map<std::string, std::string>;

HostFacts factsFrom(const Files& files)
{
    const korvo::testing::TemporaryFolder root;
    for (const auto& [name, content] : files) {
        std::filesystem::create_directories((root.path() / name).parent_path());
        std::ofstream(root.path() / name) << content;
    }
    return korvo_host_facts(root.path());
}

TEST(Computer, SaysWhatItIs)
{
    const HostFacts laptop = factsFrom({
        {"etc/os-release", "PRETTY_NAME=\"Debian 12 (bookworm)\"\nNAME=\"Debian GNU/Linux\"\nVERSION_ID=\"12\"\n"},
        {"sys/class/dmi/id/product_name", "ThinkPad\tX1 \n"},
        {"etc/machine-info", "CHASSIS=laptop\nPRETTY_HOSTNAME=\"Lennart's \\\"Computer\\\"\"\n"},
        {"proc/sys/kernel/hostname", "lennart\n"},
    });
    EXPECT_EQ(laptop.model, "ThinkPad X1");
    EXPECT_EQ(laptop.systemName, "Debian GNU/Linux");
    EXPECT_EQ(laptop.systemVersion, "12");
    EXPECT_EQ(laptop.computerName, "Lennart's \"Computer\"");
}

TEST(Computer, FallsBackWhereTheSystemSaysLess)
{
    const HostFacts board = factsFrom({
        {"usr/lib/os-release", "NAME='Arch Linux'\nBUILD_ID=rolling"},
        {"sys/firmware/devicetree/base/model", std::string("Raspberry Pi 5\0", 15)},
        {"etc/machine-info", "PRETTY_HOSTNAME=\n"},
        {"proc/sys/kernel/hostname", "kitchen.local\n"},
    });
    EXPECT_EQ(board.model, "Raspberry Pi 5");
    EXPECT_EQ(board.systemName, "Arch Linux");
    EXPECT_EQ(board.systemVersion, "rolling");
    EXPECT_EQ(board.computerName, "kitchen");

    const HostFacts bare = factsFrom({});
    EXPECT_EQ(bare.systemName, "Linux");
    EXPECT_EQ(bare.model + bare.systemVersion + bare.computerName, "");
}

TEST(Computer, CutsLongNamesBetweenCharacters)
{
    EXPECT_EQ(factsFrom({{"proc/sys/kernel/hostname", "x" + std::string(126, 'y') + "ü"}}).computerName.size(), 127u);
    EXPECT_EQ(factsFrom({{"proc/sys/kernel/hostname", std::string(126, 'y') + "ü"}}).computerName.size(), 126u);
}

TEST(Computer, KnowsTheDiskOfAPath)
{
    const auto disk = korvo_host_disk("/");
    ASSERT_TRUE(disk);
    EXPECT_GT(disk->total, 0u);
    EXPECT_LE(disk->available, disk->total);
    EXPECT_FALSE(korvo_host_disk("/no/such/path"));
}

} // namespace
} // namespace korvo::host
