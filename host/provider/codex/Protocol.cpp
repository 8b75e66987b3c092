#include "host/provider/codex/Protocol.h"

#include "host/provider/AgentLine.h"
#include "host/provider/PermissionPresets.h"
#include "host/provider/QuestionForm.h"
#include "host/provider/codex/Questions.h"

namespace korvo::host::codex {
namespace {

std::string_view textIn(const json::Value* object, std::string_view name)
{
    const json::Value* const member = object ? object->find(name) : nullptr;
    return member ? member->string().value_or("") : std::string_view();
}

Result<std::string> decide(const JsonRpcId& id, bool allow)
{
    return writeSentLine([&](json::Writer& writer) {
        writeRequestId(writer, id);
        writer.key("result").beginObject().member("decision", allow ? "accept" : "decline").endObject();
    });
}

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

    Result<std::string> reply(std::string_view, std::string_view requestId, const RequestReply& reply) const override
    {
        if (!reply.payload.find(questionModeMember))
            return decide(TRY(readRequestKey(requestId)), reply.allow);
        if (TRY(readQuestionMode(reply.payload)) == QuestionMode::Followup)
            return Error::InvalidProviderQuestion;
        std::span<const json::Member> answers;
        if (reply.allow)
            answers = TRY(readAnswers(reply.payload));
        const JsonRpcId id = TRY(readRequestKey(requestId));
        return writeSentLine([&](json::Writer& writer) {
            writeRequestId(writer, id);
            writer.key("result").beginObject().key("answers").beginObject();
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
        return complete && complete->boolean() == true;
    }

    Outcome readQuestion(const json::Value& form, const json::Value& question, FormQuestion& into) const override
    {
        const QuestionMode mode = TRY(readQuestionMode(form));
        into.isSecret = TRY(readQuestionFlag(question, "isSecret", false));
        into.allowsOther = mode == QuestionMode::Followup || TRY(readQuestionFlag(question, "isOther", false)) ||
                           !optionalMember(question, "options");
        return {};
    }

    // The session's own thread isn't named apart.
    bool closes(const ProviderRecord& closing, std::string_view, const json::Value& input,
                bool sameParent) const override
    {
        const json::Value* const thread = input.find("threadId");
        return thread ? thread->string() == closing.nativeThread.value_or(closing.sessionId) : sameParent;
    }

    std::optional<ModeReport> reportedMode(const json::Value& data) const override
    {
        const json::Value* const policy = data.find("approvalPolicy");
        if (!policy)
            return std::nullopt;
        return ModeReport{codexPresetFor(policy->string().value_or(""), textIn(data.find("sandbox"), "type"),
                                         textIn(&data, "approvalsReviewer")),
                          policy,
                          "Codex reports another policy than the one chosen (its managed settings may override it)."};
    }
};

constinit const Protocol codex{{.kind = AgentKind::Codex,
                                .name = "Codex",
                                .readsFilesItself = true,
                                .namesItsTurns = true,
                                .hasThreads = true,
                                .approvesNamedItems = true,
                                .answersOnce = true}};

} // namespace

const AgentProtocol& protocol = codex;

} // namespace korvo::host::codex
