#pragma once

#include "host/live/LiveSessions.h"
#include "host/live/delivery/OutcomeReplies.h"
#include "host/live/start/LaunchFiles.h"
#include "host/process/Workers.h"
#include "host/provider/programs/LaunchArguments.h"
#include "host/request/CompletionTries.h"

#include <list>

namespace korvo::host {

struct AgentVariables;

// "session.start" and "session.resume". The request is judged at once, files and programs are looked at by workers, and
// an agent program that nobody has judged yet is qualified first. Then the agent's process is made, its rows are
// committed, and only after that does the program run. The client hears how it came out, three seconds later at the
// latest; the start goes on also without it.
class SessionStarts {
public:
    // All of it outlives this.
    struct Services {
        LiveSessions& sessions;
        CommandJournal& commands;
        Answers& answers;
        Workers& workers;
        const ExecutablePins& pins;
        HostPlaces places; // of the host itself
        ProgramPlaces programs = ProgramPlaces::ofHost();
    };
    explicit SessionStarts(Services services);

    // The same command may come again at any time, on any connection: it gets the answer of the first.
    Result<Answer> start(Call& call);

    // Not in the store yet, and yet to come.
    bool isUnderWay(std::string_view command) const;

    // To be called for `LiveServices::commandSettled`.
    void settled(std::string_view command) { replies_.settled(command); }

private:
    struct Launch {
        LaunchOrder order;
        LaunchFiles files;
        std::optional<ExecutableVerdict> verdict;
    };
    using Launches = std::list<Launch>;
    struct Judged {
        ProviderKind provider{};
        ExecutableVerdict verdict;
    };

    Outcome prepare(Call& call, const NewCommand& command);
    Outcome look(Launches::iterator launch);
    void filesFound(Launches::iterator launch, LaunchFiles files);
    Outcome qualify(Launches::iterator launch);
    Taken judged(Launches::iterator launch, Result<ExecutableVerdict>& verdict, CompletionTries& tries);
    void begin(Launches::iterator launch);
    Outcome run(Launch& launch);
    std::unique_ptr<LiveSession> newSession(const Launch& launch, Spawned spawned, std::size_t errorPlace) const;
    Outcome commit(Launch& launch, std::unique_ptr<LiveSession> session, const AgentVariables& variables);
    Result<Spawned> spawn(const Launch& launch, const AgentVariables& variables, std::size_t errorPlace);
    Result<std::vector<std::string>> commandLine(const Launch& launch) const;
    void refuse(Launches::iterator launch, Error error, const ErrorDetail& detail = {});
    Launches::const_iterator find(std::string_view command) const;

    LiveServices& live() const { return services_.sessions.services(); }

    const Services services_;
    OutcomeReplies replies_;
    Launches launches_; // that are being prepared
    Judged judgedLast_; // not every kind's verdicts are stored
};

} // namespace korvo::host
