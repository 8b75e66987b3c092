#pragma once

#include "tests/testing/RunningHost.h"

namespace korvo::testing {

// All that the app shows of the host's session, as its library makes it of the session's events: a word or two for each
// item, such as "assistant: Hello" or "touch a completed", and nothing for those that tell how things stand.
std::vector<std::string> shownItems(RunningHost& host);

} // namespace korvo::testing
