/*
 * Puts together argument lists for Claude Code and Codex, each entry being one argument. For
 * Claude the declared arguments come first, then the caller's own, then those that follow from the
 * session and the host's places. Settings and the MCP server are passed as JSON text within an
 * argument. For Codex there are separate pieces: one names the MCP server, the other wraps a
 * sign-in command in overrides.
 */
#include "host/provider/programs/LaunchArguments.h"

#include "base/JsonWriter.h"
#include "base/Text.h"
#include "host/provider/programs/AgentPrompt.h"
#include "host/provider/programs/PermissionModes.h"
#include "host/provider/programs/ProgramDeclaration.h"

#include <algorithm>

namespace korvo::host {
namespace {

constexpr std::size_t mostArguments = 79; // besides the program's name
constexpr std::string_view permissionFlag = "--permission-mode";
constexpr std::string_view joinedPermissionFlag = "--permission-mode="; // with its mode in the same argument

std::string assetsPath(const HostPlaces& host, std::string_view entry)
{
    // Slashes at the end are cut: "/s/korvo//" gives "/s/korvo/assets/…". For "/" nothing is
    // found, npos + 1 is 0, and the result is "/assets/…".
    const std::string_view state = host.stateFolder;
    return fmt::format("{}/assets/{}", state.substr(0, state.find_last_not_of('/') + 1), entry);
}

// Writing into a text of our own fails for nothing but memory.
template <class Write>
std::string jsonText(Write write)
{
    std::string text;
    json::Writer writer(text);
    write(writer);
    (void)writer.finish().has_value();
    return text;
}

std::string mcpConfiguration(const HostPlaces& host)
{
    // Gives {"mcpServers":{"korvo":{"type":"stdio","command":"…","args":["agent","mcp"]}}}, with
    // the host's own executable as the command.
    return jsonText([&](json::Writer& writer) {
        writer.beginObject().key("mcpServers").beginObject().key("korvo").beginObject();
        writer.member("type", "stdio").member("command", host.executable).key("args");
        writer.beginArray().value("agent").value("mcp").endArray().endObject().endObject().endObject();
    });
}

std::string organizationSettings(std::string_view organization)
{
    return jsonText([&](json::Writer& writer) {
        writer.beginObject().member("forceLoginMethod", "claudeai");
        writer.member("forceLoginOrgUUID", organization).endObject();
    });
}

} // namespace

std::string assetFolderPath(const HostPlaces& host, std::string_view session)
{
    // The id isn't checked here, so callers must pass one that is fit for a folder name.
    return assetsPath(host, session);
}

std::string agentPluginPath(const HostPlaces& host)
{
    return assetsPath(host, "agent-plugin");
}

std::string agentSkillsPath(const HostPlaces& host)
{
    return agentPluginPath(host) + "/skills";
}

Result<LaunchArguments> claudeLaunchArguments(const HostPlaces& host, const ClaudeSession& session,
                                              std::span<const std::string> ownArguments)
{
    // Exactly 32 hex digits. The id becomes a folder name below, and this keeps slashes and dots
    // out of it.
    if (!readHex(session.session) || session.session.size() != 32)
        return Error::InvalidIdentifier;
    const auto declared = programDeclaration(ProviderKind::Claude)->launchArguments;
    LaunchArguments arguments(declared.begin(), declared.end());
    // The own arguments go in before the mode is set, so that a mode among them is replaced as
    // well. The host's additions follow later and aren't searched.
    std::ranges::copy(ownArguments, std::back_inserter(arguments));
    // The last one counts, and that must not be another than the person has chosen and maybe confirmed.
    arguments = TRY(withPermissionMode(std::move(arguments), session.permission));
    const auto add = [&](auto... words) { (arguments.emplace_back(words), ...); };

    if (session.conversation)
        add(TRY(claudeResumeFlag(*session.conversation)));
    add("--add-dir", assetFolderPath(host, session.session));
    if (session.promptFile) {
        add("--append-system-prompt-file", *session.promptFile);
        // Has an effect only together with a prompt file.
        if (session.keepsNoPromptSnapshot)
            add("--system-prompt-snapshot=off");
    } else {
        add("--append-system-prompt", agentPrompt);
    }
    add("--plugin-dir", agentPluginPath(host));
    if (host.offersMcp)
        add("--mcp-config", mcpConfiguration(host));
    // Joined with "=", so that a value starting with a dash can't be taken for a flag of its own.
    if (session.model)
        add(fmt::format("--model={}", *session.model));
    if (session.effort)
        add(fmt::format("--effort={}", *session.effort));
    if (session.organization)
        add("--settings", organizationSettings(*session.organization));
    // Counted at the end, because the session decides how many are added. The host adds 14 at
    // most, which leaves 65 for the declared and own ones.
    if (arguments.size() > mostArguments)
        return Error::InvalidArgument;
    return arguments;
}

LaunchArguments codexMcpArguments(const HostPlaces& host)
{
    if (!host.offersMcp)
        return {};
    // Written as a JSON string, so that a space or a quote in the path stays inside the value.
    const std::string command = jsonText([&](json::Writer& writer) { writer.value(host.executable); });
    return {"-c",
            "mcp_servers.korvo.command=" + command,
            "-c",
            R"(mcp_servers.korvo.args=["agent","mcp"])",
            "-c",
            R"(mcp_servers.korvo.env_vars=["KORVO_AGENT","KORVO_AGENT_TOKEN","KORVO_AGENT_SOCKET","KORVO"])",
            "-c",
            "mcp_servers.korvo.tool_timeout_sec=900"};
}

Result<LaunchArguments> withPermissionMode(LaunchArguments arguments, std::optional<std::string_view> mode)
{
    if (!mode)
        return arguments;
    // Changes flags that are there and never adds one. With the mode "manual", both
    // "--permission-mode" "x" and "--permission-mode=y" end up as "manual". A flag at the very end
    // without a value stays as it is.
    for (auto each = arguments.begin(); each != arguments.end(); ++each) {
        const bool isJoined = each->starts_with(joinedPermissionFlag);
        if (!isJoined && *each != permissionFlag)
            continue;
        // Checked only once a flag is found, so an unknown mode passes when there is nothing to
        // replace.
        if (!findPermissionMode(ProviderKind::Claude, *mode))
            return Error::UnsupportedPermissionMode;
        if (isJoined)
            *each = fmt::format("{}{}", joinedPermissionFlag, *mode);
        else if (each + 1 != arguments.end())
            *++each = *mode;
    }
    return arguments;
}

Result<std::string> claudeResumeFlag(std::string_view conversation)
{
    // An argument reaches a program as a C string, which a NUL would cut short.
    if (conversation.contains('\0') || !isUtf8(conversation))
        return Error::InvalidIdentifier;
    return fmt::format("--resume={}", conversation);
}

Result<LaunchArguments> withAccountOverrides(std::string_view adapter, LaunchArguments arguments,
                                             CodexCredentials credentials)
{
    if (adapter == "claude-native" || adapter == "groq-api-key")
        return arguments;
    if (adapter != "codex-native")
        return Error::UnsupportedAccountAdapter;
    const LaunchArguments signedIn[] = {{"app-server"}, {"login"}, {"logout"}, {"login", "--device-auth"}};
    // Whole lists are compared, so "login" with any other extra word goes through unchanged.
    if (std::ranges::find(signedIn, arguments) == std::end(signedIn))
        return arguments;
    // The file is used for "app-server" alone; login and logout name the keyring even when
    // `credentials` is `file`.
    const bool inFile = credentials == CodexCredentials::file && arguments == signedIn[0];
    LaunchArguments all{"-c", fmt::format("cli_auth_credentials_store=\"{}\"", inFile ? "file" : "keyring"),
                        "-c", "forced_login_method=\"chatgpt\"",
                        "-c", "model_provider=\"openai\""};
    // The overrides stand before the command: {"login"} becomes seven arguments with "login" as
    // the last.
    std::ranges::move(arguments, std::back_inserter(all));
    return all;
}

} // namespace korvo::host
