#pragma once

#include <span>
#include <string_view>

namespace korvo::host {

class Texts;

// Serves one state directory until it is told to stop: "korvo-host --state-dir DIR …". Returns the exit status.
int runDaemon(std::span<const std::string_view> words, const Texts& texts);

} // namespace korvo::host
