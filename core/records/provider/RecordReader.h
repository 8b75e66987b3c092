#pragma once

#include "core/records/provider/ProviderRecord.h"

// The strict reading of one record line: everything that the host writes passes, everything else is refused by name.
// The host checks each line with it before storing it, so that no client ever meets one that it can't read.
namespace korvo::core {

constexpr std::size_t maximumRecordLine = 2'097'152;
constexpr std::size_t maximumRecordNesting = 32;

// Texts point into the line or into the arena. `data` is kept as its text and checked, but not built.
//
// `RecordLimit` (empty or too long), `InvalidUtf8`, `NestingLimit`, `InvalidRequest` (a bracket closed that never
// opened), `SyntaxError`, `UnexpectedEndOfInput`, `DuplicateField`, `InvalidRecord`, `UnsupportedVersion`, for the
// notice `InvalidProviderField`, `MissingProviderField` and `UnsupportedProviderVariant`, and `OutOfMemory`.
Result<ProviderRecord> readProviderRecord(std::string_view line, Arena& arena);

// One JSON value as a record's `data` may have it, and nothing else: the same limits and errors.
Outcome checkRecordData(std::string_view json, Arena& arena);

// Whether a line that was refused is at least one JSON object from end to end, and not a piece cut out of one.
bool isWholeObject(std::string_view line, Arena& arena);

} // namespace korvo::core
