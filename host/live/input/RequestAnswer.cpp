/*
 * Turns a person's approval, denial or answer into the line that the agent reads and the record of
 * who decided. checkStillOpen tells whether a request was already settled and fills the call's
 * detail if so. answerAgentRequest loads the stored request and lets RequestAnswer check the
 * decision and build both texts. What goes back to the agent is based on the input kept in the
 * store, not on a copy from the caller. The delivery is filled in only after everything has
 * succeeded.
 */
#include "host/live/input/RequestAnswer.h"

#include "base/Text.h"
#include "core/protocol/HostRequest.h"
#include "host/ingest/requests/ApprovalResolution.h"
#include "host/ingest/requests/ReadableInputs.h"
#include "host/live/LiveSession.h"
#include "host/live/input/DecisionChecks.h"
#include "host/live/input/QuestionAnswers.h"
#include "host/provider/Members.h"
#include "host/request/Requester.h"
#include "host/request/TrustedDevices.h"

namespace korvo::host {
namespace {

constexpr std::size_t longestDeviceName = 256;

// A decision, what the agent reads of it, and what is written of whoever made it.
struct Decided {
    std::string line;
    std::string resolution;
};

// Holds nothing but references, so it must not outlive the call, the session or the stored
// request. answerAgentRequest uses it as a temporary within one statement.
class RequestAnswer {
public:
    RequestAnswer(Call& call, const LiveSession& session, Store& store, const StoredRequest& stored)
        : call_(call), request_(call.request), session_(session), store_(store), stored_(stored)
    {
    }

    Result<Decided> decide()
    {
        const bool approves = request_.op == Method::SessionApprove;
        // Runs before the check of the kind, so a decision from outside the conversation can be
        // refused before anything else is looked at. A denial and an answer both count as not
        // approving.
        if (isFromOutside())
            TRY(checkOutsideDecision(stored_, approves, request_.shown));
        TRY(checkKind());
        if (request_.op == Method::SessionAnswer)
            return answer();
        return approves ? approve() : deny();
    }

private:
    // A request that names no surface is treated like one from the conversation.
    bool isFromOutside() const { return request_.surface && *request_.surface != SurfaceKind::Conversation; }

    // A question can be turned down, but not approved.
    Outcome checkKind()
    {
        if (stored_.kind != "question" && stored_.kind != "approval")
            return Error::CorruptStorage;
        const bool isQuestion = stored_.kind == "question";
        // The one operation that doesn't fit the kind: approving a question or answering an
        // approval. Denying fits both, so it always passes.
        const Method misplaced = isQuestion ? Method::SessionApprove : Method::SessionAnswer;
        if (request_.op != misplaced)
            return {};
        // Cleared first, so that the error carries only the id and the kind set here.
        call_.detail = {};
        call_.detail.request = *request_.providerRequestId;
        call_.detail.kind = stored_.kind;
        return isQuestion ? Error::QuestionNeedsAnswer : Error::ApprovalNeedsDecision;
    }

    Result<Decided> approve()
    {
        // The store is asked about the inputs only if the request can be approved somewhere.
        // Approving needs details that a person could read; denying has no such condition.
        if (stored_.approvable == Approvable::Nowhere ||
            !TRY(isInputReadable(store_, session_.slot.target, *request_.providerRequestId)))
            return Error::ApprovalDetailsUnavailable;
        TRY(checkConfirmationWord(stored_, request_.confirm));
        if (request_.forSession.value_or(false))
            return Error::GrantsNotInThisBuild; // or the person would be asked again after "always"
        const json::Value payload = TRY(json::parse(stored_.input, call_.arena));
        return Decided{TRY(reply({.payload = payload, .allow = true})),
                       TRY(resolve({}, DecidingGrant{"owner", GrantOutcome::Approved, "person approved once"}))};
    }

    Result<Decided> deny()
    {
        // The reason is optional, and an empty one is treated like none.
        const std::string_view reason = request_.data.value_or("");
        if (!isUtf8(reason))
            return Error::InvalidInput;
        const json::Value payload = TRY(json::parse(stored_.input, call_.arena));
        const std::string_view rule = reason.empty() ? "person denied" : reason;
        return Decided{TRY(reply({.text = reason, .payload = payload})),
                       TRY(resolve({}, DecidingGrant{"owner", GrantOutcome::Refused, rule}))};
    }

    Result<Decided> answer()
    {
        const json::Value asked = TRY(json::parse(stored_.input, call_.arena));
        const QuestionForm form = TRY(parseQuestionForm(session_.runtime.kind, asked));
        const auto answers = TRY(checkQuestionAnswers(form, {request_.data, request_.answers}));
        const std::string answered = TRY(writeAnsweredPayload(asked, form, answers));
        // The answered payload was written as text, but a reply takes a parsed value, so it is
        // parsed once more into the call's arena.
        const json::Value payload = TRY(json::parse(answered, call_.arena));
        // The agent gets the real answers, the record only what showAnswers lets through, so a
        // secret is masked there. A question records an answer and no grant, the reverse of
        // approve and deny.
        return Decided{TRY(reply({.payload = payload, .allow = true})), TRY(resolve(showAnswers(form, answers), {}))};
    }

    Result<std::string> reply(const RequestReply& input)
    {
        return session_.runtime.protocol().reply(session_.runtime.project, *request_.providerRequestId, input);
    }

    Result<std::string> resolve(std::optional<std::string> answer, std::optional<DecidingGrant> decision)
    {
        const std::string decider = TRY(deciderElsewhere());
        ApprovalResolution resolution{.answer = answer, .decision = decision};
        // An empty name is the only sign of the person at this computer, so deciderElsewhere must
        // never return one for anybody else.
        resolution.local = decider.empty();
        resolution.automatic = call_.requester.agent.has_value();
        if (!resolution.local)
            resolution.device = decider;
        return writeApprovalResolution(resolution);
    }

    // The device of the person, or the agent that answered another one. Empty for the person at this computer.
    Result<std::string> deciderElsewhere()
    {
        // Comes before the device: if a call has both, the agent is the one recorded.
        if (const auto& agent = call_.requester.agent)
            return "agent " + agent->session.text();
        const auto& device = call_.requester.device;
        if (!device)
            return std::string();
        const TrustedDevice known = TRY(readTrustedDevice(store_, device->generation, hexText(device->key)));
        // A device without a name gets a general one, because an empty string would record the
        // decision as local.
        return std::string(known.name.empty() ? "another device" : utf8Prefix(known.name, longestDeviceName));
    }

    Call& call_;
    const HostRequest& request_;
    const LiveSession& session_;
    Store& store_;
    const StoredRequest& stored_;
};

} // namespace

Outcome checkStillOpen(Call& call, const LiveSession& session, Store& store)
{
    const std::string_view id = call.request.providerRequestId.value_or("");
    if (!checkIdentifier(id))
        return Error::InvalidRequest;
    const auto stored = TRY(readProviderRequest(store, session.slot.target, id));
    // These are left to answerAgentRequest: a pending request can be answered, and an unknown one
    // or a refusal becomes UnknownApproval there.
    if (!stored || stored->kind == "refusal" || stored->state == RequestState::Pending)
        return {};
    call.detail = {};
    call.detail.request = id;
    call.detail.kind = stored->kind == "question" ? "question" : "approval";
    // Pending has already returned, so every state other than Handled is reported as uncertain.
    call.detail.state = stored->state == RequestState::Handled ? "handled" : "uncertain";
    return explainUncertainDecision(store, *stored);
}

Outcome answerAgentRequest(Call& call, const LiveSession& session, Store& store, InputDelivery& delivery)
{
    // The id must be present by now: it is read without a test here and again in RequestAnswer.
    const std::string_view id = *call.request.providerRequestId;
    const auto stored = TRY(readProviderRequest(store, session.slot.target, id));
    if (!stored || stored->kind == "refusal") {
        call.detail = {};
        call.detail.request = id;
        return Error::UnknownApproval;
    }
    // An error leaves here with the delivery untouched, as both of its members are set afterwards.
    Decided decided = TRY(RequestAnswer(call, session, store, *stored).decide());
    delivery.line = std::move(decided.line);
    delivery.request = {std::string(id), std::move(decided.resolution)};
    return {};
}

} // namespace korvo::host
