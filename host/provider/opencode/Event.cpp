/*
 * Translates one OpenCode event into at most one record, by a reader picked from the table at the
 * end by the event's type. Readers of messages depend on each other through the state:
 * message.updated remembers whose a message is, message.part.updated what kind a part is, and
 * message.part.delta needs both to tell its text. Questions are checked and rewritten for the
 * host's form, while most other data is passed on as whole lines. A type that isn't in the table
 * gives a status record instead of an error.
 */
#include "host/provider/opencode/Event.h"

#include "base/JsonWriter.h"
#include "host/provider/Members.h"
#include "host/provider/RequestIds.h"
#include "host/provider/opencode/Ids.h"
#include "host/provider/opencode/Usage.h"

namespace korvo::host::opencode {
namespace {

using enum ProviderRecordKind;

// ---- Conversations --------------------------------------------------------------------------------------------------

Outcome readSession(const Event& event)
{
    const json::Value info = event.member("info");
    // Only the creation makes a Session record, with the bare info as its data. An update becomes
    // a named Status with all the properties.
    const bool isNew = event.type == "session.created";
    ProviderRecord record = event.record(isNew ? Session : Status);
    record.sessionId = TRY(readNativeSession(info, "id", event.session, true));
    if (!isNew)
        record.name = event.type;
    record.data = wholeLine(isNew ? info : event.properties);
    return event.records.add(record);
}

Outcome readStatus(const Event& event)
{
    const json::Value* const status = event.properties.find("status");
    const json::Value* const type = status ? status->find("type") : nullptr;
    // A missing status or type isn't an error here: the flag then stays as it is, and the event is
    // still told.
    if (type && type->string() == "busy")
        event.state.endsTwice = false;
    ProviderRecord record = event.record(Status);
    record.name = event.type;
    record.data = wholeLine(event.properties);
    return event.records.add(record);
}

// Tells an end whatever came before: session.error followed by session.idle gives two Turn
// records, the first Failed or Interrupted and the second Finished.
Outcome readIdle(const Event& event)
{
    ProviderRecord record = event.record(Turn);
    record.name = "idle";
    record.phase = TurnPhase::Finished;
    return event.records.add(record);
}

Outcome readError(const Event& event)
{
    ProviderRecord record = event.record(Turn);
    record.name = "error";
    record.phase = TurnPhase::Failed;
    // The error may be missing; the turn is then Failed without text or data.
    if (const json::Value* const error = optionalMember(event.properties, "error")) {
        record.text = TRY(optionalString(*error, "name"));
        record.data = wholeLine(*error);
        // An abort arrives as an error too, and its name is all that tells it from a failure.
        if (record.text == "MessageAbortedError")
            record.phase = TurnPhase::Interrupted;
    }
    return event.records.add(record);
}

// ---- Messages -------------------------------------------------------------------------------------------------------

Outcome readMessage(const Event& event)
{
    const json::Value info = event.member("info");
    ProviderRecord record = event.record(Status);
    // Here the session's id stands within info, so it's checked apart from the one that readEvent
    // looks for in the properties.
    record.sessionId = TRY(readNativeSession(info, "sessionID", event.session, true));
    record.name = event.type;
    record.data = wholeLine(event.properties);
    const std::string_view role = TRY(requiredStringMember(info, "role"));
    const bool isAssistant = role == "assistant";
    if (!isAssistant && role != "user")
        return Error::UnsupportedProviderVariant;
    const std::string_view id = TRY(requiredIdentifier(info, "id"));
    // The user's messages are remembered as well, so that readPart and readDelta can tell theirs
    // from the assistant's.
    TRY(rememberId(event.state, keyOf(id), isAssistant ? KnownAs::Assistant : KnownAs::User));
    if (!isAssistant)
        return event.records.add(record);

    // Usage that can't be read doesn't cost the host the message: the record goes out with
    // `ContractChanged` in its place.
    if (const auto usage = readUsage(info))
        record.tokenUsage = *usage;
    else
        record.tokenUsageError = TokenUsageError::ContractChanged;
    // The basis and the id say which message the cost is for. Without a cost neither is set.
    if (const auto cost = readCost(info)) {
        record.costMicrousd = cost;
        record.costBasis = CostBasis::Message;
        record.messageId = id;
    }
    return event.records.add(record);
}

struct Word {
    std::string_view word;
    ProviderRecordKind kind;
};

// Tools that aren't listed become plain `ToolCall` records. They keep their own name in
// `record.name`, as the listed ones do.
constexpr Word tools[]{{"bash", Command},
                       {"edit", FileEdit},
                       {"write", FileEdit},
                       {"patch", FileEdit},
                       {"multiedit", FileEdit}};

// "error" is the provider's word for Failed. A status outside these four is refused, not guessed.
Result<ToolStatus> readToolStatus(const json::Value& part)
{
    const std::string_view status = TRY(requiredStringMember(TRY(requiredObject(part, "state")), "status"));
    if (status == "pending")
        return ToolStatus::Pending;
    if (status == "running")
        return ToolStatus::Running;
    if (status == "completed")
        return ToolStatus::Completed;
    return status == "error" ? Result<ToolStatus>(ToolStatus::Failed) : Error::UnsupportedProviderVariant;
}

Outcome readTool(const json::Value& part, ProviderRecord& record)
{
    record.name = TRY(requiredStringMember(part, "tool"));
    record.toolId = TRY(requiredIdentifier(part, "callID"));
    record.toolStatus = TRY(readToolStatus(part));
    record.data = wholeLine(part);
    const auto* const known = std::ranges::find(tools, *record.name, &Word::word);
    // Replaces the Message kind with which readPart made the record.
    record.kind = known == std::end(tools) ? ToolCall : known->kind;
    return {};
}

// Commands, file edits and other tool calls all fall under Other, for which readDelta accepts no
// text.
KnownAs knownAs(ProviderRecordKind kind)
{
    return kind == Message ? KnownAs::Message : kind == Reasoning ? KnownAs::Reasoning : KnownAs::Other;
}

Outcome readPart(const Event& event)
{
    const json::Value part = event.member("part");
    // Message is right for a text part; tools and reasoning change the kind below.
    ProviderRecord record = event.record(Message);
    record.sessionId = TRY(readNativeSession(part, "sessionID", event.session, true));
    const std::string_view message = TRY(requiredIdentifier(part, "messageID"));
    const std::string_view id = TRY(requiredIdentifier(part, "id"));
    const std::string_view type = TRY(requiredStringMember(part, "type"));
    if (type == "tool")
        TRY(readTool(part, record));
    else if (type == "text" || type == "reasoning")
        record.text = TRY(requiredStringMember(part, "text"));
    else
        return {};
    if (type == "reasoning")
        record.kind = Reasoning;
    // Comes before rememberId, so parts of the user's messages aren't kept in the state.
    if (!TRY(isAssistants(event.state, message)))
        return {}; // the host has told it already
    // The key joins message and part, and readDelta builds the same one to find the kind again.
    TRY(rememberId(event.state, keyOf(message, id), knownAs(record.kind)));
    record.messageId = message;
    record.eventId = record.contentId = id;
    record.role = MessageRole::Assistant;
    return event.records.add(record);
}

Outcome readDelta(const Event& event)
{
    if (TRY(requiredStringMember(event.properties, "field")) != "text")
        return {};
    const std::string_view message = TRY(requiredIdentifier(event.properties, "messageID"));
    const std::string_view part = TRY(requiredIdentifier(event.properties, "partID"));
    if (!TRY(isAssistants(event.state, message)))
        return {};
    // A delta doesn't say whether it's text or reasoning, so the kind comes from the part's
    // earlier update. If that remembered the part as Reasoning, the piece goes out as Reasoning; a
    // tool's part, remembered as Other, is refused.
    const KnownAs kind = TRY(findId(event.state, keyOf(message, part)));
    if (kind != KnownAs::Message && kind != KnownAs::Reasoning)
        return Error::InvalidProviderMessage;
    ProviderRecord record = event.record(kind == KnownAs::Message ? Message : Reasoning);
    record.text = TRY(requiredStringMember(event.properties, "delta"));
    record.mode = RecordMode::Delta;
    record.role = MessageRole::Assistant;
    record.messageId = message;
    record.eventId = record.contentId = part;
    // An empty piece adds nothing, but it's dropped only after its ids and kind have been checked.
    return record.text->empty() ? Outcome() : event.records.add(record);
}

// ---- Requests -------------------------------------------------------------------------------------------------------

Outcome checkText(const json::Value& object, std::string_view name, std::size_t least, std::size_t most)
{
    // Sizes are in bytes and both bounds are allowed: with a most of 256, a header of 256 bytes
    // passes and one of 257 fails.
    const std::size_t size = TRY(requiredStringMember(object, name)).size();
    return size >= least && size <= most ? Outcome() : Error::InvalidProviderQuestion;
}

// Absence gives the caller's default, but a member that is there must be a boolean.
Result<bool> readFlag(const json::Value& object, std::string_view name, bool whenAbsent)
{
    const json::Value* const member = optionalMember(object, name);
    if (member && !member->boolean())
        return Error::InvalidProviderQuestion;
    return member ? *member->boolean() : whenAbsent;
}

Outcome checkQuestion(const json::Value& question)
{
    TRY(checkText(question, "question", 1, 16'384));
    TRY(checkText(question, "header", 0, 256));
    const json::Value options = TRY(requiredMember(question, "options"));
    const auto all = options.elements();
    // A question without options can be answered only in free text, so it's refused when "custom"
    // is false; a missing "custom" counts as true. 32 options pass, 33 don't.
    if (!options.isArray() || all.size() > 32 || (all.empty() && !TRY(readFlag(question, "custom", true))))
        return Error::InvalidProviderQuestion;
    for (const json::Value& option : all) {
        TRY(checkText(option, "label", 1, 4'096));
        TRY(checkText(option, "description", 0, 16'384));
        // Can be dereferenced because checkText has just found this label to be a string. Later
        // options haven't been checked yet, hence the test of `name` below.
        const std::string_view label = *option.find("label")->string();
        // The count includes the option itself, so 1 means that the label is unique. Two options
        // called "Yes" count 2 each and the question is refused. With 32 options at most, this
        // takes no more than 1,024 comparisons.
        if (std::ranges::count_if(all, [&](const json::Value& other) {
                const json::Value* const name = other.find("label");
                return name && name->string() == label;
            }) != 1)
            return Error::InvalidProviderQuestion;
    }
    return {};
}

// With what the host's form needs to know of each question.
Result<std::string> writeQuestions(const json::Value& properties)
{
    const json::Value questions = TRY(requiredMember(properties, "questions"));
    if (questions.elements().empty() || questions.elements().size() > 32)
        return Error::InvalidProviderQuestion;
    // These names are written by the host below. The provider's own members of the same names are
    // left out, or the object would have them twice.
    constexpr std::string_view added[]{"id", "multiSelect", "isOther", "isSecret"};
    std::string text;
    json::Writer writer(text);
    writer.beginObject();
    // The mark is left out here too, so it's in the result once, with the host's value, whatever
    // the provider sent.
    for (const json::Member& member : properties.members())
        if (member.name != "questions" && member.name != "korvoOpenCodeQuestion")
            writer.member(member.name, member.value);
    writer.key("questions").beginArray();
    int number = 0;
    for (const json::Value& question : questions.elements()) {
        TRY(checkQuestion(question));
        writer.beginObject();
        for (const json::Member& member : question.members())
            if (std::ranges::find(added, member.name) == std::end(added))
                writer.member(member.name, member.value);
        // The id is the question's place in the list, so the first is "0" and the second "1". A
        // question that says neither "multiple" nor "custom" takes one choice and allows an answer
        // of the user's own.
        writer.member("id", std::to_string(number++)).member("multiSelect", TRY(readFlag(question, "multiple", false)));
        writer.member("isOther", TRY(readFlag(question, "custom", true))).member("isSecret", false).endObject();
    }
    TRY(writer.endArray().member("korvoOpenCodeQuestion", true).endObject().finish());
    return text;
}

Outcome readRequest(const Event& event)
{
    const bool isQuestion = event.type == "question.asked";
    ProviderRecord record = event.record(isQuestion ? Question : Approval);
    record.sessionId = TRY(readNativeSession(event.properties, "sessionID", event.session, true));
    // Makes sure that the member is there, so the pointer from find can be dereferenced on the
    // next line.
    TRY(requiredIdentifier(event.properties, "id"));
    record.requestId = TRY(providerRequestKey(*event.properties.find("id"), event.arena));
    record.name = isQuestion ? "question" : TRY(requiredStringMember(event.properties, "permission"));
    // A request needn't come from a tool, but if it names one, the call's id is required.
    if (const json::Value* const tool = optionalMember(event.properties, "tool"))
        record.toolId = TRY(requiredIdentifier(*tool, "callID"));
    // writeQuestions returns a temporary string, so its text is copied into the arena for the
    // record to use. Other requests pass on the properties as they came.
    record.data = isQuestion ? json::Raw{TRY(event.arena.copy(TRY(writeQuestions(event.properties))))}
                             : wholeLine(event.properties);
    record.phase = TurnPhase::Waiting;
    record.toolStatus = ToolStatus::Pending;
    record.controlStatus = ControlStatus::Request;
    return event.records.add(record);
}

// Serves answered and rejected requests alike: either way the request no longer waits, and
// `record.name` keeps the event's type to tell them apart.
Outcome readReplied(const Event& event)
{
    ProviderRecord record = event.record(ApprovalCancelled);
    record.sessionId = TRY(readNativeSession(event.properties, "sessionID", event.session, true));
    TRY(requiredIdentifier(event.properties, "requestID"));
    // Built by the same function as in readRequest, so both give one key for one request, although
    // the member is called "id" there and "requestID" here.
    record.requestId = TRY(providerRequestKey(*event.properties.find("requestID"), event.arena));
    record.name = event.type;
    record.controlStatus = ControlStatus::Cancelled;
    return event.records.add(record);
}

// For events that are known and mean nothing to the host. Without their entries in the table they
// would be told as unmapped.
Outcome passOver(const Event&)
{
    return {};
}

struct Known {
    std::string_view type;
    Outcome (*read)(const Event&);
};

constexpr Known events[]{
    {"session.created", readSession},      {"session.updated", readSession},    {"session.status", readStatus},
    {"session.idle", readIdle},            {"session.error", readError},        {"message.updated", readMessage},
    {"message.part.updated", readPart},    {"message.part.delta", readDelta},   {"permission.asked", readRequest},
    {"permission.replied", readReplied},   {"question.asked", readRequest},     {"question.replied", readReplied},
    {"question.rejected", readReplied},    {"server.connected", passOver},      {"server.heartbeat", passOver},
};

} // namespace

Outcome readEvent(Event event)
{
    // `event` is taken by value, so the session found here reaches the reader without changing the
    // caller's event.
    if (event.properties.isObject())
        event.session = TRY(readNativeSession(event.properties, "sessionID", event.session, false));
    const auto* const known = std::ranges::find(events, event.type, &Known::type);
    if (known != std::end(events))
        return known->read(event);
    // The record carries neither the type nor the properties of the unknown event, just that there
    // was one.
    ProviderRecord record = event.record(Status, ProviderRecordScope::Session);
    record.name = "provider_state_unmapped";
    return event.records.add(record);
}

} // namespace korvo::host::opencode
