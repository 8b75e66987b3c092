#pragma once

#include <string>
#include <string_view>

namespace korvo::content {

std::string codeLabel(std::string_view language);       // "TypeScript", "Terminal"
std::string spokenCodeLabel(std::string_view language); // "TypeScript code"

} // namespace korvo::content
