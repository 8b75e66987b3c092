#pragma once

#include "base/Result.h"

#include <span>
#include <string>
#include <string_view>
#include <vector>

// What an agent program finds in its environment. Nothing of the host's own gets there but a few named variables.
namespace korvo::host {

enum class Connection {
    terminal = 0,
    stream = 1, // a socket, with standard error apart
    signIn = 2, // a socket, standard error included
};

// Whose provider account the program works with.
struct HomeScope {
    std::string variable; // "HOME", "CODEX_HOME", "CLAUDE_CONFIG_DIR" or "XDG_DATA_HOME"
    std::string folder;   // its value: the account's folder
    bool keepDisplay = false;
    bool keepSessionBus = false;
    bool holdCredentials = false;    // nobody else may use the account's credentials while the program runs
    std::string secureStorage;       // a folder of its own for them, only with "CLAUDE_CONFIG_DIR"
    bool credentialHelper = false;   // the program gets its credentials through the host
    std::string credentialBroker;    // or from a broker with this profile
};

struct AgentEnvironment {
    Connection connection = Connection::stream;
    const HomeScope* scope = nullptr;
    bool confined = false;
    std::string_view packageRoot;
    std::string_view serverPassword;                // 64 hexadecimal digits
    std::string_view terminalToken;                 // for a terminal without a scope only
    std::span<const std::string> agentVariables;    // "KORVO_AGENT=…" and its like, at most four
};

// "NAME=value" each, in the order in which programs get them. `host` is the host's own environment. `InvalidArgument`.
Result<std::vector<std::string>> agentEnvironment(const AgentEnvironment& wanted, std::span<const std::string> host);

std::vector<std::string> ownEnvironment();

} // namespace korvo::host
