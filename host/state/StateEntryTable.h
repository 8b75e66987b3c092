#pragma once

#include <string_view>

namespace korvo::host {

// What a state directory may hold. A review or an erasure refuses everything else, so that nothing is ever removed that
// isn't the host's.
enum class EntryKind : bool { file, directory };

// `path` leads from the state directory to the entry. A walk down a longer path asks about each part of it: `ends` is
// whether the path stops there.
bool isExpectedStateEntry(std::string_view path, EntryKind kind, bool ends = true);

// Whether an entry beside the state directory is the list of files of an earlier review. `recordName` as in StateClaim.
bool isEarlierManifestName(std::string_view recordName, std::string_view name);

} // namespace korvo::host
