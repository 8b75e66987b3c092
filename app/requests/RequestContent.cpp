/*
 * Turns an item of a conversation into what a person reads before deciding, and into the words for
 * how it ended. read parses the item's detail as JSON: questions become Question entries, and
 * other values are flattened by Parts into named lines. Text for the screen goes through
 * withMarks, which makes hidden characters visible. Ids and labels of options stay as they came,
 * because they go back to the host as the answer.
 */
#include "app/requests/RequestContent.h"

#include "base/JsonValue.h"
#include "base/Text.h"
#include "localization/texts/requests.h"

#include <algorithm>
#include <fmt/format.h>
#include <unicode/uchar.h>

namespace korvo {
namespace {

// In bytes: 60 Latin letters, but only 30 Cyrillic ones.
constexpr std::size_t longestShort = 60;

// Members by which an agent's program and the host find a request again. They stand around what the tool gets, and only
// there they are passed over: a tool may have an argument of the same name.
std::span<const std::string_view> addresses(AgentKind agent)
{
    static constexpr std::string_view acp[] = {"sessionId", "options", "toolCallId", "status", "kind"};
    static constexpr std::string_view codex[] = {"threadId", "turnId", "itemId", "approvalId", "availableDecisions",
                                                 "startedAtMs", "complete", "id", "type", "status"};
    static constexpr std::string_view openCode[] = {"id", "sessionID", "tool", "time"};
    switch (agent) {
    case AgentKind::Acp: return acp;
    case AgentKind::Codex: return codex;
    case AgentKind::OpenCode: return openCode;
    default: return {};
    }
}

// What an agent's program puts around a tool's own values.
bool isWrapper(AgentKind agent, std::string_view name)
{
    return (agent == AgentKind::Acp && name == "toolCall") ||
           (agent == AgentKind::Codex && (name == "korvoReview" || name == "item"));
}

// Flattens nested values into the parts of one content, which must outlive it: {"file": {"path":
// "a"}} becomes the part "file.path" with "a".
class Parts {
public:
    explicit Parts(RequestContent& content) : content_(content) {}

    // Opens wrappers and passes over addresses at each level of them. An Acp agent's rawInput
    // holds the tool's own arguments, so it is opened without a prefix and nothing in it is passed
    // over.
    void addWrapped(AgentKind agent, const json::Value& value)
    {
        const auto known = addresses(agent);
        for (const auto& [name, member] : value.members())
            if (isWrapper(agent, name) && member.isObject())
                addWrapped(agent, member);
            else if (agent == AgentKind::Acp && name == "rawInput" && member.isObject())
                addAll("", member);
            else if (std::ranges::find(known, name) == known.end())
                add(std::string(name), member);
    }

private:
    void addAll(const std::string& prefix, const json::Value& value)
    {
        for (const auto& [name, member] : value.members())
            add(prefix + std::string(name), member);
    }

    // Null is left out; an empty object or list is still shown, as raw JSON.
    void add(std::string name, const json::Value& value)
    {
        if (value.isNull())
            return;
        if (value.isObject() && !value.members().empty())
            return addAll(name + ".", value);
        const auto elements = value.elements();
        // A list of objects is numbered from 1: two edits give "edits 1.path" and "edits 2.path",
        // a single one just "edits.path". A list with anything else in it stays in one piece.
        if (!elements.empty() && std::ranges::all_of(elements, &json::Value::isObject)) {
            for (std::size_t place = 0; place < elements.size(); ++place)
                addAll(elements.size() == 1 ? name + "." : fmt::format("{} {}.", name, place + 1), elements[place]);
            return;
        }
        // A string appears without its quotes, anything else as it stands in the JSON.
        put(std::move(name), withMarks(value.string().value_or(value.raw())));
    }

    void put(std::string name, std::string value)
    {
        // The first command gets its own field, and the same one again is dropped. A different one
        // becomes a part, so it is still seen. A nested one has a prefix in its name and doesn't
        // count here.
        if (name == "command" && (content_.command.empty() || content_.command == value)) {
            content_.command = std::move(value);
            return;
        }
        RequestContent::Part part{std::move(name), std::move(value)};
        if (std::ranges::find(content_.parts, part) == content_.parts.end()) // Codex says some of it twice
            content_.parts.push_back(std::move(part));
    }

    RequestContent& content_;
};

// A member that is missing or isn't a boolean gives otherwise.
bool flag(const json::Value& question, std::string_view name, bool otherwise = false)
{
    const json::Value* const member = question.find(name);
    return member ? member->boolean().value_or(otherwise) : otherwise;
}

std::string textOf(const json::Value& value, std::string_view name)
{
    const json::Value* const member = value.find(name);
    return member ? std::string(member->string().value_or("")) : "";
}

// Whether an answer may be typed. Codex has to ask for it, by mode, by flag or by giving no
// options; OpenCode has to rule it out with isOther false; for the others it may be.
bool allowsOther(AgentKind agent, const json::Value& form, const json::Value& question)
{
    if (agent == AgentKind::Codex)
        return textOf(form, "korvoQuestionMode") == "followup" || flag(question, "isOther") || !question.find("options");
    return agent != AgentKind::OpenCode || flag(question, "isOther", true);
}

RequestContent::Question readQuestion(AgentKind agent, const json::Value& form, const json::Value& question)
{
    RequestContent::Question read{.id = textOf(question, "id"),
                                  .header = withMarks(textOf(question, "header")),
                                  .text = withMarks(textOf(question, "question")),
                                  .several = flag(question, "multiSelect"),
                                  .isSecret = flag(question, "isSecret"),
                                  .allowsOther = allowsOther(agent, form, question)};
    // Answers name their question by this id, so without one the question's unmarked text stands
    // in for it.
    if (read.id.empty())
        read.id = textOf(question, "question");
    // The label is unmarked because it is sent back as the answer; only the description is for
    // reading alone.
    if (const json::Value* const options = question.find("options"))
        for (const json::Value& option : options->elements())
            read.options.push_back({textOf(option, "label"), withMarks(textOf(option, "description"))});
    return read;
}

// Of a question whose answer may destroy something, the options that name what is destroyed; all, if none does.
void markRisks(RequestContent::Question& question, std::string_view action)
{
    // An empty action is named by no option, so then all are risky. With "delete", "Delete it" is
    // risky and "Keep" isn't; with "Yes" and "No", both are.
    const auto names = [&](const RequestContent::Option& option) {
        const auto same = [](char one, char other) { return lowered(one) == lowered(other); };
        return !action.empty() && !std::ranges::search(option.label, action, same).empty();
    };
    const bool isNamed = std::ranges::any_of(question.options, names);
    for (RequestContent::Option& option : question.options)
        option.isRisky = !isNamed || names(option);
}

std::string firstLine(std::string_view text)
{
    // In a text of nothing but blanks the search gives npos, and min then removes the whole text.
    text.remove_prefix(std::min(text.size(), text.find_first_not_of("\n \t")));
    return withMarks(text.substr(0, text.find('\n')));
}

bool isHidden(char32_t character)
{
    if (character == '\n' || character == '\t' || character == 0xFE0E || character == 0xFE0F) // the last two: emoji
        return false;
    // Format characters include U+202E, which reverses the direction of reading, and U+200B, which
    // has no width. Unmarked, they could make a command look like another one.
    const auto kind = u_charType(static_cast<UChar32>(character));
    return kind == U_CONTROL_CHAR || kind == U_FORMAT_CHAR || kind == U_LINE_SEPARATOR || kind == U_PARAGRAPH_SEPARATOR ||
           u_hasBinaryProperty(static_cast<UChar32>(character), UCHAR_DEFAULT_IGNORABLE_CODE_POINT);
}

} // namespace

bool RequestContent::Part::isShort() const
{
    return value.size() <= longestShort && !value.contains('\n');
}

// One pick is a whole answer here; Decisions::choose relies on that.
bool RequestContent::isSimple() const
{
    return questions.size() == 1 && !questions[0].several && !questions[0].isSecret && !questions[0].options.empty();
}

// One secret question, or one with neither options nor room for typing, rules out answering them
// all. No questions means no as well.
bool RequestContent::canAnswer() const
{
    return !questions.empty() && std::ranges::all_of(questions, [](const Question& question) {
        return !question.isSecret && (question.allowsOther || !question.options.empty());
    });
}

// Fills first what the item says itself, then what its detail adds.
RequestContent RequestContent::read(const ConversationItem& item)
{
    RequestContent content{.isApproval = item.kind == ConversationItem::Kind::Approval,
                           .tool = withMarks(item.name),
                           .text = withMarks(item.text),
                           .canApprove = item.canApprove.value_or(false),
                           .isRisky = item.risk == CommandRisk::Destructive,
                           .action = withMarks(item.riskAction),
                           .reason = withMarks(item.reviewReason),
                           .wasRejected = item.requestState == core::RequestState::AnswerRejected};
    if (item.risk != CommandRisk::Normal)
        content.warning = withMarks(item.riskReason);
    Arena arena;
    const auto detail = json::parse(item.detail, arena);
    if (!detail || !detail->isObject()) { // then as it stands: nothing is kept back
        content.command = withMarks(item.command);
        // This part has no name, since the detail couldn't be taken apart.
        if (!item.detail.empty() && item.detail != "null")
            content.parts.push_back({"", withMarks(item.detail)});
        return content;
    }
    const json::Value* const questions = detail->find("questions");
    // An item of this kind without questions in its detail goes on below and is shown as parts.
    if (item.kind == ConversationItem::Kind::Question && questions) {
        for (const json::Value& question : questions->elements())
            content.questions.push_back(readQuestion(item.provider, *detail, question));
        // Compared with the unmarked action, as the labels are unmarked too.
        if (item.risk == CommandRisk::Destructive)
            for (Question& question : content.questions)
                markRisks(question, item.riskAction);
        return content;
    }
    // The command is taken from the detail here, by put, and not from the item.
    Parts(content).addWrapped(item.provider, *detail);
    // Both sides have gone through withMarks, so equal texts are still equal.
    if (std::ranges::find(content.parts, content.reason, &Part::value) != content.parts.end())
        content.reason.clear(); // it stands there already
    return content;
}

// An outcome not named here stays Handled. Withdrawn and closed requests return early, without
// subject or place, as nobody's decision ended them.
RequestEnding RequestEnding::of(const ConversationItem& item)
{
    RequestEnding ending{.kind = Kind::Handled, .subject = subjectOf(item)};
    if (item.outcome == RequestOutcome::Withdrawn)
        return {.kind = Kind::Withdrawn};
    if (item.outcome == RequestOutcome::Closed)
        return {.kind = Kind::Closed};
    if (item.outcome == RequestOutcome::Approved)
        ending.kind = Kind::Allowed;
    else if (item.outcome == RequestOutcome::Denied)
        ending.kind = Kind::Denied;
    else if (item.outcome == RequestOutcome::Answered)
        ending = {.kind = Kind::Answered, .subject = withMarks(item.answer)};
    // This computer comes before a device's name; with neither, the place stays empty.
    ending.place = item.decidedLocally       ? texts::onThisComputer()
                   : item.decidedBy.empty() ? ""
                                            : texts::onDevice(withMarks(item.decidedBy));
    return ending;
}

// The command if there is one, else the path, else the text, and of that the first line that isn't
// blank.
std::string subjectOf(const ConversationItem& item)
{
    return firstLine(!item.command.empty() ? item.command : !item.path.empty() ? item.path : item.text);
}

// Writes hidden characters as their code and unreadable bytes as their value: an escape character
// becomes ⟨U+001B⟩, a lone byte FF ⟨0xFF⟩. Line breaks and tabs stay, so the result can have
// several lines.
std::string withMarks(std::string_view text)
{
    std::string shown;
    shown.reserve(text.size());
    while (!text.empty()) {
        const auto next = static_cast<unsigned char>(text.front());
        if (next >= 0x20 && next < 0x7F) { // most of it
            // Copies a whole run of plain ASCII at once. The run has at least the character just
            // looked at, so the loop moves on.
            const auto plain = std::ranges::find_if(text, [](unsigned char one) { return one < 0x20 || one >= 0x7F; });
            const auto length = static_cast<std::size_t>(plain - text.begin());
            shown += text.substr(0, length);
            text.remove_prefix(length);
            continue;
        }
        const CodePoint character = firstCodePoint(text);
        // Length 0 means that no character can be read here; one byte is taken all the same, or
        // the loop wouldn't end.
        const std::size_t length = std::max<std::size_t>(1, character.length);
        if (character.length == 0)
            shown += fmt::format("⟨0x{:02X}⟩", next);
        else if (isHidden(character.value))
            shown += fmt::format("⟨U+{:04X}⟩", static_cast<std::uint32_t>(character.value));
        else
            shown += text.substr(0, length);
        text.remove_prefix(length);
    }
    return shown;
}

} // namespace korvo
