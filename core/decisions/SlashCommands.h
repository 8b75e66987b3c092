#pragma once

#include "base/RecordNames.h"
#include "base/Result.h"

#include <optional>
#include <string>
#include <vector>

// The slash commands that a session's agent offers, as its host tells of them.
namespace korvo::core {

struct SlashCommand {
    std::string name; // without the slash: 1 to 64 letters, digits and "._:-"
    std::string description;
    std::string hint; // what to type behind it

    friend bool operator==(const SlashCommand&, const SlashCommand&) = default;
};

struct SlashCommands {
    enum class Source : std::uint8_t { Acp, Claude };

    Source source{};
    std::vector<SlashCommand> commands; // at most 128

    friend bool operator==(const SlashCommands&, const SlashCommands&) = default;
};

constexpr auto names(Enumeration<SlashCommands::Source>)
{
    return enumeration<SlashCommands::Source>(
        {{"acp", SlashCommands::Source::Acp}, {"claude", SlashCommands::Source::Claude}});
}

// From a session's status, a record or the record's data alone. None when there is no list in it; a list that is wrong
// in any part is refused whole, as `Malformed`.
Result<std::optional<SlashCommands>> readSlashCommands(std::string_view json);

} // namespace korvo::core
