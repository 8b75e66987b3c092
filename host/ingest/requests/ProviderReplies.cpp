/*
 * Turns a decision about an agent's request into the text that this agent expects.
 * buildProviderRequestReply picks the form by agent: Claude Code, ACP and Codex get one line of
 * JSON, OpenCode a POST request whose path depends on the kind of request. Ids and input are
 * checked before the JSON that uses them is written, so bad ones give an error and no partial
 * reply. refuseProviderRequest builds such a reply for a denial and stores it in the request's
 * row.
 */
#include "host/ingest/requests/ProviderReplies.h"

#include "base/JsonWriter.h"
#include "base/Text.h"
#include "host/ingest/requests/QuestionForm.h"
#include "host/provider/AgentRequests.h"
#include "host/provider/Members.h"
#include "host/provider/programs/Greetings.h"
#include "host/store/Store.h"

#include <charconv>
#include <variant>

namespace korvo::host {
namespace {

// With the newline that line() adds, a reply that fills this limit has 1'048'576 bytes.
constexpr std::size_t longestReply = 1'048'575;

// The row gets a new place: refusals are sent in the order of their rows.
constexpr Sql refuse =
    "UPDATE provider_requests SET rowid=(SELECT MAX(rowid)+1 FROM provider_requests),state='refused',decision=? WHERE "
    "session=? AND incarnation=? AND id=? AND state='pending'";

// The outermost object is opened and closed here, so `write` adds members and closes only what it
// opened itself. It needn't check for errors, as finish() gives the outcome of the whole.
template <class Write>
Result<std::string> jsonText(Write write)
{
    std::string text;
    json::Writer writer(text, {.limit = longestReply});
    writer.beginObject();
    write(writer);
    TRY(writer.endObject().finish());
    return text;
}

template <class Write>
Result<std::string> line(Write write)
{
    return TRY(jsonText(write)) + '\n';
}

Result<std::string_view> checkId(std::string_view id)
{
    if (!isUtf8(id))
        return Error::InvalidIdentifier;
    return checkIdentifier(id);
}

// An id of JSON-RPC, which is stored as "n:7" or "s:abc" (RequestIds.h).
using JsonRpcId = std::variant<std::int64_t, std::string_view>;

// n:7 gives the number 7, and s:abc the text abc. A number has to fill the rest: n:7x stops before
// the end, n: has no digits, and one beyond 64 bits is out of range, so all three are an
// InvalidIdentifier. A text points into `stored`, which must outlive it.
Result<JsonRpcId> readId(std::string_view stored)
{
    if (stored.starts_with("s:"))
        return TRY(checkId(stored.substr(2)));
    std::int64_t number = 0;
    const char* const end = stored.data() + stored.size();
    if (!stored.starts_with("n:") || std::from_chars(stored.data() + 2, end, number) != std::from_chars_result{end, {}})
        return Error::InvalidIdentifier;
    return number;
}

// A number goes out as a number and a text as a text, as a JSON-RPC reply has to repeat the
// request's id, and 7 isn't "7".
void writeId(json::Writer& writer, const JsonRpcId& id)
{
    std::visit([&](auto value) { writer.member("id", value); }, id);
}

// ---- Claude Code ----------------------------------------------------------------------------------------------------

Result<std::string> claudeReply(std::string_view requestId, const ProviderReplyInput& input)
{
    TRY(checkId(requestId));
    // Only an approval sends the payload back, as the tool's input, so a denial passes with any
    // payload.
    if (input.allow && !input.payload.isObject())
        return Error::InvalidToolInput;
    return line([&](json::Writer& writer) {
        writer.member("type", "control_response").key("response").beginObject();
        writer.member("subtype", "success").member("request_id", requestId).key("response").beginObject();
        if (input.allow)
            writer.member("behavior", "allow").member("updatedInput", input.payload);
        else
            writer.member("behavior", "deny")
                .member("message", input.text.empty() ? "Denied by the user." : input.text);
        writer.endObject().endObject();
    });
}

// ---- ACP ------------------------------------------------------------------------------------------------------------

// The first option of the kind that the agent offers.
Result<std::optional<std::string_view>> findOption(const json::Value& payload, std::string_view kind)
{
    const json::Value options = TRY(requiredMember(payload, "options"));
    if (!options.isArray())
        return Error::InvalidPermissionOptions;
    // Options after the first match aren't looked at, but one before it that has no kind is an
    // error.
    for (const json::Value& option : options.elements())
        if (TRY(requiredStringMember(option, "kind")) == kind)
            return TRY(requiredIdentifier(option, "optionId"));
    return std::nullopt;
}

Result<std::string> acpReply(std::string_view requestId, const ProviderReplyInput& input)
{
    const JsonRpcId id = TRY(readId(requestId));
    // An approval without a matching option is an error, while a denial without one goes out as
    // cancelled.
    const auto option = TRY(findOption(input.payload, input.allow ? "allow_once" : "reject_once"));
    if (input.allow && !option)
        return Error::InvalidPermissionOptions;
    return line([&](json::Writer& writer) {
        writer.member("jsonrpc", "2.0");
        writeId(writer, id);
        writer.key("result").beginObject().key("outcome").beginObject();
        if (option)
            writer.member("outcome", "selected").member("optionId", *option);
        else
            writer.member("outcome", "cancelled");
        writer.endObject();
        // The outcome object is closed by now, so the reason stands beside it in the result.
        if (!input.allow && !input.text.empty())
            writer.key("_meta").beginObject().member("sh.quib.korvo/denialReason", input.text).endObject();
        writer.endObject();
    });
}

// ---- Codex ----------------------------------------------------------------------------------------------------------

Result<std::string> codexDecision(std::string_view requestId, bool allow)
{
    const JsonRpcId id = TRY(readId(requestId));
    return line([&](json::Writer& writer) {
        writeId(writer, id);
        writer.key("result").beginObject().member("decision", allow ? "accept" : "decline").endObject();
    });
}

Result<std::string> codexReply(std::string_view requestId, const ProviderReplyInput& input)
{
    // Data without a question mode is an approval, which takes a decision and no answers.
    if (!input.payload.find(questionModeMember))
        return codexDecision(requestId, input.allow);
    if (TRY(readQuestionMode(input.payload)) == QuestionMode::Followup)
        return Error::InvalidProviderQuestion;

    // Stays empty for a denied question, whose result is then {"answers":{}}.
    std::span<const json::Member> answers;
    if (input.allow) {
        const json::Value given = TRY(requiredMember(input.payload, "answers"));
        if (!given.isObject())
            return Error::InvalidInput;
        answers = given.members();
        // The loop below wraps each answer unchecked: {"q":"yes"} becomes
        // {"q":{"answers":["yes"]}}.
        if (!std::ranges::all_of(answers, [](const json::Member& answer) { return answer.value.string().has_value(); }))
            return Error::InvalidProviderField;
    }
    const JsonRpcId id = TRY(readId(requestId));
    return line([&](json::Writer& writer) {
        writeId(writer, id);
        writer.key("result").beginObject().key("answers").beginObject();
        for (const auto& [question, answer] : answers)
            writer.key(question).beginObject().key("answers").beginArray().value(answer).endArray().endObject();
        writer.endObject().endObject();
    });
}

// ---- OpenCode -------------------------------------------------------------------------------------------------------

// The id becomes part of the path.
Result<std::string_view> readPathId(std::string_view stored)
{
    // s:per_1 gives per_1. A number such as n:7 is refused, and so is a text with a slash, a dot
    // or a percent sign, which could change the path.
    const JsonRpcId id = TRY(readId(stored));
    const auto* const text = std::get_if<std::string_view>(&id);
    const auto isSafe = [](char character) {
        return (lowered(character) >= 'a' && lowered(character) <= 'z') || (character >= '0' && character <= '9') ||
               character == '_' || character == '-';
    };
    if (!text || !std::ranges::all_of(*text, isSafe))
        return Error::InvalidIdentifier;
    return *text;
}

// The answers alone, in the order of the questions.
Result<std::string> openCodeAnswers(const json::Value& payload)
{
    const json::Value questions = TRY(requiredMember(payload, "questions"));
    const json::Value answers = TRY(requiredMember(payload, "answers"));
    // Equal counts, together with the lookup of each question's id below, mean that no question
    // lacks its answer and, when the ids are distinct, that no answer is left over.
    if (!questions.isArray() || !answers.isObject() || questions.elements().size() != answers.members().size())
        return Error::IncompleteAnswers;
    std::vector<json::Value> ordered;
    for (const json::Value& question : questions.elements()) {
        ordered.push_back(TRY(requiredMember(answers, TRY(requiredStringMember(question, "id")))));
        if (!ordered.back().isArray())
            return Error::InvalidInput;
    }
    return jsonText([&](json::Writer& writer) {
        // For the questions b and a, the answers {"a":["1"],"b":["2"]} become
        // {"answers":[["2"],["1"]]}.
        writer.key("answers").beginArray();
        for (const json::Value& answer : ordered)
            writer.value(answer);
        writer.endArray();
    });
}

Result<std::string> openCodeReply(std::string_view project, std::string_view requestId, const ProviderReplyInput& input)
{
    const std::string_view id = TRY(readPathId(requestId));
    const json::Value* const mark = input.payload.find("korvoOpenCodeQuestion");
    // A mark that is missing, or isn't a boolean, makes this a permission.
    const bool isQuestion = mark && mark->boolean() == true;

    std::string path;
    std::optional<std::string> body;
    if (!isQuestion) {
        path = fmt::format("/permission/{}/reply", id);
        body = TRY(jsonText([&](json::Writer& writer) {
            writer.member("reply", input.allow ? "once" : "reject");
            if (!input.allow && !input.text.empty())
                writer.member("message", input.text);
        }));
    } else if (input.allow) {
        path = fmt::format("/question/{}/reply", id);
        body = TRY(openCodeAnswers(input.payload));
    } else {
        path = fmt::format("/question/{}/reject", id);
    }
    // A rejected question has no body. The path holds the bare id, while requestId keeps its
    // prefix.
    return openCodeRequest(
        {.method = "POST", .path = path, .requestId = requestId, .folder = project, .body = body});
}

} // namespace

Result<std::string> buildProviderRequestReply(AgentKind agent, std::string_view project, std::string_view requestId,
                                              const ProviderReplyInput& input)
{
    switch (agent) {
    case AgentKind::Claude: return claudeReply(requestId, input);
    case AgentKind::Acp: return acpReply(requestId, input);
    case AgentKind::Codex: return codexReply(requestId, input);
    case AgentKind::OpenCode: return openCodeReply(project, requestId, input);
    case AgentKind::Terminal: break;
    }
    return Error::UnsupportedProvider;
}

Outcome refuseProviderRequest(Store& store, const core::SessionTarget& session, std::string_view project,
                              const ProviderRecord& request, std::string_view reason)
{
    const std::string_view id = request.requestId.value_or("");
    std::string reply;
    // For a followup question the reply stays empty, and its data isn't even parsed.
    if (!isFollowupQuestion(request)) {
        Arena arena;
        const json::Value payload = TRY(json::parse(request.data.text, arena));
        // The payload needs the arena only until here, as the reply is a string of its own.
        reply = TRY(buildProviderRequestReply(request.provider, project, id, {.text = reason, .payload = payload}));
    }
    // This comes last, so that a request whose reply can't be built stays pending.
    TRY(store.execute(refuse, reply, session.session.text(), session.incarnation.text(), id));
    return {};
}

} // namespace korvo::host
