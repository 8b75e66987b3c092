#pragma once

#include "base/JsonValue.h"
#include "core/records/provider/ProviderRecord.h"

// Digests that tell whether an agent says something again or something else under the same name. They are stored, so
// they must come out the same for as long as a store lives.
namespace korvo::host {

using RecordDigest = std::array<Byte, 32>;

// Of what a JSON value says: neither the order of members nor the spelling of numbers and strings counts.
RecordDigest jsonDigest(const json::Value& value);

// Of a reply: how it ended, and with what.
Result<RecordDigest> providerOutcomeDigest(const ProviderRecord& reply);

// Of a whole message, or a block of one, of Claude Code: who said what. The line and the turn that brought it don't
// count.
Result<RecordDigest> claudeCompletionDigest(const ProviderRecord& message);

} // namespace korvo::host
