#pragma once

#include "core/protocol/AttentionPages.h"
#include "core/protocol/SessionPages.h"
#include "core/protocol/StatusView.h"

// What must hold within a reply, and between it and what was asked, besides the form of its members. Nothing of a reply
// for which it doesn't is used: `WrongResponse`.
namespace korvo::protocol {

struct AskedPage {
    HostId host;
    std::uint64_t after = 0;
    std::uint64_t revision = 0;                    // of the pages before; 0: any
    std::optional<core::SessionTarget> scope = {}; // of who follows one session alone
};

Outcome checkReply(const StatusView& status, const core::SessionTarget& asked);
Outcome checkReply(const SessionOverview<>& page, const AskedPage& asked);
Outcome checkReply(const SessionList<>& page, const AskedPage& asked);
Outcome checkReply(const AttentionOverview<>& page, const AskedPage& asked);
Outcome checkReply(const AttentionPage& page, const AskedPage& asked);
Outcome checkReply(const ClearedList& page, std::uint64_t since);

} // namespace korvo::protocol
