#pragma once

#include "core/records/provider/ProviderRecord.h"
#include "host/provider/claude/Words.h"

namespace korvo::host::claude {

// "Bash" is a command, "Edit" and its like edit files, everything else is a tool call.
ProviderRecordKind toolRecordKind(std::string_view tool);

Result<BlockType> readBlockType(const json::Value& block);

// One block of a message, of a known type, as a record. `message` already holds what all blocks of it share, its role
// above all: tools are used by the assistant, and their results come as the user.
Result<ProviderRecord> readContentBlock(const ProviderRecord& message, const json::Value& block);

} // namespace korvo::host::claude
