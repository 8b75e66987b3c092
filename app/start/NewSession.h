#pragma once

#include "client/host/HostCommands.h"
#include "client/observe/Property.h"
#include "core/protocol/Catalogue.h"
#include "services/sessions/SessionEntry.h"

namespace korvo {

// An agent that a session can be started with.
struct AgentChoice {
    std::string id; // "practice" is the one that needs no account
    std::string name;
    bool isInstalled = true;

    bool operator==(const AgentChoice&) const = default;

    using Shown = Members<&AgentChoice::id, &AgentChoice::name, &AgentChoice::isInstalled>;
};

struct FolderChoice {
    std::string id; // its path
    std::string name;

    bool operator==(const FolderChoice&) const = default;

    using Shown = Members<&FolderChoice::id, &FolderChoice::name>;
};

// What the person wants done, by whom and where. It outlives the sheet that shows it, so nothing written is lost.
class NewSession {
public:
    NewSession(std::shared_ptr<HostClient> host, HostCommands& commands,
               std::function<void(std::string session)> started);

    Property<std::string> message;
    Property<std::string> folder;
    Property<std::string, NewSession> agent;
    Property<std::vector<std::shared_ptr<const AgentChoice>>, NewSession> agents;
    Property<std::vector<std::shared_ptr<const FolderChoice>>, NewSession> folders; // used before, the newest first
    Property<bool, NewSession> isStarting;
    Property<std::string, NewSession> notice; // why it didn't start

    bool isPractice() const { return agent() == "practice"; }
    std::string agentName() const;
    std::string folderName() const;
    std::string obstacle() const; // why it can't start yet; empty when it can

    void look(); // for agents that were installed meanwhile
    void choose(std::string id);
    void moveTo(std::string path);
    void start();

    // What is offered as a folder follows from where sessions have run.
    void learnFrom(std::span<const SessionEntryPointer> sessions);

    using Shown =
        Members<&NewSession::message, &NewSession::folder, &NewSession::agent, &NewSession::agents, &NewSession::folders,
                &NewSession::isStarting, &NewSession::notice, &NewSession::isPractice, &NewSession::agentName,
                &NewSession::folderName, &NewSession::obstacle, &NewSession::look, &NewSession::choose, &NewSession::moveTo,
                &NewSession::start>;

private:
    Task<> readCatalogue();
    Task<> run();

    const std::shared_ptr<HostClient> host_;
    HostCommands& commands_;
    const std::function<void(std::string session)> started_;
    std::vector<protocol::OfferedAgent> offered_;
    std::string home_;
    bool hasChosen_ = false;
    Tasks tasks_;
};

} // namespace korvo
