/*
 * Picks the payload of `data:` lines out of bytes that may be cut anywhere, and ends each payload
 * with a newline. The place in the line and the count of matched name characters carry over
 * between calls, so a piece may end in the middle of `data:`.
 */
#include "host/provider/opencode/EventStream.h"

#include <algorithm>

namespace korvo::host::opencode {

void EventStream::add(std::string_view bytes, std::string& lines)
{
    while (!bytes.empty()) {
        const std::size_t end = std::min(bytes.find_first_of("\r\n"), bytes.size());
        addRest(bytes.substr(0, end), lines);
        if (end == bytes.size())
            return;
        // A line with nothing after `data:` adds no newline, nor does the empty one between `\r`
        // and `\n`.
        if (place_ == Place::Data)
            lines += '\n';
        place_ = Place::Name;
        matched_ = 0;
        bytes.remove_prefix(end + 1);
    }
}

void EventStream::addRest(std::string_view rest, std::string& lines)
{
    constexpr std::string_view name = "data:";
    while (place_ == Place::Name && !rest.empty()) {
        place_ = rest.front() == name[matched_] ? Place::Name : Place::Other;
        rest.remove_prefix(1);
        if (place_ == Place::Name && ++matched_ == name.size())
            place_ = Place::Space;
    }
    if (place_ == Place::Space) {
        rest.remove_prefix(std::min(rest.find_first_not_of(' '), rest.size()));
        if (!rest.empty())
            place_ = Place::Data;
    }
    if (place_ == Place::Data)
        lines += rest;
}

} // namespace korvo::host::opencode
