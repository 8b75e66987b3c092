/*
 * Turns one JSON-RPC message from an ACP agent into provider records. A message with a `method` is
 * a session update, a permission request or something unmapped; one without is an answer, and its
 * id tells which of the host's requests it belongs to. MessageReader fills a single record step by
 * step and adds it only after its checks have passed, while session updates are left to
 * readUpdate, which gets the list itself.
 */
#include "host/provider/acp/Translator.h"

#include "host/provider/Members.h"
#include "host/provider/RequestIds.h"
#include "host/provider/acp/Capabilities.h"
#include "host/provider/acp/Configuration.h"
#include "host/provider/acp/Updates.h"

namespace korvo::host::acp {
namespace {

struct StopReason {
    std::string_view name;
    TurnPhase phase;
};

// Only "end_turn" counts as finished. Running into a limit or a refusal by the model ends the turn
// as failed.
constexpr StopReason stopReasons[]{
    {"end_turn", TurnPhase::Finished},
    {"max_tokens", TurnPhase::Failed},
    {"max_turn_requests", TurnPhase::Failed},
    {"refusal", TurnPhase::Failed},
    {"cancelled", TurnPhase::Interrupted},
};

constexpr std::string_view permissionKinds[]{"allow_once", "allow_always", "reject_once", "reject_always"};

// Accepts 1 to 16 options, each with an id, a name and a known kind. An empty list fails because
// there would be nothing to answer with.
Outcome checkPermissionOptions(const json::Value& options)
{
    constexpr std::size_t mostOptions = 16;
    const auto all = options.elements();
    if (all.empty() || all.size() > mostOptions)
        return Error::InvalidPermissionOptions;
    std::vector<std::string_view> ids;
    for (const json::Value& option : all) {
        const std::string_view id = TRY(requiredIdentifier(option, "optionId"));
        TRY(requiredStringMember(option, "name"));
        if (std::ranges::find(permissionKinds, TRY(requiredStringMember(option, "kind"))) == std::end(permissionKinds))
            return Error::UnsupportedProviderVariant;
        // The answer names an option by its id alone, so two options with the same id couldn't be
        // told apart.
        if (std::ranges::find(ids, id) != ids.end())
            return Error::InvalidPermissionOptions;
        ids.push_back(id);
    }
    return {};
}

// Made for one message and one call of `read`, since the record fields set on the way are never
// reset. It refers to the message, the arena and the list, which must outlive it.
class MessageReader {
public:
    MessageReader(const json::Value& message, std::string_view session, Arena& arena, RecordList& records)
        : message_(message), bound_(session), arena_(arena), records_(records)
    {
        record_.provider = AgentKind::Acp;
        record_.kind = ProviderRecordKind::Status;
        // The record starts with the session that the host already knows. Reading a new session or
        // a permission request replaces it with the one in the message.
        record_.sessionId = session;
    }

    Outcome read()
    {
        if (TRY(requiredStringMember(message_, "jsonrpc")) != "2.0")
            return Error::UnsupportedProviderVersion;
        if (!message_.find("method"))
            return readReply();
        // A message is either a call or an answer; one with `method` and `result` together is
        // neither.
        if (message_.find("result") || message_.find("error"))
            return Error::InvalidProviderMessage;
        const std::string_view method = TRY(requiredStringMember(message_, "method"));
        if (method == "session/update")
            return readSessionUpdate();
        if (method == "session/request_permission")
            return readPermissionRequest();
        // An id means that the agent waits for an answer, which an unknown method can't be given,
        // so that is an error. Without an id the message becomes a status record and the session
        // goes on.
        if (optionalMember(message_, "id"))
            return Error::UnsupportedProviderVariant;
        record_.name = "provider_state_unmapped";
        record_.scope = ProviderRecordScope::Session;
        return records_.add(record_);
    }

private:
    Outcome readSessionUpdate()
    {
        const json::Value params = TRY(requiredMember(message_, "params"));
        const std::string_view session = TRY(readNativeSession(params, "sessionId", bound_, true));
        // Updates are notifications, so an id here breaks the protocol.
        if (optionalMember(message_, "id"))
            return Error::InvalidProviderMessage;
        return readUpdate(TRY(requiredMember(params, "update")), session, arena_, records_);
    }

    Outcome readPermissionRequest()
    {
        const json::Value params = TRY(requiredObject(message_, "params"));
        record_.sessionId = TRY(readNativeSession(params, "sessionId", bound_, true));
        // The id is turned into a key that the host can hand back later; `reply` in Protocol.cpp
        // reads it again.
        record_.requestId = TRY(providerRequestKey(TRY(requiredMember(message_, "id")), arena_));
        const json::Value tool = TRY(requiredObject(params, "toolCall"));
        record_.toolId = TRY(requiredIdentifier(tool, "toolCallId"));
        record_.name = TRY(optionalString(tool, "title"));
        TRY(checkPermissionOptions(TRY(requiredMember(params, "options"))));
        record_.kind = ProviderRecordKind::Approval;
        // Keeps the params whole, with the `options` from which an answer must choose and the
        // `toolCall` that shows what is asked.
        record_.data = {params.raw()};
        record_.controlStatus = ControlStatus::Request;
        record_.phase = TurnPhase::Waiting;
        return records_.add(record_);
    }

    Outcome readReply()
    {
        const json::Value id = TRY(requiredMember(message_, "id"));
        // The session requests, prompts and settings go out with string ids, so a number can't
        // answer any of them. Null and other types are reported as a bad identifier instead.
        if (id.isNumber())
            return Error::UnexpectedProviderResponse;
        if (!id.string())
            return Error::InvalidIdentifier;
        record_.requestId = TRY(checkIdentifier(*id.string()));
        const RequestToAgent request = classifyRequestId(*record_.requestId);
        // The id must be longer than the prefix, since the command follows it. The prefix alone
        // isn't taken for a setting's answer.
        const bool isConfiguration = record_.requestId->size() > configurationIdPrefix.size() &&
                                     record_.requestId->starts_with(configurationIdPrefix);
        const bool isExpected = isConfiguration || request == RequestToAgent::Initialize ||
                                request == RequestToAgent::SessionNew || request == RequestToAgent::SessionLoad ||
                                request == RequestToAgent::Prompt;
        if (!isExpected)
            return Error::UnexpectedProviderResponse;

        // Must be set before readFailure, which looks at the kind to decide whether a turn has
        // failed too. readSuccess later changes it to Session for new and loaded sessions.
        record_.kind = request == RequestToAgent::Prompt ? ProviderRecordKind::Turn : ProviderRecordKind::Control;
        // An answer with both `error` and `result` is refused instead of guessing which one holds.
        if (const json::Value* const error = optionalMember(message_, "error"))
            return optionalMember(message_, "result") ? Outcome(Error::InvalidProviderMessage) : readFailure(*error);
        // Tells that the request was answered, not how the turn went: a prompt that stops with
        // "max_tokens" has Success here and the phase Failed.
        record_.controlStatus = ControlStatus::Success;
        TRY(readSuccess(request, TRY(requiredObject(message_, "result"))));
        return records_.add(record_);
    }

    Outcome readFailure(const json::Value& error)
    {
        // The code must be an integer, though it is kept only within the raw error.
        if (!TRY(requiredMember(error, "code")).integer())
            return Error::InvalidProviderField;
        record_.text = TRY(requiredStringMember(error, "message"));
        record_.name = "error";
        record_.data = {error.raw()};
        record_.controlStatus = ControlStatus::Failed;
        if (record_.kind == ProviderRecordKind::Turn)
            record_.phase = TurnPhase::Failed;
        return records_.add(record_);
    }

    Outcome readSuccess(RequestToAgent request, const json::Value& result)
    {
        switch (request) {
        case RequestToAgent::Initialize:
            record_.name = "initialized";
            // Stores the capabilities as the host writes them, not the agent's raw result, because
            // `open` reads them back from a record.
            record_.data = {TRY(writeCapabilities(TRY(readCapabilities(result)), arena_))};
            return {};
        case RequestToAgent::SessionNew:
            record_.kind = ProviderRecordKind::Session;
            record_.sessionId = TRY(readNativeSession(result, "sessionId", bound_, true));
            return readConfiguration(result);
        case RequestToAgent::SessionLoad:
            // The id of a loaded session isn't read from the result, so the record relies on the
            // one known beforehand.
            if (bound_.empty())
                return Error::MissingProviderSession;
            record_.kind = ProviderRecordKind::Session;
            record_.name = "resumed";
            return readConfiguration(result);
        case RequestToAgent::Prompt: return readTurnEnd(result);
        default:
            // Other values of `request` were turned away in readReply, so this is the answer to a
            // setting. An empty result leaves `{}` as the data; one with `configOptions` replaces
            // it with the new configuration.
            record_.name = "configuration_applied";
            record_.data = {"{}"};
            return optionalMember(result, "configOptions") ? readConfiguration(result) : Outcome();
        }
    }

    Outcome readConfiguration(const json::Value& result)
    {
        record_.data = {TRY(writeConfigurationData(TRY(readAgentConfiguration(result, arena_)), arena_))};
        return {};
    }

    Outcome readTurnEnd(const json::Value& result)
    {
        const std::string_view word = TRY(requiredStringMember(result, "stopReason"));
        const auto* const reason = std::ranges::find(stopReasons, word, &StopReason::name);
        // An unknown stop reason is an error, as there is no phase to give it.
        if (reason == std::end(stopReasons))
            return Error::UnsupportedProviderVariant;
        record_.name = reason->name;
        record_.phase = reason->phase;
        record_.data = {result.raw()};
        return {};
    }

    const json::Value& message_;
    std::string_view bound_;
    Arena& arena_;
    RecordList& records_;
    ProviderRecord record_;
};

} // namespace

Outcome translateMessage(const json::Value& message, std::string_view nativeSession, Arena& arena,
                         RecordList& records)
{
    return MessageReader(message, nativeSession, arena, records).read();
}

} // namespace korvo::host::acp
