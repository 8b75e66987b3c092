#pragma once

#include "core/protocol/ReplyChecks.h"

#include <string>
#include <string_view>

// The app reads a reply whole or not at all: one member that it doesn't expect, and the person sees nothing. These say
// why it would refuse one, or nothing when all is well.
namespace korvo::host::testing {

using namespace protocol;

std::string faultOfReply(std::string_view reply); // the members that every reply may have
std::string faultOfStatus(std::string_view reply, const core::SessionTarget& asked);
std::string faultOfSessionList(std::string_view reply, const AskedPage& asked);     // newest first
std::string faultOfSessionOverview(std::string_view reply, const AskedPage& asked); // oldest first
std::string faultOfAttentionOverview(std::string_view reply, const AskedPage& asked);

// A page for those who follow what wants the person, and the reply that lets them begin with a list of sessions.
std::string faultOfAttentionPage(std::string_view page, const AskedPage& asked);
std::string faultOfBootstrap(std::string_view reply, const HostId& host);

std::string faultOfClearedPage(std::string_view reply, std::uint64_t since);

} // namespace korvo::host::testing
