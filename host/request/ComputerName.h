#pragma once

#include <string_view>

namespace korvo::host {

std::string_view withoutOuterSpaces(std::string_view name);

// Every character can be seen and stands where it was written.
bool showsAsItIs(std::string_view text);

// Whether a computer may be called so: 1 to 64 bytes that show as what they are. Characters that can't be seen or that
// turn the text around are refused, as are piles of accents, a name of spaces, and the names by which the host speaks
// of this computer and of unknown ones.
bool isAcceptableComputerName(std::string_view name);

} // namespace korvo::host
