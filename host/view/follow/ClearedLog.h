#pragma once

#include "core/protocol/AttentionPages.h"

#include <span>

namespace korvo {
class Arena;
class Store;
}

// The log of attentions that were settled, from which clients that were away learn what became of them.
namespace korvo::host {

using namespace protocol;


// The number of the latest entry, also when it is gone already.
Result<std::uint64_t> newestClearing(Store& store);

// What follows this entry, at most 256. The texts lie in the arena, but for `host`.
Result<ClearedList> readClearings(Store& store, std::string_view host, std::uint64_t since, Arena& arena);

} // namespace korvo::host
