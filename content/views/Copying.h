#pragma once

#include <string_view>

namespace korvo::content {

void copyText(std::string_view text);
void offerSelection(std::string_view text); // to the middle mouse button

} // namespace korvo::content
