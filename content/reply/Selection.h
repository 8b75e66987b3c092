#pragma once

#include "content/reply/Reply.h"

#include <compare>

namespace korvo::content {

struct Place {
    std::uint32_t block = 0;
    std::uint32_t offset = 0;

    auto operator<=>(const Place&) const = default;
};

// A part of a reply. It belongs to the text, not to what shows it, so it outlives that.
struct Range {
    Place from;
    Place to;

    bool isEmpty() const { return !(from < to); }
    bool operator==(const Range&) const = default;
};

Range wholeOf(const Reply& reply);

// The part of a block that lies in the range, in bytes; from == to: none of it.
Cell partOf(const Range& range, const Reply& reply, std::uint32_t block);

// What a person gets who copies the range: its characters as the agent wrote them, a line for each block, whole tables as
// tables, items with their markers.
std::string textOf(const Range& range, const Reply& reply);

} // namespace korvo::content
