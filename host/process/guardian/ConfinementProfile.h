#pragma once

#include "base/Result.h"

#include <optional>
#include <string>
#include <vector>

// What a walled-in program may reach, as one list of rules. Later rules go over earlier ones, and what no rule names
// isn't there.
namespace korvo::host {

struct WallRule {
    enum class Access { hidden, readable, writable, link } access;
    std::string path;
    std::string target = {}; // of a link
    friend bool operator==(const WallRule&, const WallRule&) = default;
};

struct ConfinementSpec {
    std::string root;                   // the host's state directory
    std::optional<std::string> project; // to work in
    std::string home;                   // the program's own, right inside `root`
    std::vector<std::string> readable;  // what the program itself consists of
    std::optional<std::string> sessionId; // none for a program that is only looked at, which gets no network either
    std::optional<std::string> credentialId;
    bool projectReadOnly = false;
    std::string personHome = {}; // where keyrings and what starts by itself lie, which stay hidden in every project
};

Result<std::vector<WallRule>> buildConfinementProfile(const ConfinementSpec& spec); // `UnrepresentablePath`

// An absolute path of at most 1,024 bytes in its plainest form, without quotes, backslashes and control characters.
bool isProfileSafePath(std::string_view path);

// Whether who can reach `path` could reach the host's own state, or what lies beside it. Only practice folders and
// workspaces in the state directory are for agents.
bool touchesHostState(std::string_view path, std::string_view stateDirectory);

} // namespace korvo::host
