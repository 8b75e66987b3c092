/*
 * Checks that a hanging disk holds up nobody who asks ProjectLinks. HangingDisk blocks its callers
 * on a latch, which the test opens halfway: before that nothing is resolved, afterwards real paths
 * come back and the project's folders are remembered.
 */
#include "host/ingest/requests/ProjectLinks.h"

#include <gtest/gtest.h>

#include <latch>

namespace korvo::host {
namespace {

using std::chrono::hours, std::chrono::milliseconds;

// Everything lies on one disk, which hangs until somebody lets it go on.
class HangingDisk final : public core::PathResolver {
public:
    std::optional<std::string_view> resolve(std::string_view path, std::span<char, 4096> buffer) override
    {
        // Counted before the wait, and on another thread than the test's, so the count is atomic.
        ++asked;
        goesOn.wait();
        const std::string real = "/disk" + std::string(path);
        return std::string_view(buffer.data(), std::ranges::copy(real, buffer.begin()).out - buffer.begin());
    }

    std::latch goesOn{1};
    std::atomic<int> asked = 0;
};

TEST(ProjectLinks, KeepNobodyWaitingForADiskThatHangs)
{
    const auto disk = std::make_shared<HangingDisk>();
    ProjectLinks links(disk);
    std::array<char, 4096> buffer;
    links.waitFor(milliseconds(1));
    EXPECT_EQ(links.resolve("/a", buffer), std::nullopt);
    links.waitFor(hours(1));
    EXPECT_EQ(links.resolve("/b", buffer), std::nullopt) << "at once, as the first answer is overdue";
    EXPECT_EQ(links.folders("/p").realProject, "");
    const std::string_view roots[] = {"/p"};
    EXPECT_TRUE(core::isOutsideProject({.roots = roots, .resolver = &links}, "file")) << "nobody can tell";

    disk->goesOn.count_down();
    // The answer to /a may still be on its way. Once it's there, it is dropped and /b gets asked.
    while (!links.resolve("/b", buffer)) {
    }
    EXPECT_EQ(links.resolve("/b", buffer), "/disk/b");
    EXPECT_EQ(links.folders("/p").realProject, "/disk/p");
    // An unchanged count shows that the second folders() call asks the disk nothing.
    const int asked = disk->asked;
    EXPECT_EQ(links.folders("/p").realProject, "/disk/p");
    EXPECT_EQ(disk->asked, asked) << "the project stays where it is";
}

} // namespace
} // namespace korvo::host
