/*
 * Speaks for Codex behind the AgentProtocol interface, turning the host's calls into JSON-RPC
 * lines and the agent's lines into records. A session opens in steps: the greeting asks to
 * initialize, and open() picks the next line from whichever request was just answered, until
 * nothing is left to ask. After that prompts, interrupts and replies each give text to send, while
 * beginTurn and translate work on the State that the caller keeps. The one Protocol object is
 * constant and holds nothing of a session.
 */
#include "host/provider/codex/Protocol.h"

#include "host/process/Confinement.h"
#include "host/provider/AgentLine.h"
#include "host/provider/PermissionPresets.h"
#include "host/provider/QuestionForm.h"
#include "host/provider/Refusal.h"
#include "host/provider/codex/Questions.h"
#include "host/provider/codex/Requests.h"
#include "host/provider/codex/Translator.h"
#include "host/provider/codex/Turns.h"
#include "host/provider/programs/Greetings.h"

namespace korvo::host::codex {
namespace {

// The request's own id is written back, since that is how JSON-RPC matches an answer to its
// request.
Result<std::string> decide(const JsonRpcId& id, bool allow)
{
    return writeSentLine([&](json::Writer& writer) {
        writeRequestId(writer, id);
        writer.key("result").beginObject().member("decision", allow ? "accept" : "decline").endObject();
    });
}

// One answer that isn't text fails them all, so a reply is never sent with some left out. An empty
// object passes and gives an empty span.
Result<std::span<const json::Member>> readAnswers(const json::Value& payload)
{
    const json::Value given = TRY(requiredMember(payload, "answers"));
    if (!given.isObject())
        return Error::InvalidInput;
    const auto isText = [](const json::Member& answer) { return answer.value.string().has_value(); };
    if (!std::ranges::all_of(given.members(), isText))
        return Error::InvalidProviderField;
    return given.members();
}

class Protocol final : public AgentProtocol {
public:
    using AgentProtocol::AgentProtocol;

    Result<LaunchArguments> launchArguments(const HostPlaces& host, const AgentLaunch& launch) const override
    {
        // The subcommand has to stay first. The launch's own arguments come after those that the
        // host adds for MCP.
        LaunchArguments arguments{"app-server"};
        std::ranges::move(codexMcpArguments(host), std::back_inserter(arguments));
        std::ranges::copy(launch.ownArguments, std::back_inserter(arguments));
        return arguments;
    }

    Result<std::string> greeting(const Opening&, const AgentAddress&) const override
    {
        return codexInitializeRequest(initializeId);
    }

    Outcome open(const Opening& opening, const AgentAddress& agent, RequestToAgent answered, const ProviderRecord&,
                 OpeningStep& step) const override
    {
        // The order is initialize, skills, thread. The notice and the skills request go out
        // together once initialize is answered, and the thread is asked for only when the skills
        // are answered. The answer to any other request completes the opening and leaves
        // `step.line` alone.
        if (answered == RequestToAgent::Initialize)
            step.line = initializedNotice() + TRY(skillsRequest(opening.skills));
        else if (answered == RequestToAgent::SkillsRoots)
            step.line = TRY(threadRequest(agent, opening.resumes));
        else
            step.isComplete = true;
        return {};
    }

    Result<std::string> prompt(const AgentAddress& agent, const PromptText& prompt) const override
    {
        return turnRequest(agent, prompt, false);
    }

    Result<std::string> dataPrompt(const AgentAddress& agent, const PromptText& prompt, RandomSource&) const override
    {
        // The flag is the only difference from prompt(); the random source isn't needed here.
        return turnRequest(agent, prompt, true);
    }

    Result<std::string> interrupt(const AgentAddress& agent, std::string_view command) const override
    {
        return interruptRequests(agent, command);
    }

    Result<std::string> changePermission(const AgentAddress&, std::string_view, std::string_view) const override
    {
        // Succeeds with empty text, so there is no line to send for a change of permission.
        return std::string();
    }

    // The methods below take a State out of the variant with std::get, which throws if it holds
    // another type, so a session's state must start from this one.
    TranslationState newState() const override { return State(); }

    Outcome beginTurn(TranslationState& state, std::string_view command) const override
    {
        return beginOwnTurn(std::get<State>(state), command);
    }

    Outcome translate(const json::Value& line, const LineContext& context, TranslationState& state, Arena& arena,
                      RecordList& records) const override
    {
        return translateLine(line, context, std::get<State>(state), arena, records);
    }

    // It may have begun the turn then, or ended it.
    bool mayPassOver(Error error, const TranslationState& state) const override
    {
        // Only these two errors, and only while the own turn is pending, may be passed over; at
        // any other stage they stay errors.
        return std::get<State>(state).own.stage == TurnStage::Pending &&
               (error == Error::ProviderTurnMismatch || error == Error::NoActiveTurn);
    }

    const json::Value* requestId(const LineHead& line) const override { return jsonRpcRequestId(line); }

    void writeRefusal(json::Writer& writer, const json::Value& requestId, Error reason,
                      std::string_view text) const override
    {
        writeJsonRpcRefusal(writer, requestId, reason, text);
    }

    Result<std::string> reply(std::string_view, std::string_view requestId, const RequestReply& reply) const override
    {
        // A payload without the mode member belongs to an approval, which needs just a yes or no.
        // With it, the reply is for a question form.
        if (!reply.payload.find(questionModeMember))
            return decide(TRY(readRequestKey(requestId)), reply.allow);
        if (TRY(readQuestionMode(reply.payload)) == QuestionMode::Followup)
            return Error::InvalidProviderQuestion;
        std::span<const json::Member> answers;
        // When the person declines, the answers aren't read, and the agent gets an empty `answers`
        // object instead of an error.
        if (reply.allow)
            answers = TRY(readAnswers(reply.payload));
        // Parsed before writing starts, so a bad id returns an error and no half-made line.
        const JsonRpcId id = TRY(readRequestKey(requestId));
        return writeSentLine([&](json::Writer& writer) {
            writeRequestId(writer, id);
            writer.key("result").beginObject().key("answers").beginObject();
            // An answer "Yes" to "q1" becomes {"q1":{"answers":["Yes"]}}, as each question takes a
            // list, here of one.
            for (const auto& [question, answer] : answers)
                writer.key(question).beginObject().key("answers").beginArray().value(answer).endArray().endObject();
            writer.endObject().endObject();
        });
    }

    // The host's own review says whether all of it is there.
    bool showsRequest(const json::Value& input) const override
    {
        const json::Value* const review = input.find("korvoReview");
        const json::Value* const complete = review ? review->find("complete") : nullptr;
        // A missing review, a missing member or a value that isn't a boolean all count as not
        // complete.
        return complete && complete->boolean() == true;
    }

    Outcome readQuestion(const json::Value& form, const json::Value& question, FormQuestion& into) const override
    {
        const QuestionMode mode = TRY(readQuestionMode(form));
        into.isSecret = TRY(readQuestionFlag(question, "isSecret", false));
        // A question without options could not be answered at all unless free text is allowed. In
        // a follow-up the first test settles it, so `isOther` isn't even read.
        into.allowsOther = mode == QuestionMode::Followup || TRY(readQuestionFlag(question, "isOther", false)) ||
                           !optionalMember(question, "options");
        return {};
    }

    // The session's own thread isn't named apart.
    bool closes(const ProviderRecord& closing, std::string_view, const json::Value& input,
                bool sameParent) const override
    {
        const json::Value* const thread = input.find("threadId");
        // With a threadId in the input, that alone decides, and `sameParent` matters only without
        // one. A closing record that names no thread stands for the session's own, whose id is the
        // session's.
        return thread ? thread->string() == closing.nativeThread.value_or(closing.sessionId) : sameParent;
    }

    std::optional<ModeReport> reportedMode(const json::Value& data) const override
    {
        const json::Value* const policy = data.find("approvalPolicy");
        const json::Value* const sandbox = data.find("sandbox");
        // Both members are needed to name a preset. Under the host's own confinement, what Codex
        // says of its sandbox tells nothing about the mode chosen.
        if (!policy || !sandbox || isSessionConfined()) // then the sandbox is the host's
            return std::nullopt;
        // A policy that isn't a string goes in as empty text; the report still carries the value
        // as it came.
        return ModeReport{codexPresetFor(policy->string().value_or(""), textIn(*sandbox, "type"),
                                         textIn(data, "approvalsReviewer")),
                          policy,
                          "Codex reports another policy than the one chosen (its managed settings may override it)."};
    }
};

// Initialized at compile time, so code that runs while other files set up their globals can
// already use it.
constinit const Protocol codex{{.kind = AgentKind::Codex,
                                .name = "Codex",
                                .isServed = true,
                                .isReviewed = true,
                                .readsFilesItself = true,
                                .namesItsTurns = true,
                                .hasThreads = true,
                                .approvesNamedItems = true,
                                .answersOnce = true}};

} // namespace

// Gives the rest of the program the interface only, as the class itself stays in the unnamed
// namespace.
const AgentProtocol& protocol = codex;

} // namespace korvo::host::codex
