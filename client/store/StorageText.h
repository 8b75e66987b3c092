#pragma once

#include "base/Error.h"

#include <string>

namespace korvo {

// Why saved data couldn't be read or written, in a person's words.
std::string storageText(Error error);

// The same for a session's history.
std::string historyText(Error error);

} // namespace korvo
