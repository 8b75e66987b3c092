/*
 * Turns a GuardianCommand into the words of a command line and back, and reads the setting for the
 * adoption window. The writer and the reader share one fixed order of places, with the agent's
 * arguments last because their number varies. The reader takes nothing on faith: count, flags,
 * paths and numbers are checked before a command is built, and the first mismatch gives
 * `InvalidArgument`.
 */
#include "host/process/guardian/GuardianCommand.h"

#include <charconv>

namespace korvo::host {
namespace {

// Indexes into the command line, with the host's name at 0. The order has to match the list in
// guardianCommandLine, and `arguments` comes out as 11, the first place of the open-ended rest.
enum Place : std::size_t {
    subcommand = 1,
    incarnation,
    epoch,
    flags,
    window,
    stateDirectory,
    folder,
    program,
    home,
    userHome,
    arguments,
};
constexpr std::size_t flagCount = 7;

// Accepts one spelling per number: with 1 to 300, "300" passes, while "301" is out of range, "30s"
// leaves characters over and "030" starts with a zero. Empty text fails in from_chars.
template <class Number>
std::optional<Number> numberIn(std::string_view text, Number least, Number most)
{
    Number number{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || end != text.data() + text.size() || number < least || number > most ||
        text.starts_with('0'))
        return std::nullopt;
    return number;
}

bool isFlags(std::string_view text)
{
    // The size is tested first, so the indexes after it stay inside the text.
    if (text.size() != flagCount || text[2] != '0' || text[5] < '0' || text[5] > '2')
        return false;
    return std::ranges::all_of(std::array{0, 1, 3, 4, 6}, [&](std::size_t place) {
        return text[place] == '0' || text[place] == '1';
    });
}

} // namespace

Result<std::vector<std::string>> guardianCommandLine(const GuardianCommand& command)
{
    if (command.arguments.empty() || command.arguments.size() > mostAgentArguments)
        return Error::ArgumentLimit;
    const auto flag = [](bool set) { return set ? '1' : '0'; };
    // A terminal that keeps errors, at confinement 2 with the rest off, gets the flags "0100020".
    // The first flag is inverted, and the third is a fixed '0' that isFlags insists on.
    std::vector<std::string> line{
        "korvo-host",
        "guardian",
        command.incarnation.text(),
        fmt::to_string(command.epoch),
        {flag(!command.isTerminal), flag(command.keepsErrors), '0', flag(command.scope), flag(command.opensProgram),
         static_cast<char>('0' + command.confinement), flag(command.confinementOption)},
        fmt::to_string(command.adoption.count()),
        command.stateDirectory,
        command.folder,
        command.program,
        command.home,
        command.userHome,
    };
    std::ranges::copy(command.arguments, std::back_inserter(line));
    return line;
}

Result<GuardianCommand> readGuardianCommandLine(std::span<const std::string> line)
{
    // The size comes first here too: 12 to 104 words, which is 11 fixed places and 1 to 93
    // arguments.
    if (line.size() <= Place::arguments || line.size() > Place::arguments + mostAgentArguments ||
        line[subcommand] != "guardian" || !isFlags(line[flags]))
        return Error::InvalidArgument;
    // `home` and `userHome` aren't held to this, since either may be empty.
    for (const Place path : {Place::stateDirectory, Place::folder, Place::program})
        if (!line[path].starts_with('/'))
            return Error::InvalidArgument;
    const auto id = core::IncarnationId::fromHex(line[incarnation]);
    const auto claimed = numberIn<std::uint64_t>(line[epoch], 1, std::numeric_limits<std::uint64_t>::max());
    const auto seconds = numberIn(line[window], 1, 300);
    if (!id || !claimed || !seconds)
        return Error::InvalidArgument;
    const std::string& flag = line[flags];
    return GuardianCommand{.incarnation = *id,
                           .epoch = *claimed,
                           .isTerminal = flag[0] == '0',
                           .keepsErrors = flag[1] == '1',
                           .scope = flag[3] == '1',
                           .opensProgram = flag[4] == '1',
                           .confinement = flag[5] - '0',
                           .confinementOption = flag[6] == '1',
                           .adoption = std::chrono::seconds(*seconds),
                           .stateDirectory = line[Place::stateDirectory],
                           .folder = line[Place::folder],
                           .program = line[Place::program],
                           .home = line[Place::home],
                           .userHome = line[Place::userHome],
                           .arguments = {line.begin() + Place::arguments, line.end()}};
}

// Leading zeros are cut off before numberIn would refuse them, so "030" gives 30. "000" leaves an
// empty text and is refused.
Result<std::chrono::seconds> adoptionWindow(const char* setting)
{
    if (!setting)
        return GuardianCommand().adoption;
    const std::string_view digits = setting;
    const auto seconds = numberIn(digits.substr(std::min(digits.find_first_not_of('0'), digits.size())), 1, 300);
    if (!seconds)
        return Error::InvalidArgument;
    return std::chrono::seconds(*seconds);
}

} // namespace korvo::host
