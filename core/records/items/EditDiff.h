#pragma once

#include "core/records/items/LimitedText.h"

namespace korvo::core {

// The hunk that turns one text into another, in the unified form with up to three lines around it. Nothing for equal
// texts. Takes no memory but the result's, however long the texts.
void appendHunk(LimitedText& diff, std::string_view before, std::string_view after);

} // namespace korvo::core
