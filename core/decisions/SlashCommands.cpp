/*
 * Reads a list of slash commands out of JSON. The list is looked for in three places, its source
 * and length are checked, and then each command is read in turn; the first bad one ends the whole
 * read through `TRY`. Texts are copied into the result, which therefore outlives the local arena.
 */
#include "core/decisions/SlashCommands.h"

#include "base/JsonValue.h"
#include "base/Text.h"

namespace korvo::core {
namespace {

constexpr std::size_t mostCommands = 128;

const json::Value* present(const json::Value& object, std::string_view name)
{
    const json::Value* const value = object.find(name);
    return value != nullptr && !value->isNull() ? value : nullptr;
}

// `commands` at the top goes first. Otherwise `korvoCommands` is looked for in `data` if there is
// one, else at the top; with `data` present, a list beside it is not seen. Null counts as absent,
// so `"commands":null` falls through.
const json::Value* findList(const json::Value& root)
{
    if (const json::Value* const commands = present(root, "commands"))
        return commands;
    const json::Value* const data = present(root, "data");
    return present(data != nullptr ? *data : root, "korvoCommands");
}

bool isName(std::string_view name)
{
    return !name.empty() && name.size() <= 64 && std::ranges::all_of(name, [](char character) {
        const char low = lowered(character);
        return (low >= 'a' && low <= 'z') || (low >= '0' && low <= '9') || std::string_view("._:-").contains(low);
    });
}

// Absent and null give an empty text. One that is too long is refused, not cut; the limit counts
// bytes.
Result<std::string> readText(const json::Value& command, std::string_view name, std::size_t longest)
{
    const json::Value* const value = present(command, name);
    if (value == nullptr)
        return std::string();
    const std::optional<std::string_view> text = value->string();
    if (!text || text->size() > longest)
        return Error::Malformed;
    return std::string(*text);
}

Result<SlashCommand> readCommand(const json::Value& command)
{
    // 65 leaves room for the slash before 64 characters. Just one slash is taken off, so "//a"
    // becomes "/a" and `isName` refuses it.
    SlashCommand read{.name = TRY(readText(command, "name", 65))};
    if (read.name.starts_with('/'))
        read.name.erase(0, 1);
    if (!isName(read.name))
        return Error::Malformed;
    read.description = TRY(readText(command, "description", 512));
    read.hint = TRY(readText(command, "hint", 256));
    return read;
}

} // namespace

Result<std::optional<SlashCommands>> readSlashCommands(std::string_view json)
{
    Arena arena;
    const auto root = readJsonObject(json, arena);
    if (!root)
        return Error::Malformed;
    const json::Value* const list = findList(*root);
    if (list == nullptr)
        return std::nullopt;
    const json::Value* const source = list->find("source");
    const json::Value* const commands = list->find("commands");
    const std::string_view name = source != nullptr ? source->string().value_or("") : "";
    const auto known = valueNamed<SlashCommands::Source>(name);
    // The length is checked before any command is read. An empty array passes and gives an empty
    // list, which is different from none.
    if (!known || commands == nullptr || !commands->isArray() || commands->elements().size() > mostCommands)
        return Error::Malformed;
    SlashCommands read{.source = *known};
    for (const json::Value& command : commands->elements())
        read.commands.push_back(TRY(readCommand(command)));
    return read;
}

} // namespace korvo::core
