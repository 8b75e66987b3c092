/*
 * Joins the items of a conversation into steps: a call with its result, or a thought. stepsOf()
 * pairs items by toolId in one pass, then takes over unchanged steps from the earlier list and
 * hands the others to makeStep(). That works out kind, target and output once, through kindOf(),
 * targetOf() and outputOf(), so that readers need no further parsing for them. JSON in an item's
 * detail is read by inputsOf() and textBlocks(), which give back strings of their own and nothing
 * at all if it can't be parsed.
 */
#include "content/steps/Step.h"

#include "base/JsonValue.h"
#include "base/Text.h"
#include "content/diff/Diff.h"

#include <unordered_map>

namespace korvo::content {
namespace {

using Item = ConversationItem::Kind;

constexpr std::string_view backgroundWork = "task:";

struct Words {
    Step::Kind kind;
    std::initializer_list<std::string_view> words;
};
// The first that fits counts: a tool that writes todos is for thinking, one that searches the web fetches.
const Words toolWords[] = {
    {Step::Kind::Think, {"todo", "plan", "think"}},
    {Step::Kind::Fetch, {"web", "fetch", "http", "url", "browse", "browser"}},
    {Step::Kind::Read, {"read", "view", "open", "cat"}},
    {Step::Kind::Search, {"grep", "glob", "search", "find", "list", "ls"}},
    {Step::Kind::Edit, {"edit", "write", "patch", "create", "replace", "notebook"}},
    {Step::Kind::Command, {"bash", "shell", "exec", "run", "terminal", "command"}},
};

// "list_dir" and "fetchUrl" are two words each, "HTTPGet" is one.
std::vector<std::string> wordsOf(std::string_view name)
{
    // There is at least one word, even for an empty name. Empty words also come from separators in
    // a row, and match nothing in toolWords.
    std::vector<std::string> words(1);
    char before = ' ';
    for (const char character : name) {
        const bool isUpper = character >= 'A' && character <= 'Z';
        const bool isPart = std::isalnum(static_cast<unsigned char>(character)) || character & 0x80;
        if (!isPart || (isUpper && (std::islower(static_cast<unsigned char>(before)) || std::isdigit(static_cast<unsigned char>(before)))))
            words.emplace_back();
        if (isPart)
            words.back() += lowered(character);
        before = character;
    }
    return words;
}

std::string_view firstLine(std::string_view text)
{
    while (!text.empty()) {
        const std::string_view line = text.substr(0, text.find('\n'));
        if (!line.empty())
            return line;
        // The line was empty, so this character is its line break: "\nnpm test\nmore" gives "npm
        // test".
        text.remove_prefix(1);
    }
    return {};
}

// Texts of a tool's result: one, or a list of blocks, some of which are texts.
std::string textBlocks(const std::string& detail)
{
    Arena arena;
    const auto value = json::parse(detail, arena);
    if (!value)
        return {};
    if (value->string())
        return std::string(*value->string());
    std::string text;
    for (const json::Value& block : value->elements())
        if (const json::Value* part = block.find("text"); part && part->string()) {
            // A break goes between two texts only where the first doesn't end with one: "a\n" and
            // "b" give "a\nb".
            if (!text.empty() && !text.ends_with('\n'))
                text += '\n';
            text += *part->string();
        }
    return text;
}

// A command has no output of its own with some agents: it stands in the result.
std::string outputOf(const ConversationItem& item, const ConversationItem* result)
{
    // The first source that isn't empty counts: the item's own output, then the result's output,
    // its text and last the texts in its detail.
    if (!item.output.empty() || !result)
        return item.output;
    if (!result->output.empty())
        return result->output;
    return !result->text.empty() ? result->text : textBlocks(result->detail);
}

// The text of a call is the JSON of its input as it was streamed, which says nothing to people.
std::string targetOf(const ConversationItem& item, Step::Kind kind)
{
    if (kind == Step::Kind::Think)
        return {};
    // Such an item has readable words in its text, unlike other calls; the description in its
    // input stands in while there are none.
    if (item.toolId.starts_with(backgroundWork)) {
        if (const std::string_view words = firstLine(item.text); !words.empty())
            return std::string(words);
        for (const StepInput& input : inputsOf(item))
            if (input.name == "description")
                return input.value;
        return {};
    }
    // This comes before the path, because a search can have both: with the path "relay" and the
    // pattern "listen", the pattern is the target. Without either input the search goes on like
    // other tools.
    if (kind == Step::Kind::Search)
        for (const StepInput& input : inputsOf(item))
            if (input.isText && (input.name == "pattern" || input.name == "query"))
                return std::string(firstLine(input.value));
    if (!item.path.empty())
        return item.path;
    if (!item.command.empty())
        return std::string(firstLine(item.command));
    if (item.kind != Item::ToolCall)
        return std::string(item.kind == Item::ToolResult ? firstLine(item.text) : "");
    // Numbers, answers and JSON are passed over: {"n":1,"to":"here"} gives "here".
    for (const StepInput& input : inputsOf(item))
        if (input.isText && !firstLine(input.value).empty())
            return std::string(firstLine(input.value));
    return {};
}

Step::Kind kindOf(const ConversationItem& item)
{
    switch (item.kind) {
    case Item::Reasoning: return Step::Kind::Think;
    case Item::FileEdit: return Step::Kind::Edit;
    case Item::Command: return Step::Kind::Command;
    // Only a plain call is judged by its tool's name; the kinds above are already certain.
    case Item::ToolCall: return kindOfTool(item.name);
    default: return Step::Kind::Other;
    }
}

bool isCall(const ConversationItem& item)
{
    return item.kind == Item::ToolCall || item.kind == Item::FileEdit || item.kind == Item::Command;
}

} // namespace

Step::Kind kindOfTool(std::string_view name)
{
    const std::vector<std::string> words = wordsOf(name);
    // The table is the outer loop, so its order decides and not that of the words: "WebSearch" has
    // both "web" and "search", and Fetch stands before Search.
    for (const auto& [kind, known] : toolWords)
        for (const std::string& word : words)
            if (std::ranges::find(known, word) != known.end())
                return kind;
    return Step::Kind::Other;
}

std::vector<StepInput> inputsOf(const ConversationItem& item)
{
    std::vector<StepInput> inputs;
    Arena arena;
    const auto detail = json::parse(item.detail, arena);
    if (!detail)
        return inputs;
    const json::Value* input = &*detail;
    // Each name is looked up in the outer object, so if several are there, the last of this list
    // wins. Without a wrapper the outer object itself is the input.
    for (const std::string_view name : {"rawInput", "input", "arguments"}) // some agents wrap it
        if (const json::Value* inner = detail->find(name); inner && inner->isObject())
            input = inner;
    for (const auto& [name, value] : input->members()) {
        if (value.isNull() || name == "korvoReview")
            continue;
        // A value that isn't text keeps its raw form, so 1 becomes "1" with isText false; true and
        // false also fill `answer`.
        const bool isText = value.string().has_value();
        inputs.push_back({std::string(name), std::string(isText ? *value.string() : value.raw()), isText, value.boolean()});
    }
    return inputs;
}

StepPointer makeStep(ConversationItemPointer call, ConversationItemPointer result, ConversationItemPointer request)
{
    auto step = std::make_shared<Step>();
    // This must come before the moves below, which empty `result` and `request`. One of the three
    // has to be set, since the item is read right after.
    step->item = call ? call : result ? result : request;
    step->result = std::move(result);
    step->request = std::move(request);
    step->id = step->item->id;
    const ConversationItem& item = *step->item;
    const ConversationItem* answer = step->result.get();
    step->kind = kindOf(item);
    step->target = targetOf(item, step->kind);
    step->output = outputOf(item, answer);
    // The result's state goes before the call's, as it comes later. Exit code and duration are
    // taken from the item first and from the result only where the item has none.
    step->state = answer && answer->stepState ? answer->stepState : item.stepState;
    step->exitCode = item.exitCode ? item.exitCode : answer ? answer->exitCode : std::nullopt;
    step->duration = item.duration ? item.duration : answer ? answer->duration : std::nullopt;
    if (!item.diff.empty()) {
        const DiffTotals totals = diffTotals(item.diff);
        step->added = totals.added;
        step->removed = totals.removed;
    }
    return step;
}

Steps stepsOf(std::span<const ConversationItemPointer> items, const Steps& before)
{
    struct Found {
        ConversationItemPointer call, result, request;
    };
    std::vector<Found> found;
    // The keys are views into the items, which the caller's span keeps alive during the pass.
    std::unordered_map<std::string_view, std::size_t> places; // by tool
    for (const ConversationItemPointer& item : items) {
        const bool isResult = item->kind == Item::ToolResult;
        if (!isCall(*item) && !isResult && item->kind != Item::Reasoning)
            continue;
        std::size_t place = found.size();
        // The first item with a toolId fixes the step's place, and later ones with that id find it
        // again. Thoughts and items without an id get a place each.
        if (!item->toolId.empty() && item->kind != Item::Reasoning)
            place = places.try_emplace(item->toolId, place).first->second;
        if (place == found.size())
            found.emplace_back();
        ConversationItemPointer& part = isResult ? found[place].result : found[place].call;
        // A plain call gives way to a later call with its id; a first result, edit or command
        // stays.
        if (!part || part->kind == Item::ToolCall) // an edit or a command says more than the call that it was
            part = item;
    }

    // Items are told apart by address, which works because `before` keeps its own alive, so no
    // address can be used again. An item changed in place would therefore keep its old step.
    std::unordered_map<const ConversationItem*, const StepPointer*> known;
    for (const StepPointer& step : before)
        known.emplace(step->item.get(), &step);
    Steps steps;
    steps.reserve(found.size());
    for (Found& one : found) {
        const auto same = known.find(one.call ? one.call.get() : one.result.get());
        // The result has to be the same as well, or a step whose result has come since would stay
        // without it.
        if (same != known.end() && (*same->second)->result == one.result)
            steps.push_back(*same->second);
        else
            steps.push_back(makeStep(std::move(one.call), std::move(one.result)));
    }
    return steps;
}

} // namespace korvo::content
