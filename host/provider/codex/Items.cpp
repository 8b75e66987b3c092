/*
 * Turns one item, begun or completed, into provider records. readItem looks up the item's type in
 * the itemKinds table, and the row it finds says how to check the members, what kind of record to
 * make, where its name comes from and which function fills the rest. The checks are over before a
 * record is built, so the fill functions can take required members as present. A message that
 * carries questions adds a second record, a form whose id is worked out from the thread, the turn
 * and the item.
 */
#include "host/provider/codex/Items.h"

#include "base/JsonWriter.h"
#include "host/provider/AgentRequests.h"
#include "host/provider/LineHead.h"
#include "host/provider/codex/Questions.h"

namespace korvo::host::codex {
namespace {

using enum ProviderRecordKind;

// What a record of the item is made of, besides what all have in common.
struct Item {
    const json::Value& data;
    const Line& line;
    bool isWhole; // else it has only begun

    std::string_view text(std::string_view name) const { return textIn(data, name); }
};

// `nameFrom` wins over `name` if a row has both. The status rows in the table are written by
// position, so inserting or moving a field ahead of `name` would change what they mean. A row
// without `fill` leaves the text and the tool status of the base record as they are.
struct ItemKind {
    std::string_view word;
    ProviderRecordKind kind;
    void (*check)(Fields&);
    std::string_view name = {};     // of its records
    std::string_view nameFrom = {}; // the member that has it
    bool isOnlyWhole = false;       // tells nothing when it begins
    Outcome (*fill)(const Item&, ProviderRecord&) = nullptr;
};

// ---- How tools stand ------------------------------------------------------------------------------------------------

ToolStatus statusOf(const Item& item)
{
    // "inProgress" falls through to the last line: it is Running in an item that has begun and
    // Unknown in a completed one, since what has ended can't still be running.
    const std::string_view word = item.text("status");
    if (word == "completed")
        return ToolStatus::Completed;
    if (word == "failed")
        return ToolStatus::Failed;
    if (word == "declined")
        return ToolStatus::Denied;
    if (word == "interrupted")
        return ToolStatus::Interrupted;
    return item.isWhole ? ToolStatus::Unknown : ToolStatus::Running;
}

Outcome fillStatus(const Item& item, ProviderRecord& record)
{
    record.toolStatus = statusOf(item);
    return {};
}

// It doesn't say how it ended.
Outcome fillEnd(const Item& item, ProviderRecord& record)
{
    record.toolStatus = item.isWhole ? ToolStatus::Completed : ToolStatus::Running;
    return {};
}

Outcome fillDynamicStatus(const Item& item, ProviderRecord& record)
{
    // A `success` of false beats the status, so a call that says "completed" and false is Failed.
    // When the member is true or absent, the status decides.
    const json::Value* const success = item.data.find("success");
    record.toolStatus = success && success->boolean() == false ? ToolStatus::Failed : statusOf(item);
    return {};
}

Outcome fillImageStatus(const Item& item, ProviderRecord& record)
{
    // A failure beats the status. checkImage takes the status as free text, so a word that
    // statusOf doesn't know ends as Unknown or Running.
    record.toolStatus = optionalMember(item.data, "failure") ? ToolStatus::Failed : statusOf(item);
    return {};
}

// ---- What they say --------------------------------------------------------------------------------------------------

Outcome fillText(const Item& item, ProviderRecord& record)
{
    record.text = item.text("text");
    return {};
}

Outcome fillReasoning(const Item& item, ProviderRecord& record)
{
    // The summary comes before the content, with a line break between pieces: ["a", "b"] and ["c"]
    // give a, b and c on three lines. Empty pieces at the start add no break.
    std::string text;
    for (const std::string_view name : {"summary", "content"})
        if (const json::Value* const pieces = optionalMember(item.data, name))
            for (const json::Value& piece : pieces->elements())
                text.append(text.empty() ? "" : "\n").append(piece.string().value_or(""));
    record.text = TRY(item.line.arena.copy(text));
    return {};
}

Outcome fillOutput(const Item& item, ProviderRecord& record)
{
    if (const json::Value* const output = item.data.find("output"))
        record.text = output->string();
    // The checks of this item ask for no status, so none is claimed even when it is completed.
    record.toolStatus = ToolStatus::Unknown;
    return {};
}

void checkOutput(Fields& item)
{
    item.text("name").text("namespace", maybe).any("output");
    if (!item.textOf("output").empty())
        return;
    item.objects("output", [](Fields& part) {
        // Which member must be there depends on the type; for an image either `image_url` or
        // `file_id` will do. A type outside the list lands in the last branch too, but the fault
        // from strictWord came first and stays.
        part.strictWord("type", {"input_text", "input_image", "input_audio", "encrypted_content"});
        const std::string_view type = part.textOf("type");
        if (type == "input_text")
            part.text("text");
        else if (type == "input_audio")
            part.text("audio_url");
        else if (type == "encrypted_content")
            part.text("encrypted_content");
        else if (!part.text("image_url", maybe).text("file_id", maybe).has("image_url") && !part.has("file_id"))
            part.fail(Error::MissingProviderField);
    });
}

void checkDynamicCall(Fields& item)
{
    item.any("arguments").text("tool").text("namespace", maybe);
    item.strictWord("status", {"inProgress", "completed", "failed"}).flag("success", maybe);
    item.objects(
        "contentItems",
        [](Fields& part) {
            part.strictWord("type", {"inputText", "inputImage", "inputAudio"});
            const std::string_view type = part.textOf("type");
            // The last choice also catches a type outside the list, but by then strictWord has
            // failed and this check has no effect.
            part.text(type == "inputText" ? "text" : type == "inputImage" ? "imageUrl" : "audioUrl");
        },
        maybe);
}

void checkSearch(Fields& item)
{
    item.text("query").object(
        "action",
        [](Fields& action) {
            action.strictWord("type", {"search", "openPage", "findInPage", "other"});
            action.text("query", maybe).texts("queries", maybe).text("url", maybe).text("pattern", maybe);
        },
        maybe);
}

// An image is given by `fileId` or, without one, by a `result` that must be a string. A failure of
// a type other than "usageLimitExceeded" refuses the item.
void checkImage(Fields& item)
{
    item.text("fileId", maybe).text("status").object(
        "failure",
        [](Fields& failure) { failure.strictWord("type", {"usageLimitExceeded"}).text("limitId"); }, maybe);
    if (!item.has("fileId"))
        item.text("result");
}

// For places where being there is enough: `agentsStates` must be an object, but what it holds
// isn't looked at.
void checkNothing(Fields&) {}
void checkToolStatus(Fields& item) { item.strictWord("status", {"inProgress", "completed", "failed", "declined"}); }
void checkReview(Fields& item) { item.text("review"); }

// The word is the key and the first row that has it wins, so words must be unique. The kind has
// effects in readItem: the four tool kinds get a tool id and, once completed, are told even for an
// earlier turn.
constexpr ItemKind itemKinds[]{
    {"hookPrompt", Status,
     [](Fields& item) {
         item.objects("fragments", [](Fields& fragment) { fragment.id("hookRunId").text("text"); });
     },
     "hookPrompt"},
    {.word = "agentMessage",
     .kind = Message,
     .check = [](Fields& item) { item.text("text"); },
     .isOnlyWhole = true,
     .fill = fillText},
    {.word = "functionCallOutput", .kind = ToolResult, .check = checkOutput, .nameFrom = "name", .fill = fillOutput},
    {.word = "plan",
     .kind = Reasoning,
     .check = [](Fields& item) { item.text("text"); },
     .name = "plan",
     .isOnlyWhole = true,
     .fill = fillText},
    {.word = "reasoning",
     .kind = Reasoning,
     .check = [](Fields& item) { item.texts("summary", maybe).texts("content", maybe); },
     .isOnlyWhole = true,
     .fill = fillReasoning},
    {.word = "commandExecution",
     .kind = Command,
     .check = [](Fields& item) { checkToolStatus(item.text("command")); },
     .nameFrom = "command",
     .fill = fillStatus},
    {.word = "fileChange", .kind = FileEdit, .check = checkToolStatus, .name = "fileChange", .fill = fillStatus},
    {.word = "mcpToolCall",
     .kind = ToolCall,
     .check = [](Fields& item) { checkToolStatus(item.text("tool")); },
     .nameFrom = "tool",
     .fill = fillStatus},
    {.word = "dynamicToolCall",
     .kind = ToolCall,
     .check = checkDynamicCall,
     .nameFrom = "tool",
     .fill = fillDynamicStatus},
    {.word = "collabAgentToolCall",
     .kind = ToolCall,
     .check =
         [](Fields& item) {
             // Unlike mcpToolCall, whose tool may be any text, this row refuses tools outside the
             // list. Its status can be "interrupted" but not "declined", so checkToolStatus
             // doesn't fit it.
             item.strictWord("tool", {"spawnAgent", "sendInput", "resumeAgent", "wait", "closeAgent", "sendMessage",
                                      "followupTask", "interruptAgent", "listAgents"});
             item.strictWord("status", {"inProgress", "completed", "failed", "interrupted"});
             item.id("senderThreadId").ids("receiverThreadIds").object("agentsStates", checkNothing);
         },
     .nameFrom = "tool",
     .fill = fillStatus},
    {"subAgentActivity", Status,
     [](Fields& item) {
         item.id("agentThreadId").text("agentPath");
         item.strictWord("kind", {"started", "interacted", "interrupted", "completed"});
     },
     "subAgentActivity"},
    {.word = "webSearch", .kind = ToolCall, .check = checkSearch, .name = "webSearch", .fill = fillEnd},
    {.word = "imageView",
     .kind = ToolCall,
     .check = [](Fields& item) { item.text("path"); },
     .name = "imageView",
     .fill = fillEnd},
    {.word = "sleep",
     .kind = ToolCall,
     .check = [](Fields& item) { item.count("durationMs"); },
     .name = "sleep",
     .fill = fillEnd},
    {.word = "imageGeneration",
     .kind = ToolCall,
     .check = checkImage,
     .name = "imageGeneration",
     .fill = fillImageStatus},
    {"enteredReviewMode", Status, checkReview, "enteredReviewMode"},
    {"exitedReviewMode", Status, checkReview, "exitedReviewMode"},
    {"contextCompaction", Status, checkNothing, "contextCompaction"},
};

bool isTool(ProviderRecordKind kind)
{
    return kind == ToolCall || kind == ToolResult || kind == Command || kind == FileEdit;
}

// ---- Questions at the end of a message ------------------------------------------------------------------------------

Outcome checkFollowups(const json::Value& item)
{
    // readItem has made sure that `questions` is there. One to four questions are taken; none or
    // five are an error.
    const json::Value questions = *item.find("questions");
    // Sizes are in bytes, and empty text doesn't fit, so an option that isn't a string, read as
    // "", is refused as well.
    const auto fits = [](std::string_view text, std::size_t most) { return !text.empty() && text.size() <= most; };
    if (questions.elements().empty() || questions.elements().size() > 4)
        return Error::InvalidProviderQuestion;
    for (const json::Value& question : questions.elements()) {
        if (!fits(TRY(requiredStringMember(question, "title")), 16'384))
            return Error::InvalidProviderQuestion;
        const json::Value* const options = optionalMember(question, "options");
        // The options may be absent, but a list that is there must hold 1 to 32.
        if (options && (options->elements().empty() || options->elements().size() > 32))
            return Error::InvalidProviderQuestion;
        for (const json::Value& option : options ? options->elements() : std::span<const json::Value>())
            if (!fits(option.string().value_or(""), 4'096))
                return Error::InvalidProviderQuestion;
    }
    return {};
}

// As a form that the next prompt answers.
Result<std::string> writeFollowups(const json::Value& item, std::string_view turn)
{
    // Titles are dereferenced here without a test, so checkFollowups must have passed.
    std::string text;
    json::Writer writer(text);
    writer.beginObject().member(questionModeMember, "followup").key("questions").beginArray();
    // The ids are positions, "0" and "1" for two questions, so they depend on the order in the
    // item.
    int number = 0;
    for (const json::Value& question : item.find("questions")->elements()) {
        writer.beginObject().member("id", std::to_string(number++));
        writer.member("question", *question.find("title")).member("isOther", true);
        if (const json::Value* const options = optionalMember(question, "options")) {
            writer.key("options").beginArray();
            for (const json::Value& option : options->elements())
                writer.beginObject().member("label", option).endObject();
            writer.endArray();
        }
        writer.endObject();
    }
    writer.endArray().member("itemId", *item.find("id")).member("turnId", turn).member("isBlocking", false);
    TRY(writer.endObject().finish());
    return text;
}

// The same item always asks the same question.
Result<std::string> followupId(std::string_view thread, std::string_view turn, std::string_view item)
{
    std::string text;
    json::Writer writer(text);
    // A JSON array keeps the borders between the parts: "ab", "c" and "a", "bc" give different
    // text and so different digests.
    writer.beginArray().value("codex-async-question-v1").value(thread).value(turn).value(item).endArray();
    TRY(writer.finish());
    // The line break is part of what is hashed. Changing it, the leading tag or the order of the
    // parts would give the same questions new ids.
    return asyncQuestionId({digest<Sha256>(text + '\n')});
}

// Takes the message's record by value and turns the copy into the question, which keeps the
// session, text and content id. `eventId` must be set, as the tool id and the request id come from
// it.
Outcome addFollowups(const Line& line, const json::Value& item, ProviderRecord question)
{
    TRY(checkFollowups(item));
    const std::string_view turn = TRY(requiredIdentifier(line.params, "turnId"));
    question.kind = Question;
    question.name = "request_user_input_async";
    question.toolId = question.eventId;
    question.requestId = TRY(line.arena.copy(TRY(followupId(question.sessionId, turn, *question.eventId))));
    question.phase = TurnPhase::Working;
    question.toolStatus = ToolStatus::Pending;
    question.controlStatus = ControlStatus::Request;
    question.data = {TRY(line.arena.copy(TRY(writeFollowups(item, turn))))};
    return line.records.add(question);
}

} // namespace

Outcome readItem(const Line& line, const ProviderRecord& base)
{
    const json::Value data = TRY(requiredObject(line.params, "item"));
    const std::string_view id = TRY(requiredIdentifier(data, "id"));
    const std::string_view word = TRY(requiredStringMember(data, "type"));
    if (word == "userMessage") // the host has told it already
        return {};
    const auto* const kind = std::ranges::find(itemKinds, word, &ItemKind::word);
    // A type without a row is told as unknown if isShownWord accepts its word, and refused
    // otherwise.
    if (kind == std::end(itemKinds))
        return isShownWord(word) ? tellUnknown(line, TRY(line.arena.copy(fmt::format("item {}", word))))
                                 : Error::UnsupportedProviderVariant;
    const Item item{data, line, line.method == "item/completed"};
    // Of an earlier turn only the end of its tools is news.
    if (base.scope == ProviderRecordScope::Historical && !(item.isWhole && isTool(kind->kind)))
        return {};

    FieldCheck check;
    Fields fields(data, check);
    // An item that tells nothing when it begins isn't checked then either, though its id and type
    // above still are.
    if (item.isWhole || !kind->isOnlyWhole)
        kind->check(fields);
    TRY(check.outcome);
    if (kind->isOnlyWhole && !item.isWhole)
        return {};

    ProviderRecord record = base;
    record.kind = kind->kind;
    record.eventId = id;
    record.role = MessageRole::Assistant;
    if (kind->kind == Message || kind->kind == Reasoning)
        record.contentId = id;
    if (kind->kind == Message)
        record.messageId = id;
    else
        record.data = wholeLine(data);
    if (isTool(kind->kind))
        record.toolId = id;
    // A name taken from the item comes first, then the fixed one. A reasoning item has neither and
    // keeps the name of the base record.
    if (!kind->nameFrom.empty())
        record.name = fields.textOf(kind->nameFrom);
    else if (!kind->name.empty())
        record.name = kind->name;
    if (kind->fill)
        TRY(kind->fill(item, record));
    // The message goes into the list before its questions are looked at, so if addFollowups fails,
    // the list already holds the message.
    TRY(line.records.add(record));
    // Questions count only in a message without a parent tool. The message row is told only when
    // whole, so the form comes with the completed item and not when it begins.
    const bool asks = kind->kind == Message && !base.parentToolId && optionalMember(data, "questions");
    return asks ? addFollowups(line, data, record) : Outcome();
}

} // namespace korvo::host::codex
