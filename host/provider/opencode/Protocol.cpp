#include "host/provider/opencode/Protocol.h"

#include "host/provider/AgentLine.h"
#include "host/provider/PermissionPresets.h"
#include "host/provider/QuestionForm.h"
#include "host/provider/programs/Greetings.h"

namespace korvo::host::opencode {
namespace {

// The id becomes part of the path.
Result<std::string_view> readPathId(std::string_view stored)
{
    const JsonRpcId id = TRY(readRequestKey(stored));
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
Result<std::string> writeAnswers(const json::Value& payload)
{
    const json::Value questions = TRY(requiredMember(payload, "questions"));
    const json::Value answers = TRY(requiredMember(payload, "answers"));
    if (!questions.isArray() || !answers.isObject() || questions.elements().size() != answers.members().size())
        return Error::IncompleteAnswers;
    std::vector<json::Value> ordered;
    for (const json::Value& question : questions.elements()) {
        ordered.push_back(TRY(requiredMember(answers, TRY(requiredStringMember(question, "id")))));
        if (!ordered.back().isArray())
            return Error::InvalidInput;
    }
    return writeSentObject([&](json::Writer& writer) {
        writer.key("answers").beginArray();
        for (const json::Value& answer : ordered)
            writer.value(answer);
        writer.endArray();
    });
}

class Protocol final : public AgentProtocol {
public:
    using AgentProtocol::AgentProtocol;

    Result<std::string> reply(std::string_view project, std::string_view requestId,
                              const RequestReply& reply) const override
    {
        const std::string_view id = TRY(readPathId(requestId));
        const json::Value* const mark = reply.payload.find("korvoOpenCodeQuestion");
        const bool isQuestion = mark && mark->boolean() == true;
        std::string path;
        std::optional<std::string> body;
        if (!isQuestion) {
            path = fmt::format("/permission/{}/reply", id);
            body = TRY(writeSentObject([&](json::Writer& writer) {
                writer.member("reply", reply.allow ? "once" : "reject");
                if (!reply.allow && !reply.text.empty())
                    writer.member("message", reply.text);
            }));
        } else if (reply.allow) {
            path = fmt::format("/question/{}/reply", id);
            body = TRY(writeAnswers(reply.payload));
        } else {
            path = fmt::format("/question/{}/reject", id);
        }
        return openCodeRequest(
            {.method = "POST", .path = path, .requestId = requestId, .folder = project, .body = body});
    }

    bool showsRequest(const json::Value& input) const override
    {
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
        const auto asked =
            closing.name == "permission.replied" ? ProviderRecordKind::Approval : ProviderRecordKind::Question;
        return sameParent && (!closing.name || kind == nameOf(asked));
    }

    std::optional<ModeReport> reportedMode(const json::Value& data) const override
    {
        const json::Value* const rules = data.find("permission");
        if (!rules)
            return std::nullopt;
        return ModeReport{openCodePresetForRules(*rules), rules, "OpenCode holds other rules than the ones chosen."};
    }
};

constinit const Protocol openCode{{.kind = AgentKind::OpenCode,
                                   .name = "OpenCode",
                                   .readsFilesItself = true,
                                   .usualPermission = "ask",
                                   .hasThreads = true}};

} // namespace

const AgentProtocol& protocol = openCode;

} // namespace korvo::host::opencode
