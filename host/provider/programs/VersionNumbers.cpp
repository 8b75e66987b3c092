/*
 * Reads a dotted version into numbers and writes them as JSON; one bad part voids the whole
 * version, so no half-read one gets out.
 */
#include "host/provider/programs/VersionNumbers.h"

#include <algorithm>
#include <charconv>
#include <optional>

namespace korvo::host {
namespace {

std::optional<std::uint16_t> numberOf(std::string_view digits)
{
    std::uint16_t number = 0;
    const char* const end = digits.data() + digits.size();
    const auto read = std::from_chars(digits.data(), end, number);
    // Unsigned from_chars takes no sign, fails on empty text and above 65535, and stops early at a
    // letter. The length test also refuses padding such as "000001".
    if (digits.size() > 5 || read.ec != std::errc() || read.ptr != end)
        return std::nullopt;
    return number;
}

} // namespace

VersionNumbers parseVersionNumbers(std::string_view text)
{
    VersionNumbers version;
    for (;;) {
        const std::size_t dot = text.find('.');
        const auto number = numberOf(text.substr(0, dot));
        // "2.1.30" gives 2, 1, 30 with count 3; "1.", "1.2b" and a fifth number give none.
        if (!number || version.count == version.parts.size())
            return {};
        version.parts[version.count++] = *number;
        if (dot == std::string_view::npos)
            return version;
        text.remove_prefix(dot + 1);
    }
}

void writeJson(json::Writer& writer, const VersionNumbers& version)
{
    if (version.count == 0) {
        writer.null();
        return;
    }
    writer.beginArray();
    for (std::size_t place = 0; place < version.count; ++place)
        writer.value(version.parts[place]);
    writer.endArray();
}

} // namespace korvo::host
