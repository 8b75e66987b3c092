#pragma once

#include "host/live/SessionControl.h"
#include "host/live/delivery/NewMessages.h"
#include "host/live/delivery/OutcomeReplies.h"
#include "host/request/CommandJournal.h"

namespace korvo::host {

struct GrantVerdict;
struct InputServices;
struct LiveServices;
struct LiveSession;

// What clients do to running sessions: they talk to the agent, answer it, interrupt and stop it. Each command is in the
// store before anything of it leaves; its client hears what became of it, after three seconds at the latest.
//
//     for (const Method method : SessionCommands::methods)
//         on.serve(method, [this](Call& call) { return sessionCommands_->serve(call); });
class SessionCommands {
public:
    static constexpr std::array methods = {
        Method::SessionMessage,   Method::SessionAnswer,     Method::SessionApprove, Method::SessionDeny,
        Method::SessionInterrupt, Method::SessionPermission, Method::SessionConfigure, Method::SessionStop,
        Method::SessionKill,      Method::SessionUnqueue,    Method::AttentionHandled,
        Method::SessionInput,     Method::SessionResize,
    };

    // All of it outlives this.
    struct Services {
        LiveSessions& sessions;
        CommandJournal& commands;
        Answers& answers;
        std::string stateFolder;
    };
    explicit SessionCommands(Services services);

    // The same command may come again at any time, on any connection: it gets the answer of the first.
    Result<Answer> serve(Call& call);

    // For `LiveServices::clientsWait`: messages that are about to be stored.
    bool hasWaiting() const { return messages_.hasWaiting(); }

    // Whether the command has been taken on, but isn't in the store yet.
    bool isUnderWay(std::string_view command) const { return messages_.find(command).has_value(); }

    // To be called for `LiveServices::commandSettled`.
    void settled(std::string_view command) { replies_.settled(command); }

private:
    Result<Answer> run(Call& call, NewCommand& command);
    Result<Answer> message(Call& call, const NewCommand& command, LiveSession& session);
    Result<Answer> messageFromAgent(Call& call, NewCommand& command, const GrantVerdict& verdict);
    Result<Answer> enqueue(Call& call, const NewCommand& command, LiveSession& session);
    Result<Answer> withdraw(Call& call, const NewCommand& command);
    Result<Answer> putAside(Call& call, const NewCommand& command);
    Result<Answer> tell(Call& call, const NewCommand& command, LiveSession& session);
    Result<Answer> interruptWaiting(Call& call, const NewCommand& command, LiveSession& session);
    Result<Answer> takeNote(Call& call, const NewCommand& command, LiveSession& session);
    Result<Answer> control(Call& call, const NewCommand& command, LiveSession& session);
    Outcome storeControl(Call& call, const NewCommand& command);
    Result<Answer> carryOut(Call& call, const NewCommand& command, const CommandJournal::Effect& effect);
    Result<Answer> carriedOut(const Call& call, std::string_view command);

    LiveServices& live() const;
    InputServices inputServices() const;

    const Services services_;
    OutcomeReplies replies_;
    NewMessages messages_;
};

} // namespace korvo::host
