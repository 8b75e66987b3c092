#pragma once

#include "core/protocol/SessionReference.h"
#include "host/live/InputDelivery.h"

#include <span>

namespace korvo {
class Store;
}

// The files that a person attaches to a message.
namespace korvo::host {

// Each must have arrived whole. The errors of host/request/StoredAsset.h.
Result<std::vector<AttachedFile>> findMessageFiles(Store& store, const HostId& host, const SessionReference& target,
                                                   std::span<const std::string_view> ids, std::string_view stateFolder);

// The text for an agent that reads files itself: at its end it says where they lie.
std::string composePromptWithAttachments(std::string_view text, std::span<const AttachedFile> files);

// Keeps what the message looked like, and the files with it. After a crash it may be all that is left of a text that has
// reached the agent.
Outcome attachMessageAssets(Store& store, const core::SessionTarget& target, std::string_view command,
                            std::string_view text, std::span<const AttachedFile> files);

// Once the text stands in the history, or is known not to have arrived. Files keep it with them.
Outcome forgetMessageText(Store& store, std::string_view command);

} // namespace korvo::host
