/*
 * Turns what Codex asks of the host into records for a person to decide, or refuses it.
 * `readServerRequest` looks the method up in a table, ties the request to its thread and turn, and
 * checks and completes the payload of questions; the caller adds the record it returns.
 * `declineServerRequest` instead leaves a reply and a status record in the line's records. Both
 * use the same table, which also settles the form of a refusal.
 */
#include "host/provider/codex/ServerRequests.h"

#include "host/provider/AgentLine.h"
#include "host/provider/RequestIds.h"
#include "host/provider/codex/Questions.h"

namespace korvo::host::codex {
namespace {

struct Asked {
    std::string_view method;
    ProviderRecordKind kind;
    std::string_view name;
};

// A method that isn't listed here is reported as unsupported by `readServerRequest`, and gets an
// error as its reply when declined.
constexpr Asked requests[]{
    {"item/commandExecution/requestApproval", ProviderRecordKind::Approval, "commandExecution"},
    {"item/fileChange/requestApproval", ProviderRecordKind::Approval, "fileChange"},
    {"item/tool/requestUserInput", ProviderRecordKind::Question, "request_user_input"},
};

const Asked* find(std::string_view method)
{
    const auto* const found = std::ranges::find(requests, method, &Asked::method);
    return found == std::end(requests) ? nullptr : found;
}

// Both bounds are inclusive and count bytes, not characters.
Outcome checkText(const json::Value& object, std::string_view name, std::size_t least, std::size_t most)
{
    const std::size_t size = TRY(requiredStringMember(object, name)).size();
    return size >= least && size <= most ? Outcome() : Error::InvalidProviderQuestion;
}

Outcome checkQuestions(const json::Value& questions)
{
    const auto all = questions.elements();
    if (all.empty() || all.size() > 4)
        return Error::InvalidProviderQuestion;
    for (const json::Value& question : all) {
        TRY(checkText(question, "question", 1, 16'384));
        TRY(checkText(question, "header", 1, 256));
        const std::string_view id = TRY(requiredIdentifier(question, "id"));
        // The question counts itself, so a unique id gives exactly 1. With the ids "a", "b", "a"
        // the first one already counts 2 and the whole request is refused.
        if (std::ranges::count_if(all, [&](const json::Value& other) { return textIn(other, "id") == id; }) != 1)
            return Error::InvalidProviderQuestion;
        // A question may leave out its options, but a list that is there must have 1 to 32
        // entries.
        const json::Value* const options = optionalMember(question, "options");
        if (options && (options->elements().empty() || options->elements().size() > 32))
            return Error::InvalidProviderQuestion;
        for (const json::Value& option : options ? options->elements() : std::span<const json::Value>()) {
            TRY(checkText(option, "label", 1, 4'096));
            TRY(checkText(option, "description", 0, 16'384));
        }
    }
    return {};
}

Result<bool> readFlag(const json::Value& object, std::string_view name, bool whenAbsent)
{
    const json::Value* const member = optionalMember(object, name);
    // A flag of another type is an error and isn't taken as absent, so a malformed request can't
    // quietly get the default.
    if (member && !member->boolean())
        return Error::InvalidProviderQuestion;
    return member ? *member->boolean() : whenAbsent;
}

// With all that is left out said, so that nobody has to know what that means.
Result<std::string> writeQuestions(const json::Value& params, bool isBlocking)
{
    std::string text;
    json::Writer writer(text);
    writer.beginObject();
    // These three are written anew below; copying them as well would put them into the object
    // twice. It also means that a mode sent by Codex itself is dropped.
    for (const json::Member& member : params.members())
        if (member.name != "questions" && member.name != questionModeMember && member.name != "isBlocking")
            writer.member(member.name, member.value);
    writer.key("questions").beginArray();
    // The member is used without a check, so the caller must have made sure that it exists, as
    // `readServerRequest` does.
    for (const json::Value& question : params.find("questions")->elements()) {
        writer.beginObject();
        for (const json::Member& member : question.members())
            if (member.name != "isOther" && member.name != "isSecret")
                writer.member(member.name, member.value);
        writer.member("isOther", TRY(readFlag(question, "isOther", false)));
        writer.member("isSecret", TRY(readFlag(question, "isSecret", false))).endObject();
    }
    writer.endArray().member(questionModeMember, "tool").member("isBlocking", isBlocking).endObject();
    TRY(writer.finish());
    return text;
}

} // namespace

Result<ProviderRecord> readServerRequest(const Line& line, const Speaker* speaker)
{
    const Asked* const asked = find(line.method);
    if (!asked)
        return Error::UnsupportedProviderVariant;
    if (!line.params.isObject())
        return Error::InvalidProviderMessage;
    TRY(readNativeSession(line.params, "threadId", speaker ? speaker->thread : line.context.nativeSession, true));
    ProviderRecord record = line.record(asked->kind);
    record.name = asked->name;
    record.requestId = TRY(providerRequestKey(TRY(requiredMember(line.message, "id")), line.arena));
    record.toolId = TRY(requiredIdentifier(line.params, "itemId"));
    const std::string_view turn = TRY(requiredIdentifier(line.params, "turnId"));
    // For a sub-agent, `SubAgentLine::readRequest` has compared the turn already. For the own
    // thread it must be the active one: `running()` is empty in any other stage, so a request that
    // comes while the turn is still pending is a mismatch.
    if (speaker)
        speaker->sign(record);
    else if (turn != line.state.own.running())
        return Error::ProviderTurnMismatch;
    // Records name a turn by the host's command, not by Codex's turn id. The copy keeps the text
    // valid when the state changes later.
    record.turnId = speaker ? speaker->command : TRY(line.arena.copy(line.state.own.command.view()));
    record.lifecycleDigest = line.digest(); // by which it's known when it comes again
    record.controlStatus = ControlStatus::Request;
    record.phase = TurnPhase::Waiting;
    record.data = {line.params.raw()};
    if (asked->kind == ProviderRecordKind::Approval) {
        // Only the type matters here: a command that is there must be text, and its value reaches
        // the person within the raw parameters.
        TRY(optionalString(line.params, "command"));
        return record;
    }
    TRY(checkQuestions(TRY(requiredMember(line.params, "questions"))));
    const bool isBlocking = TRY(readFlag(line.params, "isBlocking", true));
    // Codex goes on without the answer, so the turn isn't shown as waiting.
    if (!isBlocking)
        record.phase = TurnPhase::Working;
    // Replaces the raw parameters set above. `writeQuestions` returns a temporary string, so the
    // record needs a copy that outlives this statement.
    record.data = {TRY(line.arena.copy(TRY(writeQuestions(line.params, isBlocking))))};
    return record;
}

Outcome declineServerRequest(const Line& line, std::string_view why)
{
    const std::string_view key = TRY(providerRequestKey(TRY(requiredMember(line.message, "id")), line.arena));
    // The id goes through the same key that records use and is read back from it, so the reply
    // names the request by that parsed id.
    const JsonRpcId id = TRY(readRequestKey(key));
    const Asked* const asked = find(line.method);
    const std::string reply = TRY(writeSentLine([&](json::Writer& writer) {
        writeRequestId(writer, id);
        // An approval has a regular way to say no. A question or an unknown method hasn't, so it
        // gets a JSON-RPC error, whose code stands for invalid parameters.
        if (asked && asked->kind == ProviderRecordKind::Approval)
            writer.key("result").beginObject().member("decision", "decline").endObject();
        else
            writer.key("error").beginObject().member("code", -32602).member("message", why).endObject();
    }));
    line.records.reply = TRY(line.arena.copy(reply));
    ProviderRecord record = line.record(ProviderRecordKind::Status, ProviderRecordScope::Session);
    record.name = "provider_request_refused";
    record.text = why;
    return line.records.add(record);
}

} // namespace korvo::host::codex
