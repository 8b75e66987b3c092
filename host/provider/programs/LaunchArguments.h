#pragma once

#include "base/Result.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// The command lines of agent programs. Nothing is started here.
namespace korvo::host {

using LaunchArguments = std::vector<std::string>;

// Where the host itself lies, for agents to find it.
struct HostPlaces {
    std::string stateFolder;
    std::string executable;
    bool offersMcp = true; // `--agent-mcp`
};

std::string assetFolderPath(const HostPlaces& host, std::string_view session); // the session's own
std::string agentPluginPath(const HostPlaces& host);
std::string agentSkillsPath(const HostPlaces& host);

// What Claude Code is told by its host besides the session's own arguments.
struct ClaudeSession {
    std::string_view session; // its id as text
    std::optional<std::string_view> model = {};
    std::optional<std::string_view> effort = {};
    std::optional<std::string_view> permission = {}; // else it asks first
    std::optional<std::string_view> conversation = {}; // to go on with
    std::optional<std::string_view> organization = {}; // the only one that it may be signed in to
    std::optional<std::string_view> promptFile = {}; // written by `writeHomePrompt`
    bool keepsNoPromptSnapshot = false;
};

// All that follows the program's name. `UnsupportedPermissionMode`, `InvalidIdentifier`, `InvalidArgument` when there
// are more than a program can be given.
Result<LaunchArguments> claudeLaunchArguments(const HostPlaces& host, const ClaudeSession& session,
                                              std::span<const std::string> ownArguments);

// Tells Codex of the host's MCP server.
LaunchArguments codexMcpArguments(const HostPlaces& host);

// The arguments with another value for each "--permission-mode" that has one. `UnsupportedPermissionMode` when there is
// one and Claude Code doesn't know the mode.
Result<LaunchArguments> withPermissionMode(LaunchArguments arguments, std::optional<std::string_view> mode);

Result<std::string> claudeResumeFlag(std::string_view conversation); // `InvalidIdentifier`

// Where Codex keeps the sign-in of an account that the host manages. Nothing changes for other accounts, nor for
// commands that have no use for one. `UnsupportedAccountAdapter`.
enum class CodexCredentials : bool { keyring, file };
Result<LaunchArguments> withAccountOverrides(std::string_view adapter, LaunchArguments arguments,
                                             CodexCredentials credentials);

} // namespace korvo::host
