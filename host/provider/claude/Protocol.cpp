/*
 * Speaks Claude Code's line protocol in both directions behind the `AgentProtocol` interface. A
 * prompt goes out as a "user" line, interrupts and mode changes as "control_request" and replies
 * as "control_response"; each of these checks its ids before it writes. Incoming lines go through
 * `translate`, which fills the records, refuses requests that ask for more than permission, and
 * screens the line when the context wants it. `Protocol` adds no fields of its own: what must last
 * from line to line is in the `StreamState` that `newState` hands out and the caller passes back.
 */
#include "host/provider/claude/Protocol.h"

#include "host/provider/AgentLine.h"
#include "host/provider/LineHead.h"
#include "host/provider/PermissionPresets.h"
#include "host/provider/QuestionForm.h"
#include "host/provider/claude/Translator.h"
#include "host/provider/claude/Words.h"
#include "host/provider/programs/Greetings.h"

namespace korvo::host::claude {
namespace {

struct Mode {
    std::string_view ours;
    std::string_view theirs;
};

// Only "manual" has another name on the wire. `changePermission` searches the `ours` column and
// sends `theirs`, so a mode without a row here can't be switched to.
constexpr Mode modes[]{{"manual", "default"},
                       {"plan", "plan"},
                       {"dontAsk", "dontAsk"},
                       {"acceptEdits", "acceptEdits"},
                       {"auto", "auto"},
                       {"bypassPermissions", "bypassPermissions"}};

bool isCommandToLeave(std::string_view text)
{
    // In "/exit now" the space is at 5, so `substr(1, 4)` gives "exit". Without whitespace `npos -
    // 1` is still longer than the text and `substr` stops at its end; a lone "/" gives an empty
    // name.
    return text.starts_with('/') && leavesConversation(text.substr(1, text.find_first_of(" \t\r\n") - 1));
}

// `writeRequest` adds the members of the inner "request" object and must leave that object open,
// because it is closed here.
template <class WriteRequest>
Result<std::string> writeControlRequest(std::string_view id, WriteRequest writeRequest)
{
    return writeSentLine([&](json::Writer& writer) {
        writer.member("type", "control_request").member("request_id", id).key("request").beginObject();
        writeRequest(writer);
        writer.endObject();
    });
}

// Claude Code asks for something, in the way that is known or in one that only looks like it.
bool isControlRequest(const LineHead& head)
{
    using enum LineHead::Field;
    // One of these fields is enough to rule a line out, even if its type is "control_request".
    if (head.hasAny(Response | Event | Message | LineHead::Result | ErrorField) || head.type.empty())
        return false;
    // A type that `lineType` doesn't know counts when the line has both a request id and a
    // request; with one of the two it doesn't.
    const bool looksLikeOne = !lineType(head.type) && head.hasAny(RequestId) && head.hasAny(Request);
    return head.type == "control_request" || looksLikeOne;
}

// It asks for more than permission; those requests translate well, but nobody serves them.
bool isUnservedRequest(const LineHead& head, std::span<const ProviderRecord> records)
{
    const auto isUnserved = [](const ProviderRecord& record) {
        return record.kind == ProviderRecordKind::Control && record.controlStatus == ControlStatus::Request;
    };
    // A look-alike is refused for its type alone. A real "control_request" is judged by the
    // records made from it, so this has to run after `translateLine` has filled them.
    return isControlRequest(head) && (head.type != "control_request" || std::ranges::any_of(records, isUnserved));
}

class Protocol final : public AgentProtocol {
public:
    using AgentProtocol::AgentProtocol;

    Result<LaunchArguments> launchArguments(const HostPlaces& host, const AgentLaunch& launch) const override
    {
        return claudeLaunchArguments(host,
                                     {.session = launch.session,
                                      .model = launch.settings.model,
                                      .effort = launch.settings.effort,
                                      .permission = launch.permission,
                                      .conversation = launch.conversation},
                                     launch.ownArguments);
    }

    Result<std::string> greeting(const Opening&, const AgentAddress&) const override
    {
        return claudeInitializeRequest(initializeId);
    }

    // Its command line has told it all the rest.
    Outcome open(const Opening&, const AgentAddress&, RequestToAgent, const ProviderRecord&,
                 OpeningStep& step) const override
    {
        step.isComplete = true;
        return {};
    }

    // For text that a person typed: besides the usual check of sent text, it must not begin with a
    // command that leaves the conversation.
    Outcome checkPrompt(std::string_view text) const override
    {
        TRY(checkSentText(text));
        return isCommandToLeave(text) ? Error::InvalidPrompt : Outcome();
    }

    Result<std::string> prompt(const AgentAddress& agent, const PromptText& prompt) const override
    {
        // The conversation may still be unknown; then "session_id" is written as an empty string,
        // which the id check isn't asked about.
        if (!agent.conversation.empty())
            TRY(checkSentId(agent.conversation));
        TRY(checkSentId(prompt.command));
        // Composed text may begin with a leaving command, typed text may not. The line shows which
        // it was: "isSynthetic" and "client_composed" for the one, a human "origin" for the other.
        TRY(prompt.composed ? checkSentText(prompt.text) : checkPrompt(prompt.text));
        return writeSentLine([&](json::Writer& writer) {
            writer.member("type", "user").member("session_id", agent.conversation).member("uuid", prompt.command);
            if (prompt.composed)
                writer.member("isSynthetic", true).member("client_composed", true);
            else
                writer.key("origin").beginObject().member("kind", "human").endObject();
            writer.key("parent_tool_use_id").null();
            writer.key("message").beginObject().member("role", "user").member("content", prompt.text).endObject();
        });
    }

    Result<std::string> interrupt(const AgentAddress&, std::string_view command) const override
    {
        TRY(checkSentId(command));
        return writeControlRequest(command, [](json::Writer& writer) { writer.member("subtype", "interrupt"); });
    }

    Result<std::string> changePermission(const AgentAddress&, std::string_view command,
                                         std::string_view mode) const override
    {
        TRY(checkSentId(command));
        const auto* const known = std::ranges::find(modes, mode, &Mode::ours);
        if (known == std::end(modes))
            return Error::UnsupportedPermissionMode;
        // Command "c1" goes out as "korvo-permission-c1", whereas `interrupt` sends the bare id.
        // Code that matches answers to commands must reckon with the prefix.
        return writeControlRequest(fmt::format("korvo-permission-{}", command), [&](json::Writer& writer) {
            writer.member("subtype", "set_permission_mode").member("mode", known->theirs);
        });
    }

    Result<std::string> reply(std::string_view, std::string_view requestId, const RequestReply& reply) const override
    {
        TRY(checkSentId(requestId));
        // The payload goes back as "updatedInput", so it has to be an object. A denial doesn't
        // send it, and so it isn't looked at then.
        if (reply.allow && !reply.payload.isObject())
            return Error::InvalidToolInput;
        return writeSentLine([&](json::Writer& writer) {
            writer.member("type", "control_response").key("response").beginObject();
            // "success" means that the request got an answer, and a denial carries it too. The
            // decision itself is in "behavior".
            writer.member("subtype", "success").member("request_id", requestId).key("response").beginObject();
            if (reply.allow)
                writer.member("behavior", "allow").member("updatedInput", reply.payload);
            else
                writer.member("behavior", "deny")
                    .member("message", reply.text.empty() ? "Denied by the user." : reply.text);
            writer.endObject().endObject();
        });
    }

    TranslationState newState() const override { return StreamState(); }

    // The limit that ended an earlier turn must not be taken for the reason of this one.
    Outcome beginTurn(TranslationState& state, std::string_view) const override
    {
        // The state must come from `newState`: `std::get` throws if it holds another alternative.
        // The rest of the state is kept.
        std::get<StreamState>(state).failureNotice.reset();
        return {};
    }

    Outcome translate(const json::Value& line, const LineContext& context, TranslationState& state, Arena& arena,
                      RecordList& records) const override
    {
        // The order matters: the check for unserved requests reads the records made here. An error
        // after this point leaves records in the list, and the caller must not use them.
        TRY(translateLine(line, context.nativeSession, std::get<StreamState>(state), arena, records));
        if (isUnservedRequest(LineHead::of(line), records.records()))
            return Error::UnsupportedControlRequest;
        return context.screening ? screenLine(line, context.nativeSession, records) : Outcome();
    }

    const json::Value* requestId(const LineHead& line) const override
    {
        // The result points into `line` and is valid no longer than that. An id that isn't a
        // string counts as none.
        return isControlRequest(line) && line.requestId.string() ? &line.requestId : nullptr;
    }

    void writeRefusal(json::Writer& writer, const json::Value& requestId, Error, std::string_view text) const override
    {
        // Closes "response" but not the object around it, which the caller has opened and must
        // close. The agent gets the text; the error code isn't sent.
        writer.member("type", "control_response").key("response").beginObject();
        writer.member("subtype", "error").member("request_id", requestId).member("error", text).endObject();
    }

    bool showsRequest(const json::Value&) const override { return true; }

    Outcome readQuestion(const json::Value&, const json::Value& question, FormQuestion& into) const override
    {
        into.multiSelect = TRY(readQuestionFlag(question, "multiSelect", false));
        into.isSecret = TRY(readQuestionFlag(question, "isSecret", false));
        // Not read from the question: an answer in one's own words is allowed whatever the line
        // says.
        into.allowsOther = true;
        return {};
    }

    std::optional<ModeReport> reportedMode(const json::Value& data) const override
    {
        const json::Value* const mode = data.find("permissionMode");
        if (!mode)
            return std::nullopt;
        // A mode that is there but isn't a string still makes a report, normalized from an empty
        // name; a missing one makes none.
        return ModeReport{normalizeClaudeMode(mode->string().value_or("")), mode,
                          "Claude started in another mode than the one chosen."};
    }
};

constinit const Protocol claude{{.kind = AgentKind::Claude,
                                 .name = "Claude Code",
                                 .isServed = true,
                                 .isReviewed = true,
                                 .readsFilesItself = true,
                                 .usualPermission = "manual",
                                 .hasTasks = true,
                                 .repeatsMessages = true,
                                 .failsDeniedTools = true,
                                 .shellTool = "Bash"}};

} // namespace

// `claude` is `constinit`, so this reference is bound before dynamic initialization starts and can
// be used in the initializers of other files.
const AgentProtocol& protocol = claude;

} // namespace korvo::host::claude
