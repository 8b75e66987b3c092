#pragma once

#include "host/request/AccountRecords.h"

#include "base/Result.h"

namespace korvo {
class Arena;
class Store;
}

namespace korvo::host {

// What a provider last said about the tokens that an account has used; empty when it never said anything. `identity` is
// the digest of who the account belongs to, in hexadecimal. The texts lie in the arena.
Result<TokenHistoryReply> readTokenUsageHistory(Store& store, std::string_view account, std::string_view identity,
                                                Arena& arena);

// The day itself when it is one, as in "2024-02-29"; else `InvalidTokenUsage`.
Result<std::string_view> checkUsageDay(std::string_view day);

} // namespace korvo::host
