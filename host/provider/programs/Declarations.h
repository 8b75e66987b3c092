#pragma once

#include "core/protocol/SessionMembers.h"

#include <string_view>

namespace korvo::host {

using namespace protocol;

// What the host knows about each kind of agent program, as JSON: which version was reviewed and which others may run,
// what its help text and schemas must offer, how it is launched, and for ACP the table of known agents. Empty for
// terminals. ProgramDeclaration.h reads it.
std::string_view launchDeclaration(ProviderKind kind);

} // namespace korvo::host
