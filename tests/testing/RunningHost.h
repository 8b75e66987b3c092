#pragma once

#include "base/testing/Program.h"
#include "base/testing/StandInAgent.h"
#include "base/testing/TemporaryFolder.h"
#include "core/SessionTarget.h"
#include "core/testing/LocalClient.h"

#include <functional>

namespace korvo::testing {

// A real daemon with a state directory of its own, agents that play scripts, and a client. To be stopped, killed and
// started again as often as a test likes; sessions and agents stay.
class RunningHost {
public:
    RunningHost();
    ~RunningHost();

    void serve(std::vector<std::string> options = {}, std::vector<std::string> environment = {});
    void crash(); // as by `kill -9`
    int stop();   // as a service manager does

    Program& daemon() { return *daemon_; }

    // The reply to a request, given by its members: R"("op":"host.status")".
    std::string ask(std::string_view members);

    // Asks until the reply has this part, and returns that reply.
    std::string askUntil(std::string_view members, std::string_view part);

    // The same for the reply to `session.status` and to `session.activity`.
    std::string statusUntil(std::string_view part);
    std::string activityUntil(std::string_view part);

    // All that is stored of the session's run, line by line.
    std::string history();

    // The processes of this host's agents with their guardians: all that have its folder in their command line.
    std::vector<pid_t> agents() const;

    // Starts a session with an agent that speaks ACP and plays the script. It becomes `target`, the session that the
    // calls here speak of. `more` are further members of the request.
    std::string startAcp(std::string_view script, std::string_view more = {});
    std::string startClaude(std::string_view script, std::string_view more = {}); // see `putClaudeCode`
    std::string start(std::string_view members); // the same for any agent: R"("practice":true)"

    // Sends a command to the session, under an id of its own: R"("op":"session.message","data":"Hi")".
    std::string tell(std::string_view members);
    std::string tellAs(std::string_view command, std::string_view members); // under this one

    // What ACP agents say before their first prompt.
    static std::string_view acpOpening();
    static std::string_view acpReopening(); // in a run that goes on with the conversation of the one before

    const std::string& state() const { return state_; }
    const std::string& project() const { return project_; }
    std::string socket() const { return state_ + "/host.sock"; }
    std::string target; // as JSON
    core::SessionTarget session() const; // the same

private:
    std::string newCommand() { return "command-" + std::to_string(++commands_); }

    TemporaryFolder place_;
    const std::string state_ = place_ / "state";
    const std::string project_ = place_ / "project";
    std::unique_ptr<Program> daemon_;
    int commands_ = 0;
    int agents_ = 0;
};

// The environment of a daemon that loads a library of the tests, which looks for its orders where the variable says.
std::vector<std::string> preloading(std::string_view library, std::string_view variable);

// The value of the first member of that name in a JSON text, as it stands there.
std::string memberOf(std::string_view json, std::string_view name);

} // namespace korvo::testing
