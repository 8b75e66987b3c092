#pragma once

#include "base/JsonWriter.h"

#include <array>
#include <string_view>

namespace korvo::host {

// A stored version as up to four numbers, for reports that must carry no free text. None when it can't be read as such.
struct VersionNumbers {
    std::array<std::uint16_t, 4> parts{};
    std::uint8_t count = 0;
};

VersionNumbers parseVersionNumbers(std::string_view text);

// A list of the numbers, or null.
void writeJson(json::Writer& writer, const VersionNumbers& version);

} // namespace korvo::host
