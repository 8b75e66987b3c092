/*
 * Turns one line from OpenCode's server into records. A line with `korvo_http` is an answer to a
 * request of the host and goes to `readReply`. Any other is an event: `readSpeaker` finds its
 * conversation, and `readEventLine` hands it to `readOwn` or to the sub-agents' `readOther`.
 * `State` carries over from line to line, so lines must come in the order in which the server
 * wrote them.
 */
#include "host/provider/opencode/Translator.h"

#include "host/provider/Members.h"
#include "host/provider/RequestIds.h"
#include "host/provider/opencode/Event.h"
#include "host/provider/opencode/SubAgents.h"

namespace korvo::host::opencode {
namespace {

// ---- Answers to the host --------------------------------------------------------------------------------------------

struct Answer {
    std::string_view request;
    std::int64_t status = 0;
    std::optional<std::string_view> body;

    bool isGood() const { return status >= 200 && status < 300; }
};

Result<Answer> readAnswer(const json::Value& reply)
{
    // Three digits at most are accepted. A status of 0 passes this check too, but `isGood` counts
    // it as a failure.
    const auto status = TRY(requiredMember(reply, "status")).integer();
    if (!status || *status < 0 || *status > 999)
        return Error::InvalidProviderField;
    return Answer{.request = TRY(requiredIdentifier(reply, "request_id")),
                  .status = *status,
                  .body = TRY(optionalString(reply, "body"))};
}

Outcome readReply(const json::Value& reply, const LineContext& context, Arena& arena, RecordList& records)
{
    const Answer answer = TRY(readAnswer(reply));
    const RequestToAgent request = classifyRequestId(answer.request);
    // The record starts as a plain acknowledgement, and the branches below change it for requests
    // that mean more. A prompt answered with 204 leaves it as it is: Control, Success, "accepted",
    // with the status as `data`.
    ProviderRecord record{.provider = AgentKind::OpenCode,
                          .kind = ProviderRecordKind::Control,
                          .sessionId = context.nativeSession,
                          .requestId = answer.request,
                          .controlStatus = answer.isGood() ? ControlStatus::Success : ControlStatus::Failed,
                          .name = answer.isGood() ? "accepted" : "rejected",
                          .data = wholeLine(*reply.find("status"))};
    // The body of a refusal isn't parsed but passed on as text, since it needn't be JSON. A
    // refused prompt must also end its turn, or that turn would stay open.
    if (!answer.isGood()) {
        record.text = answer.body;
        if (request == RequestToAgent::Prompt) { // which has begun a turn by then
            record.kind = ProviderRecordKind::Turn;
            record.phase = TurnPhase::Failed;
        }
        return records.add(record);
    }
    const bool opens = request == RequestToAgent::SessionNew || request == RequestToAgent::SessionLoad;
    // The answers to these requests must have a JSON object as their body, which replaces the
    // status in `data`. For an opened session its `id` gives the record's session.
    if (opens || request == RequestToAgent::Permission) {
        if (!answer.body)
            return Error::MissingProviderField;
        const json::Value session = TRY(readJsonObject(*answer.body, arena));
        record.data = wholeLine(session);
        if (opens) {
            record.kind = ProviderRecordKind::Session;
            record.sessionId = TRY(readNativeSession(session, "id", context.nativeSession, true));
            record.name = request == RequestToAgent::SessionNew ? "created" : "resumed";
        }
    }
    return records.add(record);
}

// ---- Events ---------------------------------------------------------------------------------------------------------

// Whose event it is; empty when it doesn't say.
Result<std::string_view> readSpeaker(const Event& event)
{
    struct Place {
        std::string_view type;
        std::string_view object;
        std::string_view name;
    };
    constexpr Place places[]{{"session.created", "info", "id"},
                             {"session.updated", "info", "id"},
                             {"message.updated", "info", "sessionID"},
                             {"message.part.updated", "part", "sessionID"}};
    // A `sessionID` directly in the properties wins over the table. One that isn't a string is an
    // error rather than a missing one, so that the event isn't taken for the session's own.
    if (const json::Value* const session = optionalMember(event.properties, "sessionID"))
        return session->string() ? Result<std::string_view>(*session->string()) : Error::InvalidProviderField;
    const auto* const place = std::ranges::find(places, event.type, &Place::type);
    // Events outside the table name no conversation, and `readEventLine` then treats them as the
    // session's own.
    if (place == std::end(places))
        return std::string_view();
    if (!event.properties.isObject())
        return Error::InvalidProviderMessage;
    const json::Value object = event.member(place->object);
    return object.isObject() ? TRY(optionalString(object, place->name)).value_or("") : std::string_view();
}

Outcome readOwn(const Event& event, const LineContext& context)
{
    // After an error OpenCode also says that it's idle, when the next turn may have begun already.
    if (event.type == "session.idle" && std::exchange(event.state.endsTwice, false))
        return {};
    TRY(readEvent(event));
    // The part is read first, so `followTask` can rely on what `readEvent` has noted in `State`
    // about its message.
    if (event.type == "message.part.updated")
        return followTask(event, context, event.session);
    if (event.type == "session.idle" || event.type == "session.error")
        endTasks(event.state);
    // The mark outlasts other events until the next `session.idle`, which is swallowed. After
    // error, idle, idle, the first idle is dropped and the second one ends a turn.
    event.state.endsTwice |= event.type == "session.error";
    return {};
}

Outcome readEventLine(const Event& event, const LineContext& context)
{
    // Without a session id there is nothing to compare a speaker with, so the event is read
    // directly.
    if (event.session.empty())
        return readEvent(event);
    const std::string_view speaker = TRY(readSpeaker(event));
    if (speaker.empty() || speaker == event.session)
        return readOwn(event, context);
    return readOther(event, context, TRY(checkIdentifier(speaker)));
}

} // namespace

Outcome translateLine(const json::Value& message, const LineContext& context, State& state, Arena& arena,
                      RecordList& records)
{
    if (const json::Value* const reply = optionalMember(message, "korvo_http"))
        return readReply(*reply, context, arena, records);
    const json::Value* const properties = message.find("properties");
    const Event event{.type = TRY(requiredStringMember(message, "type")),
                      .properties = properties ? *properties : json::Value(),
                      .session = context.nativeSession,
                      .state = state,
                      .arena = arena,
                      .records = records};
    const Outcome read = readEventLine(event, context);
    // Only a missing context is forgiven; other errors go to the caller. The list is emptied
    // because records may have been added before the gap was noticed.
    if (read || read.error() != Error::MissingProviderContext)
        return read;
    records.clear(); // it belongs to a message that was forgotten, or never told
    return {};
}

} // namespace korvo::host::opencode
