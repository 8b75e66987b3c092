#pragma once

#include "host/live/InputDelivery.h"
#include "host/live/input/GrantHold.h"

// Finds out whether a session's agent can be told what a command asks for, and in which words. Nothing is written to
// the agent, and in the store nothing but a grant's decision to hold the input.
//
//     InputDelivery delivery = TRY(deliverPendingCommand(call, session, services));
//     …
//     TRY(recordInput(store, command, delivery)); // input/InputRecords.h, with the command, in its transaction
namespace korvo::host {

struct LiveSession;

struct InputServices {
    Store& store;
    const HostId& host;
    std::string_view stateFolder; // where the files of messages lie
    AskBudget askBudget = budgetsUnmeasured;
};

// For session.message, .answer, .approve, .deny, .interrupt, .permission and .configure. Everything that speaks against
// it is looked at here, in a settled order, except what a message does instead when a turn is open (wait in the queue):
// that is its caller's to decide first, here it is `InputBusy`. `call.detail` says more about some refusals. A
// configuration that only takes note of an earlier one isn't for the agent: see ConfigureAgent.h.
Result<InputDelivery> deliverPendingCommand(Call& call, const LiveSession& session, const InputServices& services);

// Between a prompt and the end of the work on it an agent takes no other prompt.
bool isTurnOpen(const LiveSession& session);

// Whether a setting of an ACP agent is being changed, which would decide what a prompt means.
Result<bool> isBeingConfigured(const LiveSession& session, Store& store);

// A text that the host sends on its own account: the first prompt of a start or resume, a task that waited in the
// queue.
struct HostedPrompt {
    std::string_view command; // that is settled with it
    Method op = Method::SessionMessage;
    std::string_view text;
    bool composed = false; // by the host, not by a person
};
Result<InputDelivery> prepareHostedPrompt(const HostedPrompt& prompt, const LiveSession& session, Moment now);

} // namespace korvo::host
