/*
 * Turns the JSON that describes a tool run into a command, a diff, an output, an exit code and a
 * duration. readToolValues asks a helper for each of them, and the helpers share only the arena.
 * Members are looked up with findNested, which also reaches into the objects below, or with
 * stringMember, which doesn't. For the diff several shapes are tried in turn, and the order
 * decides when more than one would fit. Each text is gathered in a LimitedText, whose finish comes
 * last because it cuts the text and turns zero bytes into blanks.
 */
#include "core/records/items/ToolValues.h"

#include "core/records/items/EditDiff.h"
#include "core/records/provider/RecordFields.h"

namespace korvo::core {
namespace {

// These three agree with what itemTexts allows for command, diff and output, so a change here has
// to be made there too.
constexpr std::size_t commandLimit = 4096;
constexpr std::size_t diffLimit = 65'536;
constexpr std::size_t outputLimit = 16'384;

using Names = std::initializer_list<std::string_view>;

std::optional<std::string_view> stringMember(const json::Value& object, std::string_view name)
{
    const json::Value* const member = object.find(name);
    return member != nullptr ? member->string() : std::nullopt;
}

// Absent, not a number and out of range all give nullopt: 3000000000 read as std::int32_t is
// dropped, not wrapped.
template <std::integral Number>
std::optional<Number> findNumber(const json::Value& data, Names names)
{
    const json::Value* const value = findNested(data, names);
    if (value == nullptr || !value->isNumber())
        return std::nullopt;
    const auto number = wholeNumber<Number>(value->raw());
    return number ? std::optional(*number) : std::nullopt;
}

std::string_view outputOf(const json::Value& data, Arena& arena)
{
    const json::Value* const value = findNested(data, {"aggregatedOutput", "output", "stdout"});
    std::string_view output = value != nullptr ? value->string().value_or(std::string_view()) : std::string_view();
    // The end of an output is kept, not its start, so the front goes before LimitedText sees it.
    // The cut may fall inside a UTF-8 character; the loop then drops its remaining bytes, which
    // have the form 10xxxxxx. What is left fits the limit, so finish only replaces zero bytes.
    output.remove_prefix(output.size() - std::min(output.size(), outputLimit));
    while (!output.empty() && (static_cast<Byte>(output.front()) & 0xC0) == 0x80)
        output.remove_prefix(1);
    LimitedText text(outputLimit, arena);
    return (text << output).finish();
}

// A file edit told by the texts before and after it. False when `edit` isn't one.
bool appendReplacement(LimitedText& diff, const json::Value& edit)
{
    constexpr std::pair<std::string_view, std::string_view> names[] = {{"old_string", "new_string"},
                                                                       {"oldString", "newString"}};
    // Both texts must be strings and spelled in the same style; old_string beside newString is no
    // edit.
    for (const auto& [before, after] : names) {
        const auto old = stringMember(edit, before), now = stringMember(edit, after);
        if (old && now) {
            appendHunk(diff, *old, *now);
            return true;
        }
    }
    return false;
}

void appendFinished(LimitedText& diff, std::string_view text)
{
    if (!text.empty())
        diff << text << (text.ends_with('\n') ? "" : "\n");
}

void appendPath(LimitedText& diff, const json::Value& file)
{
    const auto path = stringMember(file, "path");
    if (path && !path->empty())
        diff << "--- a/" << *path << "\n+++ b/" << *path << "\n";
}

// One file of a list of changes, as the content of a new or deleted file or as a diff of its own.
void appendChange(LimitedText& diff, const json::Value& change)
{
    // There is a string here because diffOf lets only changes with one through. For an added or
    // deleted file it is the bare content, unless it starts with "@@" and so is a diff already.
    const std::string_view text = *stringMember(change, "diff");
    const json::Value* const kind = change.find("kind");
    const auto type = kind != nullptr ? stringMember(*kind, "type") : std::nullopt;
    if (type == "add" && !text.starts_with("@@"))
        appendHunk(diff, "", text);
    else if (type == "delete" && !text.starts_with("@@"))
        appendHunk(diff, text, "");
    else
        appendFinished(diff, text);
}

void appendBlock(LimitedText& diff, const json::Value& block)
{
    appendHunk(diff, stringMember(block, "oldText").value_or(""), stringMember(block, "newText").value_or(""));
}

void appendFiles(LimitedText& diff, const json::Value& files, bool (*isFile)(const json::Value&),
                 void (*append)(LimitedText&, const json::Value&))
{
    for (const json::Value& file : files.elements()) {
        if (!isFile(file))
            continue;
        // Paths are needed only to tell files apart. The count includes elements that aren't
        // files: a text block beside one diff block is enough for a header.
        if (files.elements().size() > 1)
            appendPath(diff, file);
        append(diff, file);
    }
}

std::string_view diffOf(const ProviderRecord& record, const json::Value& data, Arena& arena)
{
    LimitedText diff(diffLimit, arena);
    if (appendReplacement(diff, data))
        return diff.finish();
    // A member "edits" settles the matter even if it is no list: {"edits":7,"diff":"x"} gives an
    // empty diff. Elements that aren't edits add nothing.
    if (const json::Value* const edits = data.find("edits")) {
        for (const json::Value& edit : edits->elements())
            appendReplacement(diff, edit);
        return diff.finish();
    }
    // Only for these names is a plain string the new content of a file; for a tool such as "Read"
    // the same member says nothing of a change.
    if (record.name == "Write" || record.name == "NotebookEdit") {
        auto written = stringMember(data, "content");
        if (!written)
            written = stringMember(data, "new_source");
        if (written) {
            appendHunk(diff, "", *written);
            return diff.finish();
        }
    }
    if (const json::Value* const changes = findNested(data, {"changes"}))
        appendFiles(
            diff, *changes, [](const json::Value& file) { return stringMember(file, "diff").has_value(); },
            appendChange);
    else if (const json::Value* const content = findNested(data, {"content"}))
        appendFiles(
            diff, *content, [](const json::Value& block) { return stringMember(block, "type") == "diff"; },
            appendBlock);
    else if (const json::Value* const finished = findNested(data, {"diff"}); finished != nullptr && finished->string())
        appendFinished(diff, *finished->string());
    return diff.finish();
}

} // namespace

// Depth first: all names are tried on the object itself, in their order, before its members are
// entered. So a later name here wins over an earlier one further down, and the first member's
// objects win over those of its siblings. The depths 0, 1 and 2 are searched.
const json::Value* findNested(const json::Value& value, Names names, int depth)
{
    constexpr int deepest = 2;
    for (const std::string_view name : names)
        if (const json::Value* const member = value.find(name); member != nullptr && !member->isNull())
            return member;
    if (depth == deepest)
        return nullptr;
    for (const json::Member& member : value.members())
        if (member.name != "korvoReview")
            if (const json::Value* const found = findNested(member.value, names, depth + 1))
                return found;
    return nullptr;
}

std::string_view readToolCommand(const ProviderRecord& record, const json::Value& data, Arena& arena)
{
    LimitedText command(commandLimit, arena);
    const json::Value* const value = findNested(data, {"command", "cmd"});
    // The name stands in only when no command member was found. One that is neither text nor a
    // list leaves the command empty.
    if (value == nullptr) {
        if (record.kind == ProviderRecordKind::Command)
            command << record.name.value_or(std::string_view());
        return command.finish();
    }
    command << value->string().value_or(std::string_view());
    // Parts that aren't text are passed over without a blank of their own: ["git",3,"status"]
    // becomes "git status".
    bool first = true;
    for (const json::Value& part : value->elements())
        if (const auto text = part.string())
            command << (std::exchange(first, false) ? "" : " ") << *text;
    return command.finish();
}

ToolValues readToolValues(const ProviderRecord& record, const json::Value& data, Arena& arena)
{
    // Read as signed, so that a negative duration can be told and dropped. An empty optional
    // compares as less than 0, so the one test below covers absence too.
    const auto duration = findNumber<std::int64_t>(data, {"durationMs"});
    return {
        .command = readToolCommand(record, data, arena),
        .diff = diffOf(record, data, arena),
        .output = outputOf(data, arena),
        .exitCode = findNumber<std::int32_t>(data, {"exitCode", "exit_code", "exit"}),
        .duration = duration >= 0 ? std::optional<std::uint64_t>(*duration) : std::nullopt,
    };
}

} // namespace korvo::core
