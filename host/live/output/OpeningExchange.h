#pragma once

#include "core/records/provider/ProviderRecord.h"

#include <string>

namespace korvo::host {

struct LiveSession;

// What the agent's answers to the host's first requests lead to.
struct OpeningStep {
    std::string line;        // the next request for the agent; empty when there is none
    bool isComplete = false; // the agent takes prompts from now on
    std::string refusal;     // the agent's own words for why it won't open the conversation
};

// Claude Code is ready once it has answered its greeting (with `initializeId`); an ACP agent then opens or loads its
// conversation, whose id every prompt needs. `ProviderResumeFailed` when the agent refuses, with `refusal` filled in, or
// can't load a conversation.
Outcome continueOpening(const LiveSession& session, std::span<const ProviderRecord> records, OpeningStep& step);

} // namespace korvo::host
