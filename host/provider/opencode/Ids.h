#pragma once

#include "base/Result.h"
#include "host/provider/opencode/State.h"

// Which messages and parts OpenCode has told of. The 256 that were used last are known.
namespace korvo::host::opencode {

Outcome rememberId(State& state, const Key& key, KnownAs kind); // `InvalidProviderMessage` when it was of another kind
Result<KnownAs> findId(State& state, const Key& key);           // `MissingProviderContext`

// `InvalidProviderMessage` when it's no message.
Result<bool> isAssistants(State& state, std::string_view message);

} // namespace korvo::host::opencode
