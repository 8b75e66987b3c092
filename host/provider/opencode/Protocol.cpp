/*
 * Speaks to an OpenCode server in HTTP requests that open or load a session, send a prompt, abort,
 * change the permission rules and answer what the server asks. Ids are checked before they go into
 * a path; for the agent's own conversation `sessionRequest` sees to that. In the other direction
 * `translate` turns incoming lines into records, with the `State` that `newState` made and in
 * which `beginTurn` counts the prompts.
 */
#include "host/provider/opencode/Protocol.h"

#include "host/provider/AgentLine.h"
#include "host/provider/PermissionPresets.h"
#include "host/provider/QuestionForm.h"
#include "host/provider/opencode/Translator.h"
#include "host/provider/programs/AgentPrompt.h"
#include "host/provider/programs/Greetings.h"

namespace korvo::host::opencode {
namespace {

// The id becomes part of a path.
Outcome checkPathId(std::string_view id)
{
    // A `/`, `.`, `?` or `%` in an id could lead to another path, so ASCII letters, digits, `_`
    // and `-` are all that may occur.
    const auto isSafe = [](char character) {
        return (lowered(character) >= 'a' && lowered(character) <= 'z') || (character >= '0' && character <= '9') ||
               character == '_' || character == '-';
    };
    return std::ranges::all_of(id, isSafe) ? Outcome() : Error::InvalidIdentifier;
}

Result<std::string_view> readPathId(std::string_view stored)
{
    // A stored key may hold an id that is no text; such a one can't name a permission or question
    // in a path.
    const JsonRpcId id = TRY(readRequestKey(stored));
    const auto* const text = std::get_if<std::string_view>(&id);
    if (!text)
        return Error::InvalidIdentifier;
    TRY(checkPathId(*text));
    return *text;
}

// The answers alone, in the order of the questions.
Result<std::string> writeAnswers(const json::Value& payload)
{
    const json::Value questions = TRY(requiredMember(payload, "questions"));
    const json::Value answers = TRY(requiredMember(payload, "answers"));
    // With distinct question ids, equal counts and the lookup of each id below mean that no answer
    // is missing and none is left over.
    if (!questions.isArray() || !answers.isObject() || questions.elements().size() != answers.members().size())
        return Error::IncompleteAnswers;
    // Answers come keyed by question id but are sent by position. For questions q1 and q2 with the
    // answers {"q2": "B", "q1": ["A", "C"]}, the array written is [["A", "C"], ["B"]].
    std::vector<json::Value> ordered;
    for (const json::Value& question : questions.elements()) {
        ordered.push_back(TRY(requiredMember(answers, TRY(requiredStringMember(question, "id")))));
        // Checked here because the lambda that writes has no way to return an error.
        if (!ordered.back().isArray() && !ordered.back().string())
            return Error::InvalidInput;
    }
    return writeSentObject([&](json::Writer& writer) {
        writer.key("answers").beginArray();
        for (const json::Value& answer : ordered) {
            if (answer.isArray())
                writer.value(answer);
            else
                writer.beginArray().value(answer).endArray(); // several choices are one text by then
        }
        writer.endArray();
    });
}

// Adds a member to an object that the caller must have begun. A mode without rules gives an empty
// array.
void writeRules(json::Writer& writer, std::string_view mode)
{
    writer.key("permission").beginArray();
    for (const OpenCodePermissionRule& rule : openCodeRules(mode))
        writer.beginObject()
            .member("permission", rule.permission)
            .member("pattern", rule.pattern)
            .member("action", rule.action)
            .endObject();
    writer.endArray();
}

// To the session's conversation.
Result<std::string> sessionRequest(const AgentAddress& agent, std::string_view method, std::string_view what,
                                   std::string_view id, std::optional<std::string_view> body = {})
{
    // The conversation goes into the path as it stands, so it's checked first. For the
    // conversation `ses_1`, a `what` of `/abort` gives `/session/ses_1/abort`, and an empty one
    // addresses the session itself.
    TRY(checkSentId(agent.conversation));
    TRY(checkPathId(agent.conversation));
    return openCodeRequest({.method = method,
                            .path = fmt::format("/session/{}{}", agent.conversation, what),
                            .requestId = id,
                            .folder = agent.project,
                            .body = body});
}

// Adds no fields to its base: what a conversation needs comes in with each call, as the address or
// the translation state, so one constant instance can serve several.
class Protocol final : public AgentProtocol {
public:
    using AgentProtocol::AgentProtocol;

    Result<LaunchArguments> launchArguments(const HostPlaces&, const AgentLaunch& launch) const override
    {
        // Port 0 lets the system choose a free port, so the real one has to be read from what the
        // server prints.
        LaunchArguments arguments{"serve", "--hostname", "127.0.0.1", "--port", "0"};
        std::ranges::copy(launch.ownArguments, std::back_inserter(arguments));
        return arguments;
    }

    // Its server needs no introduction.
    Result<std::string> greeting(const Opening& opening, const AgentAddress& agent) const override
    {
        // Without a permission the object holds no rules. It's still the body that creates a new
        // session, but resuming then sends none.
        const std::string rules = TRY(writeSentObject([&](json::Writer& writer) {
            if (!agent.permission.empty())
                writeRules(writer, agent.permission);
        }));
        if (!opening.resumes)
            return openCodeRequest({.method = "POST",
                                    .path = "/session",
                                    .requestId = sessionNewId,
                                    .folder = agent.project,
                                    .body = rules});
        // Resuming only asks for the session, unless there is a permission, whose rules then
        // replace the question with a PATCH. Both carry the same request id, so their answers are
        // recognised alike.
        return agent.permission.empty() ? sessionRequest(agent, "GET", "", sessionLoadId)
                                        : sessionRequest(agent, "PATCH", "", sessionLoadId, rules);
    }

    Outcome open(const Opening&, const AgentAddress&, RequestToAgent, const ProviderRecord&,
                 OpeningStep& step) const override
    {
        // The greeting is a single request, so the first call already completes the opening.
        step.isComplete = true;
        return {};
    }

    Result<std::string> prompt(const AgentAddress& agent, const PromptText& prompt) const override
    {
        return say(agent, prompt, false);
    }

    Result<std::string> dataPrompt(const AgentAddress& agent, const PromptText& prompt, RandomSource&) const override
    {
        return say(agent, prompt, true);
    }

    Result<std::string> interrupt(const AgentAddress& agent, std::string_view command) const override
    {
        TRY(checkSentId(command));
        return sessionRequest(agent, "POST", "/abort", fmt::format("korvo-interrupt-{}", command));
    }

    Result<std::string> changePermission(const AgentAddress& agent, std::string_view command,
                                         std::string_view mode) const override
    {
        TRY(checkSentId(command));
        // Must come before writing, or a mode without rules would go out as an empty `permission`
        // array.
        if (openCodeRules(mode).empty())
            return Error::UnsupportedPermissionMode;
        const std::string body = TRY(writeSentObject([&](json::Writer& writer) { writeRules(writer, mode); }));
        return sessionRequest(agent, "PATCH", "", fmt::format("korvo-permission-{}", command), body);
    }

    // `beginTurn` and `translate` take this alternative out with `std::get`, which throws when the
    // state holds another.
    TranslationState newState() const override { return State(); }

    Outcome beginTurn(TranslationState& state, std::string_view) const override
    {
        ++std::get<State>(state).prompts;
        return {};
    }

    Outcome translate(const json::Value& line, const LineContext& context, TranslationState& state, Arena& arena,
                      RecordList& records) const override
    {
        return translateLine(line, context, std::get<State>(state), arena, records);
    }

    Result<std::string> reply(std::string_view project, std::string_view requestId,
                              const RequestReply& reply) const override
    {
        const std::string_view id = TRY(readPathId(requestId));
        // Without the mark, or when it isn't true, the request is answered as a permission.
        const json::Value* const mark = reply.payload.find("korvoOpenCodeQuestion");
        const bool isQuestion = mark && mark->boolean() == true;
        std::string path;
        std::optional<std::string> body;
        if (!isQuestion) {
            path = fmt::format("/permission/{}/reply", id);
            body = TRY(writeSentObject([&](json::Writer& writer) {
                // Allowing says no more than `once`. The text goes along only with a rejection,
                // and only when there is some.
                writer.member("reply", reply.allow ? "once" : "reject");
                if (!reply.allow && !reply.text.empty())
                    writer.member("message", reply.text);
            }));
        } else if (reply.allow) {
            path = fmt::format("/question/{}/reply", id);
            body = TRY(writeAnswers(reply.payload));
        } else {
            // A rejected question is sent without a body.
            path = fmt::format("/question/{}/reject", id);
        }
        // The stored key itself is the request id, while the path has the text that was read from
        // it.
        return openCodeRequest(
            {.method = "POST", .path = path, .requestId = requestId, .folder = project, .body = body});
    }

    bool showsRequest(const json::Value& input) const override
    {
        // Absent or empty `patterns` give false.
        const json::Value* const patterns = input.find("patterns");
        return patterns && !patterns->elements().empty();
    }

    Outcome readQuestion(const json::Value&, const json::Value& question, FormQuestion& into) const override
    {
        into.multiSelect = TRY(readQuestionFlag(question, "multiSelect", false));
        into.allowsOther = TRY(readQuestionFlag(question, "isOther", true));
        return {};
    }

    // Permissions and questions are counted apart.
    bool closes(const ProviderRecord& closing, std::string_view kind, const json::Value&,
                bool sameParent) const override
    {
        // A closing record without a name closes either kind under the same parent. With one,
        // `permission.replied` closes approvals and any other name closes questions.
        const auto asked =
            closing.name == "permission.replied" ? ProviderRecordKind::Approval : ProviderRecordKind::Question;
        return sameParent && (!closing.name || kind == nameOf(asked));
    }

    std::optional<ModeReport> reportedMode(const json::Value& data) const override
    {
        // Data without `permission` gives no report at all, which is different from a report that
        // the rules have changed.
        const json::Value* const rules = data.find("permission");
        if (!rules)
            return std::nullopt;
        return ModeReport{openCodePresetForRules(*rules), rules, "OpenCode holds other rules than the ones chosen."};
    }

private:
    static Result<std::string> say(const AgentAddress& agent, const PromptText& prompt, bool isData);
};

// `prompt` and `dataPrompt` both end here. Text and command are checked before anything is
// written, and the model and variant are left out of the body when the settings have none.
Result<std::string> Protocol::say(const AgentAddress& agent, const PromptText& prompt, bool isData)
{
    TRY(checkSentText(prompt.text));
    TRY(checkSentId(prompt.command));
    const ProviderSettings& settings = agent.settings;
    const std::string body = TRY(writeSentObject([&](json::Writer& writer) {
        if (settings.model)
            writer.key("model")
                .beginObject()
                .member("providerID", settings.providerId.value_or(""))
                .member("modelID", *settings.model)
                .endObject();
        // Among the modes `plan` alone also names an agent, anew with each prompt; the others show
        // only in the session's rules.
        if (agent.permission == "plan")
            writer.member("agent", "plan");
        if (settings.variant)
            writer.member("variant", *settings.variant);
        // The system text goes along with each prompt, since the greeting doesn't give it to the
        // session.
        writer.member("system", agentPrompt).key("parts").beginArray().beginObject();
        writer.member("type", "text").member("text", prompt.text);
        // This member is all that tells a data prompt from an ordinary one.
        if (isData)
            writer.member("synthetic", true);
        writer.endObject().endArray();
    }));
    return sessionRequest(agent, "POST", "/prompt_async", fmt::format("korvo-prompt-{}", prompt.command), body);
}

// `constinit` has it built before any code runs, so no initialiser in another file can meet it
// unfinished.
constinit const Protocol openCode{{.kind = AgentKind::OpenCode,
                                   .name = "OpenCode",
                                   .isServed = true,
                                   .isReviewed = true,
                                   .isServer = true,
                                   .readsFilesItself = true,
                                   .usualPermission = "ask",
                                   .hasThreads = true}};

} // namespace

const AgentProtocol& protocol = openCode;

} // namespace korvo::host::opencode
