#pragma once

#include "base/JsonRecord.h"

#include <memory_resource>
#include <vector>

// The slash commands and skills that an agent offers. Each announcement replaces the one before it; clients find it in
// the record's data under "korvoCommands".
namespace korvo::host {

struct CatalogueCommand {
    std::string_view name; // without the slash
    std::string_view description;
    std::string_view hint; // what to type behind it
};

constexpr auto members(Record<CatalogueCommand>)
{
    return record(required("name", &CatalogueCommand::name),
                  required("description", &CatalogueCommand::description),
                  required("hint", &CatalogueCommand::hint));
}

// Without its slash: 1 to 64 letters, digits and "-.:_".
bool isCommandName(std::string_view name);

// Agents are careless here: an entry that is malformed, repeated or one too many is passed over.
class CommandCatalogue {
public:
    CommandCatalogue(std::string_view source, Arena& arena) : source_(source), commands_(&arena) {}

    void add(const json::Value& entry); // a name, or an object with `name`, `description` and `input.hint`
    friend void writeJson(json::Writer& writer, const CommandCatalogue& catalogue);

private:
    std::string_view source_;
    std::pmr::vector<CatalogueCommand> commands_;
};

} // namespace korvo::host
