#pragma once

#include "base/Record.h"
#include "host/request/SessionReference.h"

namespace korvo::host {

// An attention that somebody settled, as clients page through them.
struct ClearedAttention {
    std::uint64_t attention = 0;
    SessionReference target;
    std::string_view resolution;
    std::optional<std::string_view> by; // the device; none when nobody knows
    std::int64_t at = 0;
    std::uint64_t sequence = 0;
};

constexpr auto members(Record<ClearedAttention>)
{
    using Cleared = ClearedAttention;
    return record(required("attention_id", &Cleared::attention), required("target", &Cleared::target),
                  required("resolution", &Cleared::resolution), optional("by", &Cleared::by, nullWhenAbsent),
                  required("at", &Cleared::at, quotedWhenLarge), required("sequence", &Cleared::sequence));
}

} // namespace korvo::host
