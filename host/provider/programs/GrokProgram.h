#pragma once

#include "base/Result.h"
#include "core/protocol/SessionMembers.h"
#include "host/provider/programs/ProgramPath.h"

#include <string>
#include <string_view>

// Grok can't be started until it is known to ask before every tool use, under whatever name a person points at it.
namespace korvo::host {

using namespace protocol;

struct ProgramIdentity;

// By the form of the path alone.
bool isGrokExecutablePath(std::string_view path);

// Whether the entry `name` of a folder leads to this very file.
bool programIdentityMatches(const ProgramIdentity& expected, std::string_view folder, std::string_view name);

// `GrokNotQualified` for grok itself and for every path that leads to an installed grok.
Outcome refuseGrok(ProviderKind kind, const std::string& executable, const ProgramPlaces& places);

} // namespace korvo::host
