/*
 * Works out from the agent's answers how its conversation gets opened. A successful greeting from
 * an ACP agent leads to a request that starts or loads a conversation, shaped by the capabilities
 * it named; another successful opening answer completes the opening. The result goes into the
 * caller's `OpeningStep`, and the session itself isn't changed.
 */
#include "host/live/output/OpeningExchange.h"

#include "host/live/LiveSession.h"
#include "host/provider/ProviderText.h"
#include "host/provider/RequestIds.h"
#include "host/provider/acp/Capabilities.h"
#include "host/provider/acp/SessionRequests.h"
#include "host/provider/programs/AgentPrompt.h"

namespace korvo::host {
namespace {

Outcome openConversation(const LiveSession& session, const ProviderRecord& greeted, OpeningStep& step)
{
    Arena arena;
    const json::Value said = TRY(json::parse(greeted.data.text, arena));
    const acp::Capabilities capabilities = TRY(acp::readCapabilities(said));
    const Opening& opening = session.opening;
    acp::SessionStart start{.folder = session.runtime.project,
                            .takesSystemPrompt = capabilities.systemPrompt,
                            .instructions = {},
                            .defaultInstructions = agentPrompt,
                            .hostCommand = {}};
    if (!opening.hostCommand.empty())
        start.hostCommand = opening.hostCommand;
    // A new conversation is asked for whatever the agent says about loading; only resuming depends
    // on that.
    if (!opening.resumes) {
        step.line = TRY(acp::sessionNewRequest(start));
        return {};
    }
    // A missing ability to load gets words of its own and the same error as an agent's refusal.
    // Other errors go up unchanged.
    auto request = acp::sessionLoadRequest(start, session.runtime.conversation, capabilities.loadSession);
    if (!request && request.error() == Error::ResumeUnsupported) {
        step.refusal = "This ACP provider does not support loading a saved session.";
        return Error::ProviderResumeFailed;
    }
    step.line = TRY(std::move(request));
    return {};
}

bool isOpening(RequestToAgent request)
{
    return request == RequestToAgent::Initialize || request == RequestToAgent::SessionNew ||
           request == RequestToAgent::SessionLoad;
}

} // namespace

Outcome continueOpening(const LiveSession& session, std::span<const ProviderRecord> records, OpeningStep& step)
{
    if (session.runtime.isReady)
        return {};
    for (const ProviderRecord& record : records) {
        const RequestToAgent request = classifyRequestId(record.requestId.value_or(""));
        // An answer counts only if its id belongs to an opening request and it isn't itself a
        // request.
        if (!isOpening(request) || !record.controlStatus || *record.controlStatus == ControlStatus::Request)
            continue;
        if (*record.controlStatus != ControlStatus::Success) {
            step.refusal = sanitizeProviderText(record.text.value_or(""));
            return Error::ProviderResumeFailed;
        }
        // For ACP the greeting is only half the way, so this returns the next request and leaves
        // `isComplete` false.
        if (request == RequestToAgent::Initialize && session.runtime.kind == AgentKind::Acp)
            return openConversation(session, record, step);
        step.isComplete = true;
    }
    return {};
}

} // namespace korvo::host
