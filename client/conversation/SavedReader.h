#pragma once

#include "client/conversation/ConversationState.h"
#include "client/observe/Task.h"

// Reads conversations from what this computer has saved. Other tasks of the thread wait some 3 ms for it at most,
// however long the conversation.
namespace korvo {

class SavedConversations;

// Everything up to this event that isn't in the state yet.
Task<> readSaved(ConversationState& state, SavedConversations& saved, std::uint64_t through);

// The end of it alone, to look at while the rest is read. It begins with a turn, so that its items have the same ids
// and texts later on.
Task<ConversationSnapshotPointer> readPreview(core::SessionTarget target, SavedConversations& saved);

} // namespace korvo
