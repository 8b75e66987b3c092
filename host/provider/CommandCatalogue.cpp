/*
 * Collects the commands that an agent offers, tidied and limited, and writes them as JSON with
 * their source. `add` takes one entry at a time and silently drops what it can't use, so a bad
 * entry doesn't spoil the rest.
 */
#include "host/provider/CommandCatalogue.h"

#include "base/Text.h"
#include "host/provider/Members.h"

#include <algorithm>

namespace korvo::host {
namespace {

constexpr std::size_t mostCommands = 128;

std::string_view description(const json::Value* text, std::size_t longest)
{
    constexpr std::string_view blanks = " \t\r\n";
    std::string_view words = text ? text->string().value_or("") : "";
    // For blanks alone the search gives npos; without the minimum, more would be removed than
    // there is. Below, npos + 1 wraps to 0 and leaves nothing.
    words.remove_prefix(std::min(words.find_first_not_of(blanks), words.size()));
    words = words.substr(0, words.find_last_not_of(blanks) + 1);
    return isPrintable(words, words.size()) ? utf8Prefix(words, longest) : std::string_view();
}

} // namespace

bool isCommandName(std::string_view name)
{
    const auto fits = [](char character) {
        const char low = lowered(character);
        return (low >= 'a' && low <= 'z') || (low >= '0' && low <= '9') || std::string_view("-.:_").contains(low);
    };
    return !name.empty() && name.size() <= 64 && std::ranges::all_of(name, fits);
}

void CommandCatalogue::add(const json::Value& entry)
{
    // An entry is an object with a name, or the bare name itself; "/help" and "help" are the same
    // command.
    const json::Value* const named = entry.isObject() ? entry.find("name") : &entry;
    std::string_view name = named ? named->string().value_or("") : "";
    if (name.starts_with('/'))
        name.remove_prefix(1);
    // The first entry of a name wins. Case counts: "Help" and "help" both stay.
    const bool repeated = std::ranges::find(commands_, name, &CatalogueCommand::name) != commands_.end();
    if (commands_.size() == mostCommands || !isCommandName(name) || repeated)
        return;
    const json::Value* const input = entry.find("input");
    commands_.push_back(
        {name, description(entry.find("description"), 512), description(input ? input->find("hint") : nullptr, 256)});
}

void writeJson(json::Writer& writer, const CommandCatalogue& catalogue)
{
    writer.beginObject().member("source", catalogue.source_).member("commands", catalogue.commands_).endObject();
}

} // namespace korvo::host
