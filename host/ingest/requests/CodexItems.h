#pragma once

#include "core/SessionTarget.h"
#include "core/records/provider/ProviderRecord.h"

#include <string>

namespace korvo {
class Store;
}

// A Codex agent asks for an approval by naming a command or file edit that it reported before. So the host keeps these,
// and puts into each approval, as `korvoReview`, the item and whether it is all there is to see.
namespace korvo::host {

// Keeps a file edit or command for the approvals that will name it. An approval that waits, and for which another
// version of this edit was reviewed, can't be approved any more. `turn` stands in when the record names none.
Outcome keepCodexItem(Store& store, const core::SessionTarget& session, const ProviderRecord& item,
                      std::string_view turn);

// The approval's data with its review. `accepted` are the records before it that aren't stored yet.
// `InvalidProviderMessage` when the data is no object.
Result<json::Raw> reviewCodexApproval(Store& store, const core::SessionTarget& session, const ProviderRecord& approval,
                                      std::string_view turn, std::span<const ProviderRecord> accepted, Arena& arena);

// The record is the command or file edit that this approval names.
bool sameCodexItem(const ProviderRecord& item, const ProviderRecord& approval);

// A question that a prompt will answer gets an id of the host's own, as there is no reply to send.
std::string followupQuestionId(const core::IncarnationId& run, std::string_view request);

} // namespace korvo::host
