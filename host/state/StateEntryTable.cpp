/*
 * Decides from the text of a path, the kind of entry and its depth whether a state directory may
 * hold it, without looking at the disk. The plugin's folder has a fixed list, session homes are
 * free below their top, and the rest follows one rule for each depth. An answer covers the last
 * part of a path, so a walk has to ask about the parts before it as well.
 */
#include "host/state/StateEntryTable.h"

#include "base/Text.h"

#include <algorithm>
#include <span>

namespace korvo::host {
namespace {

constexpr std::string_view files[] = {
    "host.sqlite",      "host.sqlite-wal",     "host.sqlite-shm",        "host.lock",
    "host.authority",   "host.processes",      "host.lifecycle",         "host.diagnostics",
    "host.store-check", "host.store",          "host.store.pending",     "host.copy-conflict",
    "host.copy-check",  "host.relay-instance", "host.sqlite.encrypting", "host.sqlite.encrypting-journal",
};
constexpr std::string_view numberedFiles[] = {"host.trust.", ".korvo-record-"};

constexpr std::string_view pluginFolder = "assets/agent-plugin";
constexpr std::string_view pluginFolders[] = {".claude-plugin", "skills", "skills/korvo-agent"};
constexpr std::string_view pluginFiles[] = {".claude-plugin/plugin.json", "skills/korvo-agent/SKILL.md"};

bool isOneOf(std::span<const std::string_view> names, std::string_view name)
{
    return std::ranges::find(names, name) != names.end();
}

bool isLowerHex32(std::string_view text)
{
    // Sixteen bytes take exactly 32 digits. The bytes themselves aren't used, just whether the
    // text could be read.
    std::array<Byte, 16> digits;
    return readHex(text, digits).has_value();
}

bool isNumbered(std::string_view name, std::string_view prefix)
{
    return name.starts_with(prefix) && isLowerHex32(name.substr(prefix.size()));
}

bool isPlainName(std::string_view name)
{
    const auto isForbidden = [](char character) {
        // Where `char` is signed, the bytes of a non-ASCII letter are negative and would count as
        // control characters without the cast.
        return static_cast<unsigned char>(character) < 0x20 || character == '/' || character == '\\' ||
               character == 0x7f;
    };
    return !name.empty() && name.size() <= 255 && name != "." && name != ".." && isUtf8(name) &&
        std::ranges::none_of(name, isForbidden);
}

bool isExpectedAtTop(std::string_view name, EntryKind kind, bool ends)
{
    // A walk that goes on below "workspaces" passes `ends` as false and is refused there, while
    // the folder itself is expected.
    if (kind == EntryKind::directory)
        return name == "agent" || name == "assets" || name == "processes" || (name == "workspaces" && ends);
    return isOneOf(files, name) ||
        std::ranges::any_of(numberedFiles, [&](std::string_view prefix) { return isNumbered(name, prefix); });
}

} // namespace

bool isExpectedStateEntry(std::string_view path, EntryKind kind, bool ends)
{
    const bool isDirectory = kind == EntryKind::directory;
    if (path == pluginFolder)
        return isDirectory;
    // The path is longer than the prefix here, since an equal one has returned above, so the index
    // is valid. "assets/agent-plugins/x" has an "s" there and falls to the general rules.
    if (path.starts_with(pluginFolder) && path[pluginFolder.size()] == '/') {
        const std::string_view rest = path.substr(pluginFolder.size() + 1);
        return isDirectory ? isOneOf(pluginFolders, rest) : isOneOf(pluginFiles, rest);
    }

    const auto depth = std::ranges::count(path, '/');
    // Without a slash `rfind` gives its largest value, which plus one wraps to 0 and takes the
    // whole path.
    const std::string_view name = path.substr(path.rfind('/') + 1);
    // The home itself must be a directory. Below it both kinds are allowed at any depth if the
    // last part is a plain name.
    if (isNumbered(path.substr(0, path.find('/')), "session-home-"))
        return depth == 0 ? isDirectory : isPlainName(name);
    // In "assets/<id>/<id>/photo.png" the depths 1 and 2 are directories named by 32 digits, and
    // depth 3 is a file.
    switch (depth) {
    case 0: return isExpectedAtTop(name, kind, ends);
    case 1:
    case 2: return isDirectory && isLowerHex32(name);
    case 3: return !isDirectory && isPlainName(name);
    default: return false;
    }
}

bool isEarlierManifestName(std::string_view recordName, std::string_view name)
{
    constexpr std::string_view ending = ".manifest";
    // 33 is the dot and 32 digits. With a record name of 53 characters the whole has 53 + 33 + 9 =
    // 95. The exact size also keeps the start and the ending from overlapping and makes the
    // indexes below valid.
    if (!name.starts_with(recordName) || !name.ends_with(ending) ||
        name.size() != recordName.size() + 33 + ending.size())
        return false;
    return name[recordName.size()] == '.' && isLowerHex32(name.substr(recordName.size() + 1, 32));
}

} // namespace korvo::host
