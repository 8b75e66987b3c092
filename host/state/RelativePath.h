#pragma once

#include <string_view>

namespace korvo::host {

// Whether a path from a backup can be used inside a directory, and means the same everywhere: 1 to 128 letters, digits,
// "-", "." and "_", with single slashes between them, and no part that is "." or "..".
bool isSafeRelativePath(std::string_view path);

} // namespace korvo::host
