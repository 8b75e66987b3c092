/*
 * Takes the catalogue of commands that an agent tells in a record and keeps it as JSON in the
 * store, one value for a session. A record first passes cheap tests of its kind and text, and only
 * then is it parsed. The list is checked whole before anything is written, so one bad entry
 * refuses all of it.
 */
#include "host/ingest/AgentReports.h"
#include "host/provider/CommandCatalogue.h"
#include "host/provider/Members.h"
#include "host/store/Meta.h"

namespace korvo::host {
namespace {

// The limits are inclusive, and the two lengths count bytes, not characters.
constexpr std::size_t mostCommands = 128;
constexpr std::size_t longestDescription = 512;
constexpr std::size_t longestHint = 256;

// As clients read it in the session's status.
struct StoredCatalogue {
    std::string_view source;
    std::span<const CatalogueCommand> commands;
};

constexpr auto members(Record<StoredCatalogue>)
{
    return record(required("source", &StoredCatalogue::source), required("commands", &StoredCatalogue::commands));
}

Result<CatalogueCommand> readCommand(const json::Value& entry)
{
    if (!entry.isObject())
        return Error::InvalidProviderMessage;
    CatalogueCommand command{.name = TRY(requiredStringMember(entry, "name")),
                             .description = TRY(optionalString(entry, "description")).value_or(""),
                             .hint = TRY(optionalString(entry, "hint")).value_or("")};
    // Only one slash goes: "/build" becomes "build", while "//build" reaches the check of names as
    // "/build".
    if (command.name.starts_with('/'))
        command.name.remove_prefix(1);
    const bool fits = isCommandName(command.name) && command.description.size() <= longestDescription &&
                      command.hint.size() <= longestHint;
    return fits ? Result<CatalogueCommand>(command) : Error::InvalidProviderMessage;
}

} // namespace

Outcome followCommands(Store& store, const core::SessionTarget& session, const ProviderRecord& record, Arena& arena)
{
    // The search in the text only spares most records the parsing. The word may also stand deeper
    // in the data or in a value, so the lookup after the parsing decides.
    const bool mayTell = record.kind == ProviderRecordKind::Session || record.name == "available_commands_update";
    if (!mayTell || !record.data.text.contains("\"korvoCommands\""))
        return {};
    const json::Value data = TRY(json::parse(record.data.text, arena));
    const json::Value* const told = data.find("korvoCommands");
    if (!told)
        return {};
    if (!told->isObject())
        return Error::InvalidProviderMessage;
    const std::string_view source = TRY(requiredStringMember(*told, "source"));
    const json::Value list = TRY(requiredMember(*told, "commands"));
    // 128 commands pass and 129 don't. An empty list is valid and replaces the one that was stored
    // before.
    if ((source != "acp" && source != "claude") || !list.isArray() || list.elements().size() > mostCommands)
        return Error::InvalidProviderMessage;
    std::vector<CatalogueCommand> commands;
    for (const json::Value& entry : list.elements())
        commands.push_back(TRY(readCommand(entry)));

    // Agents tell it again with each turn.
    const std::string key = "commands/v1/" + session.session.text();
    const std::string catalogue = TRY(json::toText(StoredCatalogue{source, commands}));
    // The texts are compared, so the same commands in another order count as a change.
    return TRY(readMetaText(store, key)) == catalogue ? Outcome() : writeMetaText(store, key, catalogue);
}

} // namespace korvo::host
