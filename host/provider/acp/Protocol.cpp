/*
 * Puts ACP behind the AgentProtocol interface. Opening takes two round trips: the greeting sends
 * the initialize request, `open` reads the capabilities in its answer and sends session/new or
 * session/load, and the answer to that completes the opening. Prompts and interrupts then name the
 * conversation that the caller passes in. Lines from the agent go to translateMessage, and a
 * permission request is answered by `reply`. The class adds no fields, so whatever must last
 * between calls comes in through the parameters.
 */
#include "host/provider/acp/Protocol.h"

#include "host/provider/AgentLine.h"
#include "host/provider/Refusal.h"
#include "host/provider/acp/Capabilities.h"
#include "host/provider/acp/SessionRequests.h"
#include "host/provider/acp/Translator.h"
#include "host/provider/programs/AgentPrompt.h"
#include "host/provider/programs/Greetings.h"
#include "host/provider/programs/ProgramDeclaration.h"
#include "host/session/DataPrompt.h"

namespace korvo::host::acp {
namespace {

// The first option of the kind that the agent offers.
Result<std::optional<std::string_view>> findOption(const json::Value& payload, std::string_view kind)
{
    const json::Value options = TRY(requiredMember(payload, "options"));
    // A payload without an array of options is an error, unlike an array that lacks the kind,
    // which gives nullopt.
    if (!options.isArray())
        return Error::InvalidPermissionOptions;
    // The search ends at the first match, so later options aren't checked here. An option before
    // it that has no `kind` fails the whole call.
    for (const json::Value& option : options.elements())
        if (TRY(requiredStringMember(option, "kind")) == kind)
            return TRY(requiredIdentifier(option, "optionId"));
    return std::nullopt;
}

class Protocol final : public AgentProtocol {
public:
    using AgentProtocol::AgentProtocol;

    std::span<const std::string_view> usualArguments(std::string_view program) const override
    {
        return acpCatalogArguments(program);
    }

    Result<LaunchArguments> launchArguments(const HostPlaces&, const AgentLaunch& launch) const override
    {
        // Only the launch's own arguments are passed on, in their order. The folder and the
        // conversation follow later, in the session request.
        return LaunchArguments(launch.ownArguments.begin(), launch.ownArguments.end());
    }

    Result<std::string> greeting(const Opening&, const AgentAddress&) const override
    {
        return std::string(acpInitializeRequest());
    }

    // The conversation's id is part of every prompt.
    Outcome open(const Opening& opening, const AgentAddress& agent, RequestToAgent answered,
                 const ProviderRecord& answer, OpeningStep& step) const override
    {
        // Only the answer to initialize calls for another request. Any other answer that gets
        // here, such as the one to session/new, ends the opening without a line to send.
        if (answered != RequestToAgent::Initialize) {
            step.isComplete = true;
            return {};
        }
        Arena arena;
        // Translator.cpp fills the record of an initialize answer with what writeCapabilities
        // wrote, so readCapabilities has to understand that text as well as the agent's own
        // result.
        const Capabilities capabilities = TRY(readCapabilities(TRY(json::parse(answer.data.text, arena))));
        // `instructions` stays empty here, so writeInstructions sends agentPrompt to an agent that
        // takes a system prompt and nothing to one that doesn't.
        SessionStart start{.folder = agent.project,
                           .takesSystemPrompt = capabilities.systemPrompt,
                           .instructions = {},
                           .defaultInstructions = agentPrompt,
                           .hostCommand = {}};
        // An empty command must stay nullopt: an empty string would count as a command, and
        // writeServers would offer the agent a server that can't be started.
        if (!opening.hostCommand.empty())
            start.hostCommand = opening.hostCommand;
        if (!opening.resumes) {
            step.line = TRY(sessionNewRequest(start));
            return {};
        }
        auto request = sessionLoadRequest(start, agent.conversation, capabilities.loadSession);
        // Only the missing ability to load gets a refusal text, which travels in `step` beside the
        // error. Other errors, such as InvalidDirectory, leave unchanged through the TRY below.
        if (!request && request.error() == Error::ResumeUnsupported) {
            step.refusal = "This ACP provider does not support loading a saved session.";
            return Error::ProviderResumeFailed;
        }
        step.line = TRY(std::move(request));
        return {};
    }

    Result<std::string> prompt(const AgentAddress& agent, const PromptText& prompt) const override
    {
        return promptRequest(agent.conversation, prompt.command, prompt.text);
    }

    Result<std::string> dataPrompt(const AgentAddress& agent, const PromptText& prompt,
                                   RandomSource& random) const override
    {
        // The command comes before the conversation here, the other way round than in
        // promptRequest.
        return writeDataPrompt(prompt.command, agent.conversation, prompt.text, random);
    }

    Result<std::string> interrupt(const AgentAddress& agent, std::string_view command) const override
    {
        // The cancel notice has no id, so the command is checked but not sent.
        TRY(checkSentId(command));
        return cancelNotice(agent.conversation);
    }

    // Its modes are settings of its own.
    Result<std::string> changePermission(const AgentAddress&, std::string_view command,
                                         std::string_view) const override
    {
        TRY(checkSentId(command));
        return Error::UnsupportedPermissionMode;
    }

    Result<std::string> reply(std::string_view, std::string_view requestId, const RequestReply& reply) const override
    {
        // The key was made by providerRequestKey when the request was translated. The answer has
        // to carry the agent's own id again, or the agent can't match it to its request.
        const JsonRpcId id = TRY(readRequestKey(requestId));
        // A cancelled request never looks at the payload. Otherwise only the "once" kinds are
        // chosen, so an answer given here never selects "allow_always" or "reject_always".
        const auto option = reply.cancel
                                ? std::nullopt
                                : TRY(findOption(reply.payload, reply.allow ? "allow_once" : "reject_once"));
        // Permission can't be given without an option to name. A denial can: with no "reject_once"
        // on offer it goes out as "cancelled".
        if (reply.allow && !option)
            return Error::InvalidPermissionOptions;
        return writeSentLine([&](json::Writer& writer) {
            writer.member("jsonrpc", "2.0");
            writeRequestId(writer, id);
            writer.key("result").beginObject().key("outcome").beginObject();
            if (option)
                writer.member("outcome", "selected").member("optionId", *option);
            else
                writer.member("outcome", "cancelled");
            writer.endObject();
            // The `outcome` object is already closed, so the reason lies beside it in `result`. It
            // is also written for a cancelled request that has a text.
            if (!reply.allow && !reply.text.empty())
                writer.key("_meta").beginObject().member("sh.quib.korvo/denialReason", reply.text).endObject();
            writer.endObject();
        });
    }

    TranslationState newState() const override { return AcpState(); }

    // The state goes unused, because each message is translated from its own content and the
    // session's id alone.
    Outcome translate(const json::Value& line, const LineContext& context, TranslationState&, Arena& arena,
                      RecordList& records) const override
    {
        return translateMessage(line, context.nativeSession, arena, records);
    }

    const json::Value* requestId(const LineHead& line) const override { return jsonRpcRequestId(line); }

    void writeRefusal(json::Writer& writer, const json::Value& requestId, Error reason,
                      std::string_view text) const override
    {
        // The members go into an object that the caller has opened and will close.
        writer.member("jsonrpc", "2.0");
        writeJsonRpcRefusal(writer, requestId, reason, text);
    }

    // True when the tool call has something to show: a `rawInput` with at least one member or a
    // `content` with at least one element. A `toolCall` with `"rawInput":{}` and no content gives
    // false.
    bool showsRequest(const json::Value& input) const override
    {
        const json::Value* const call = input.find("toolCall");
        const json::Value* const rawInput = call ? call->find("rawInput") : nullptr;
        const json::Value* const content = call ? call->find("content") : nullptr;
        return (rawInput && !rawInput->members().empty()) || (content && !content->elements().empty());
    }
};

// With constinit the object is ready before any dynamic initialization runs, so static objects
// elsewhere may already use `protocol`.
constinit const Protocol acp{{.kind = AgentKind::Acp,
                              .isServed = true,
                              .mayBeScript = true,
                              .offersSettings = true,
                              .tellsOnlyChanges = true,
                              .replaysTools = true,
                              .awaitsCancellations = true}};

} // namespace

const AgentProtocol& protocol = acp;

} // namespace korvo::host::acp
