#pragma once

#include "core/SessionTarget.h"

#include <string>
#include <string_view>

namespace korvo {
class Store;
}

namespace korvo::host {

// How the agent's last message in a turn ends: what lists and notices show of what came of it. At most eight lines and
// 1,024 bytes, and nothing when it hasn't said a word. What sub-agents say doesn't count.
Result<std::string> readLastWords(Store& store, const core::SessionTarget& session, std::string_view turn);

} // namespace korvo::host
