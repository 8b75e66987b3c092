#pragma once

#include <string>
#include <string_view>

namespace korvo::host {

// What an agent program wrote, fit to be shown to people: no control sequences, no empty lines, valid UTF-8, and of a
// long text the end, which says what went wrong: at most eight lines and 1,024 bytes.
std::string sanitizeProviderText(std::string_view text);

} // namespace korvo::host
