/*
 * Checks the name rules with lists of paths that are files, folders or neither, then the special
 * case of "workspaces" and the names of earlier manifests. No directory is needed, since the rules
 * work on text.
 */
#include "host/state/StateEntryTable.h"

#include <gtest/gtest.h>
#include <string>

namespace korvo::host {
namespace {

TEST(StateEntryTable, KnowsOnlyWhatTheHostMakes)
{
    const std::string id = "0123456789abcdef0123456789abcdef";
    const std::string capitals = "0123456789ABCDEF0123456789ABCDEF";
    const std::string files[] = {
        "host.sqlite", "host.trust." + id, ".korvo-record-" + id, "session-home-" + id + "/.config/a b/settings.json",
        "assets/" + id + "/" + id + "/photo.png", "assets/agent-plugin/skills/korvo-agent/SKILL.md",
    };
    const std::string folders[] = {
        "agent",
        "assets",
        "processes",
        "assets/" + id,
        "session-home-" + id,
        "assets/agent-plugin",
        "assets/agent-plugin/skills",
    };
    // Most are near misses of an accepted name: a digit too many, capital digits, a level too
    // deep, a backslash or a control character.
    const std::string neither[] = {
        "notes.txt",
        "host.trust." + id + "0",
        "host.trust." + capitals,
        "assets/photo.png",
        "assets/" + id + "/" + id + "/..",
        "assets/" + id + "/" + id + "/a\\b",
        "assets/" + id + "/" + id + "/" + id + "/deeper",
        "assets/agent-plugin/README.md",
        "session-home-" + capitals,
        "session-home-" + id + "/\x01",
        "",
        "assets/agent-plugins/x",
    };
    // Asks about each path as a file and as a directory, in this order.
    const auto expected = [](const std::string& path) {
        return std::pair(isExpectedStateEntry(path, EntryKind::file), isExpectedStateEntry(path, EntryKind::directory));
    };
    // The second answer isn't checked, because a path below a session home is accepted as a
    // directory too.
    for (const std::string& path : files)
        EXPECT_TRUE(expected(path).first) << path;
    // These must also be refused as files, so that a file can't take a folder's place.
    for (const std::string& path : folders)
        EXPECT_EQ(expected(path), std::pair(false, true)) << path;
    for (const std::string& path : neither)
        EXPECT_EQ(expected(path), std::pair(false, false)) << path;

    EXPECT_TRUE(isExpectedStateEntry("workspaces", EntryKind::directory));
    EXPECT_FALSE(isExpectedStateEntry("workspaces", EntryKind::directory, false)) << "what lies there is the person's";

    const std::string record = ".korvo-state-erasure-" + id;
    EXPECT_TRUE(isEarlierManifestName(record, record + "." + id + ".manifest"));
    EXPECT_FALSE(isEarlierManifestName(record, record + "." + capitals + ".manifest"));
    // Start and ending fit, but the dot and the 32 digits between them are missing, so the size is
    // 33 short.
    EXPECT_FALSE(isEarlierManifestName(record, record + ".manifest"));
}

} // namespace
} // namespace korvo::host
