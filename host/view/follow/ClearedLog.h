#pragma once

#include "host/view/ClearedAttention.h"

#include <span>

namespace korvo {
class Arena;
}

// The log of attentions that were settled, from which clients that were away learn what became of them.
namespace korvo::host {

class Store;

// The number of the latest entry, also when it is gone already.
Result<std::uint64_t> newestClearing(Store& store);

struct ClearedPage {
    std::span<const ClearedAttention> cleared;
    std::uint64_t next = 0; // up to where a client is that has taken it
    bool complete = true;   // false: the log doesn't reach back to where the client was, or never came so far
    bool more = false;
};

// What follows this entry, at most 256. The texts lie in the arena, but for `host`.
Result<ClearedPage> readClearings(Store& store, std::string_view host, std::uint64_t since, Arena& arena);

} // namespace korvo::host
