#pragma once

#include "host/provider/Translation.h"
#include "host/provider/claude/Words.h"

namespace korvo::host::claude {

inline constexpr std::string_view unmappedName = "provider_state_unmapped";

// A line by itself, whatever came before it. Streamed pieces aren't read here (Stream.h), and a line is either read
// whole or refused; `records` then holds what must not be used.
Outcome readLine(const json::Value& line, std::optional<LineType> type, std::string_view nativeSession, Arena& arena,
                 RecordList& records);

} // namespace korvo::host::claude
