#pragma once

#include "base/JsonWriter.h"

namespace korvo::core {

// How the commands for a host are written: compact, into the caller's scratch memory, and at most 64 KiB long. Longer
// is `ResponseTooLarge`, a full scratch `OutOfMemory`.
//
//     json::Writer writer(arena, commandOptions);
inline constexpr json::WriteOptions commandOptions{.limit = 65'536, .tooLarge = Error::ResponseTooLarge};

} // namespace korvo::core
