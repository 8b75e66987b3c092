/*
 * Asks an installed agent program what it offers and then holds the start of a real conversation
 * with it. Claude's help text is searched for the declared options and choices, while Codex writes
 * its schemas into a folder that `checkCodexSchema` reads. Only when that has passed is the
 * program launched with its declared arguments and greeted, and its reply judged. The parsing
 * helpers work on views into the help text, which must outlive them.
 */
#include "host/provider/programs/Conformance.h"

#include "host/provider/Members.h"
#include "host/provider/programs/CodexSchema.h"
#include "host/provider/programs/Greetings.h"
#include "host/provider/programs/ProbeWalls.h"
#include "host/provider/programs/ProgramDeclaration.h"

#include <algorithm>
#include <sys/stat.h>

namespace korvo::host {
namespace {

// The greeting carries this id and `greet` waits for the reply to the same one, so both must use
// this constant.
constexpr std::string_view requestId = "korvo-qualify-init";
constexpr std::size_t longestHelp = 262'144;
constexpr std::size_t longestOutput = 16'384;

std::vector<std::string> owned(std::span<const std::string_view> words)
{
    return {words.begin(), words.end()};
}

std::size_t blanksAt(std::string_view line)
{
    // A line of blanks alone gives its full length instead of `npos`, which keeps the callers'
    // `remove_prefix` within the line.
    return std::min(line.find_first_not_of(' '), line.size());
}

// The option that a line of the help text explains: "  -p, --print  Prints the answer". Empty for other lines.
std::string_view optionOf(std::string_view line)
{
    const std::size_t indentation = blanksAt(line);
    // Deeper lines are descriptions that wrap, and an option named at their start isn't being
    // explained there.
    if (indentation < 2 || indentation > 6)
        return {};
    line.remove_prefix(indentation);
    if (line.size() > 4 && line[0] == '-' && line[1] != '-' && line.substr(2, 2) == ", ") {
        line.remove_prefix(4);
        line.remove_prefix(blanksAt(line));
    }
    if (!line.starts_with("--"))
        return {};
    // The search starts behind the two dashes, so a bare "--" ends at 2 and is refused. In
    // "--print  Prints" it ends at 7, on a blank, and gives "--print". "--print2" is refused
    // whole, since a digit may not follow the name.
    const std::size_t end = std::min(line.find_first_not_of("abcdefghijklmnopqrstuvwxyz-", 2), line.size());
    if (end == 2 || (end < line.size() && !std::string_view(" =[").contains(line[end])))
        return {};
    return line.substr(0, end);
}

// All that the help text says about an option, up to the next one.
std::string_view entryOf(std::string_view help, std::string_view option)
{
    std::size_t begin = std::string_view::npos;
    for (std::size_t at = 0; at < help.size();) {
        const std::size_t end = std::min(help.find('\n', at), help.size());
        const std::string_view line = help.substr(at, end - at);
        const std::string_view named = optionOf(line);
        // The first line that explains the option opens the entry. Another option, or a line
        // indented by fewer than four blanks, such as an empty one, closes it, so choices of the
        // next option are never counted for this one.
        if (begin == std::string_view::npos && named == option)
            begin = at;
        else if (begin != std::string_view::npos && (!named.empty() || !line.starts_with("    ")))
            return help.substr(begin, at - begin);
        at = end + 1;
    }
    return begin == std::string_view::npos ? std::string_view() : help.substr(begin);
}

bool offersChoice(std::string_view entry, std::string_view choice)
{
    // The quotes keep "auto" from being found inside a longer word.
    return entry.contains(fmt::format("\"{}\"", choice));
}

// Leaving without a word is an answer, too.
Result<json::Value> greet(ProviderChannel& program, std::string_view greeting, ProviderChannel::Reply kind)
{
    const Outcome written = program.write(greeting);
    auto answer = written ? program.awaitReply(requestId, kind) : Result<json::Value>(written.error());
    // Quitting turns any failure to write or to read into a verdict on the program. If it still
    // runs, the original error stays, so a slow reply isn't taken for a missing feature.
    return !answer && program.hasQuit() ? Result<json::Value>(Error::ProviderConformanceFailed) : answer;
}

} // namespace

bool offersClaudeOptions(std::string_view help)
{
    const ProgramDeclaration& declared = *programDeclaration(ProviderKind::Claude);
    const std::string_view modes = entryOf(help, "--permission-mode");
    return std::ranges::none_of(declared.requiredHelpOptions,
                                [&](std::string_view option) { return entryOf(help, option).empty(); }) &&
           std::ranges::all_of(declared.requiredChoices.members(),
                               [&](const json::Member& choice) {
                                   // The value is dereferenced unchecked, so each entry of
                                   // `required_choices` in the declaration must be a string.
                                   return offersChoice(entryOf(help, choice.name), *choice.value.string());
                               }) &&
           std::ranges::all_of(declared.permissionModeChoices,
                               [&](std::string_view mode) { return offersChoice(modes, mode); });
}

Outcome probeClaudeConformance(const WalledProgram& program)
{
    const ProgramOutput help = TRY(runProviderCommand(program.run({"--help"}), after(commandTime), longestHelp));
    if (!help.succeeded || !offersClaudeOptions(help.text))
        return Error::ProviderConformanceFailed;

    const auto launch = owned(programDeclaration(ProviderKind::Claude)->launchArguments);
    auto claude = TRY(ProviderChannel::start(program.run(launch), after(conversationTime)));
    const json::Value answer =
        TRY(greet(claude, TRY(claudeInitializeRequest(requestId)), ProviderChannel::Reply::Control));
    if (TRY(requiredStringMember(answer, "subtype")) != "success")
        return Error::ProviderConformanceFailed;
    return {};
}

Outcome probeCodexConformance(const WalledProgram& program, std::string_view version)
{
    const ProgramDeclaration& declared = *programDeclaration(ProviderKind::Codex);
    const std::string schema = program.home() + "/schema";
    // The folder must be new: one that exists already is an error, so schemas left by an earlier
    // run can't be judged in place of this program's.
    if (::mkdir(schema.c_str(), 0700) != 0)
        return Error::ProviderProbeFailed;
    auto command = owned(declared.schemaCommand);
    // The declared command ends with `--out`, which takes the folder as its value.
    command.push_back(schema);
    if (!TRY(runProviderCommand(program.run(std::move(command)), after(commandTime), longestOutput)).succeeded)
        return Error::ProviderConformanceFailed;
    TRY(checkCodexSchema(schema));

    auto codex = TRY(ProviderChannel::start(program.run(owned(declared.launchArguments)), after(conversationTime)));
    const json::Value result =
        TRY(greet(codex, TRY(codexInitializeRequest(requestId)), ProviderChannel::Reply::JsonRpc));
    const std::string_view agent = TRY(requiredStringMember(result, "userAgent"));
    const std::string expected = fmt::format("korvo/{}", version);
    // The version must end where the expected text ends. For "0.165.0", "korvo/0.165.0" alone or
    // with a blank behind it passes, but "korvo/0.165.01" doesn't.
    if (!agent.starts_with(expected) || (agent.size() > expected.size() && agent[expected.size()] != ' '))
        return Error::ProviderConformanceFailed;
    return {};
}

} // namespace korvo::host
