/*
 * Builds the list of "NAME=value" strings for an agent program from a checked request and the
 * host's own environment. `agentEnvironment` first refuses unsound requests, then gathers the
 * variables in a fixed order: inherited ones, terminal, package, account scope, server password,
 * terminal token, and last the agent's own. Host values come in only by name through
 * `Environment::inherit`, so an unlisted variable stays out. `isInherited` leaves out names that a
 * later step sets itself, as nothing removes duplicates afterwards.
 */
#include "host/process/AgentEnvironment.h"

#include <algorithm>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr std::string_view scopeVariables[] = {"HOME", "CODEX_HOME", "CLAUDE_CONFIG_DIR", "XDG_DATA_HOME"};
constexpr std::string_view agentVariables[] = {"KORVO_AGENT", "KORVO_AGENT_TOKEN", "KORVO_AGENT_SOCKET", "KORVO"};
constexpr std::string_view inherited[] = {
    "HOME", "PATH",    "LANG",            "LC_ALL",        "TERM",          "TMPDIR",
    "USER", "LOGNAME", "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_STATE_HOME"};
constexpr std::size_t longestVariable = 8191;
constexpr std::size_t longestPath = 4096;
// Counted over the finished list, whatever the source of a variable.
constexpr std::size_t mostVariables = 31;

std::string_view nameOf(std::string_view variable)
{
    // Without a "=" `find` gives `npos`, and the whole text counts as the name.
    return variable.substr(0, variable.find('='));
}

template <std::size_t size>
bool isOneOf(std::string_view name, const std::string_view (&names)[size])
{
    return std::ranges::find(names, name) != std::end(names);
}

bool isServerPassword(std::string_view text)
{
    // Upper case digits are refused as well.
    return text.size() == 64 && text.find_first_not_of("0123456789abcdef") == std::string_view::npos;
}

bool isTerminalToken(std::string_view text)
{
    return text.size() >= 22 && text.size() <= 64 &&
           text.find_first_not_of("0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz_-") ==
               std::string_view::npos;
}

bool isSound(const HomeScope& scope)
{
    // A separate secure storage goes with "CLAUDE_CONFIG_DIR" only; with any other variable it
    // makes the scope unsound.
    return isOneOf(scope.variable, scopeVariables) && scope.folder.starts_with('/') &&
           scope.folder.size() <= longestPath &&
           (scope.secureStorage.empty() || scope.variable == "CLAUDE_CONFIG_DIR");
}

bool isSound(const AgentEnvironment& wanted)
{
    // Empty password and token mean that none is wanted. A token needs both a terminal connection
    // and no scope.
    return (!wanted.scope || isSound(*wanted.scope)) && wanted.packageRoot.size() <= 1024 &&
           (wanted.serverPassword.empty() || isServerPassword(wanted.serverPassword)) &&
           (wanted.terminalToken.empty() ||
            (isTerminalToken(wanted.terminalToken) && wanted.connection == Connection::terminal && !wanted.scope)) &&
           wanted.agentVariables.size() <= std::size(agentVariables) &&
           std::ranges::all_of(wanted.agentVariables, [](const std::string& variable) {
               // The check for "=" isn't redundant: a bare "KORVO" has an allowed name according
               // to `nameOf`, but is no assignment.
               return isOneOf(nameOf(variable), agentVariables) && variable.contains('=') &&
                      variable.size() <= longestVariable;
           });
}

class Environment {
public:
    // Keeps only a view, so the host's strings must outlive this object.
    explicit Environment(std::span<const std::string> host) : host_(host) {}

    void set(std::string_view name, std::string_view value) { variables_.push_back(fmt::format("{}={}", name, value)); }

    // Takes the host's own value, if it has one.
    void inherit(std::string_view name)
    {
        // The first match wins if the host has a name twice.
        const auto found = std::ranges::find(host_, name, nameOf);
        // The names are equal already, so a longer text must go on with "=". "LC_ALL=" is thus
        // inherited with its empty value, while a bare "LC_ALL" is skipped.
        if (found != host_.end() && found->size() > name.size())
            variables_.push_back(*found);
    }

    std::vector<std::string>& variables() { return variables_; }

private:
    std::span<const std::string> host_;
    std::vector<std::string> variables_;
};

bool isInherited(std::string_view name, const AgentEnvironment& wanted)
{
    // A terminal gets a "TERM" of its own later; inheriting it too would list it twice.
    if (name == "TERM" && wanted.connection == Connection::terminal)
        return false;
    if (!wanted.scope)
        return true;
    // A "HOME" scope keeps just "PATH" and "LANG", so folders such as "XDG_CONFIG_HOME" can't lead
    // back to the user's own. Other scopes lose only the variable they replace.
    return wanted.scope->variable == "HOME" ? name == "PATH" || name == "LANG" : name != wanted.scope->variable;
}

void addScope(const HomeScope& scope, bool confined, Environment& environment)
{
    // "TMPDIR" can't be there twice, since a "HOME" scope doesn't inherit it. For other scopes
    // `confined` changes nothing here.
    if (scope.variable == "HOME" && confined) {
        environment.set("TMPDIR", scope.folder);
        environment.set("CLAUDE_CODE_TMPDIR", scope.folder);
    }
    environment.set(scope.variable, scope.folder);
    if (!scope.secureStorage.empty())
        environment.set("CLAUDE_SECURESTORAGE_CONFIG_DIR", scope.secureStorage);
    if (scope.keepDisplay) {
        environment.inherit("DISPLAY");
        environment.inherit("WAYLAND_DISPLAY");
    }
    // Either flag is enough for the session bus, and `keepDisplay` brings it along.
    if (scope.keepDisplay || scope.keepSessionBus) {
        environment.inherit("DBUS_SESSION_BUS_ADDRESS");
        environment.inherit("XDG_RUNTIME_DIR");
    }
}

} // namespace

Result<std::vector<std::string>> agentEnvironment(const AgentEnvironment& wanted, std::span<const std::string> host)
{
    if (!isSound(wanted))
        return Error::InvalidArgument;

    // The order of the steps from here on is the order in the result.
    Environment environment(host);
    for (const std::string_view name : inherited)
        if (isInherited(name, wanted))
            environment.inherit(name);
    if (wanted.connection == Connection::terminal) {
        environment.set("TERM", "xterm-256color");
        environment.set("COLORTERM", "truecolor");
    }
    if (!wanted.packageRoot.empty()) {
        environment.set("CODEX_MANAGED_PACKAGE_ROOT", wanted.packageRoot);
        const bool byBun = wanted.packageRoot.contains("/.bun/install/global/");
        // One of the two names is set, never both, by where the package lies.
        environment.set(byBun ? "CODEX_MANAGED_BY_BUN" : "CODEX_MANAGED_BY_NPM", "1");
    }
    if (wanted.scope)
        addScope(*wanted.scope, wanted.confined, environment);
    if (!wanted.serverPassword.empty()) {
        environment.set("OPENCODE_SERVER_PASSWORD", wanted.serverPassword);
        environment.set("OPENCODE_SERVER_USERNAME", "opencode");
    }
    if (!wanted.terminalToken.empty())
        environment.set("OSC7577_TOKEN", wanted.terminalToken);
    std::ranges::copy(wanted.agentVariables, std::back_inserter(environment.variables()));
    if (environment.variables().size() > mostVariables)
        return Error::InvalidArgument;
    // `variables()` returns a reference, so without the move the whole list would be copied.
    return std::move(environment.variables());
}

std::vector<std::string> ownEnvironment()
{
    std::vector<std::string> environment;
    // `environ` ends with a null pointer. The strings are copied, so the result doesn't change
    // with the environment afterwards.
    for (char** variable = environ; *variable; ++variable)
        environment.emplace_back(*variable);
    return environment;
}

} // namespace korvo::host
