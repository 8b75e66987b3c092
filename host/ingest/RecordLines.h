#pragma once

#include "base/Arena.h"
#include "core/records/provider/ProviderRecord.h"

// Records as the lines that clients read. One that they refuse would make the whole session unreadable for good, so
// each is read back before it is stored, and a note stands in for one that fails.
namespace korvo::host {

struct RecordLine {
    std::string_view text; // without the line feed
    ProviderRecord record; // as it reads
};

// What is said in place of a record that was too much: what it was and how large.
inline constexpr std::string_view truncatedRecordName = "provider_output_truncated";

// All together, with their line feeds, clients take 2 MiB: the longest give way until the rest fits. The texts lie in
// the arena. `OutOfMemory`.
Result<std::span<RecordLine>> writeRecordLines(std::span<const ProviderRecord> records, Arena& arena);

} // namespace korvo::host
