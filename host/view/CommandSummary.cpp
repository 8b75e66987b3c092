/*
 * Turns a command, given as separate words, into a line to show to a person, and picks at most one
 * sentence about its risk. summarizeCommand strips leading `env` calls, then looks at the name,
 * the options and the text of what is left, and the first test that holds decides. quoteForShell
 * works apart from that, word by word: plain words stay as they are, the others are quoted, with
 * hidden characters written as escapes. Nothing here runs a command or keeps state between calls.
 */
#include "host/view/CommandSummary.h"

#include "base/Text.h"
#include "core/review/Wrappers.h"

#include <algorithm>
#include <fmt/format.h>

namespace korvo::host {
namespace {

constexpr std::string_view nothingToRun = "Empty resume command.";
constexpr std::string_view runsInlineText = "Runs an inline shell or script command.";
constexpr std::string_view runsThroughEnv = "Runs a command through env wrapper.";
constexpr std::string_view deletesFolders = "Deletes files recursively.";
constexpr std::string_view runsDownload = "Runs a script downloaded from the internet.";

constexpr std::string_view shells[] = {"sh", "bash", "zsh", "dash", "ksh", "fish", "ash", "csh", "tcsh", "eval"};
constexpr std::string_view interpreters[] = {"python", "perl", "ruby", "node", "bun", "deno",
                                             "php",    "lua",  "awk",  "gawk", "mawk"};

bool isShortOption(std::string_view word)
{
    return word.size() >= 2 && word[0] == '-' && word[1] != '-';
}

// Takes `--command` and `--command=ls` but not `--commander`: behind the option's name there must
// be `=` or nothing.
bool isLongOption(std::string_view word, std::span<const std::string_view> options)
{
    return std::ranges::any_of(options, [&](std::string_view option) {
        return word.starts_with(option) && (word.size() == option.size() || word[option.size()] == '=');
    });
}

// An option says that the program's text stands among its arguments.
bool hasInlineText(CommandWords arguments, std::string_view letters, std::span<const std::string_view> options)
{
    // Ends at the first word that isn't an option: in `bash script.sh -c` the `-c` is meant for
    // the script. In `bash -lc ls` the letter is found inside the bundle `-lc`.
    for (const std::string& argument : arguments) {
        if (!argument.starts_with('-'))
            return false;
        if (isLongOption(argument, options))
            return true;
        if (isShortOption(argument) && argument.find_first_of(letters, 1) != argument.npos)
            return true;
    }
    return false;
}

bool runsText(std::string_view program, CommandWords arguments)
{
    static constexpr std::string_view ofShells[] = {"--command"};
    static constexpr std::string_view ofInterpreters[] = {"--eval", "--print", "--command"};
    return program == "xargs" || program == "osascript" ||
           (isShellName(program) && hasInlineText(arguments, "c", ofShells)) ||
           (isInterpreterName(program) && hasInlineText(arguments, "Ecepr", ofInterpreters));
}

// What `env` runs: behind its options and assignments.
CommandWords behindEnv(CommandWords arguments)
{
    // For `-u HOME FOO=1 rm -r d` the first step drops two words and the second one, which leaves
    // `rm -r d`. The result is empty when `env` is given nothing to run.
    while (!arguments.empty()) {
        const std::string_view word = arguments[0];
        if (word == "--")
            return arguments.subspan(1);
        const bool takesValue = word == "-u" || word == "-C" || word == "-S";
        if (!word.starts_with('-') && word.find('=') == word.npos)
            return arguments;
        // A closing `-u` has no value behind it. The step is cut to the words that are left, as
        // subspan must not go past the end.
        arguments = arguments.subspan(std::min<std::size_t>(takesValue ? 2 : 1, arguments.size()));
    }
    return arguments;
}

// "… | sh"
bool pipesIntoProgram(std::string_view text)
{
    constexpr std::string_view blanks = " \t";
    for (std::size_t pipe = text.find('|'); pipe != text.npos; pipe = text.find('|', pipe + 1)) {
        // With nothing but blanks behind the pipe the search gives npos, which is cut to the
        // text's size because substr throws beyond it. If the word runs to the end of the text,
        // the count below becomes huge, and substr cuts that by itself.
        const std::size_t begin = std::min(text.find_first_not_of(blanks, pipe + 1), text.size());
        const std::string_view word = text.substr(begin, text.find_first_of(" \t\r\n;|&<>()", begin) - begin);
        const std::string_view program = core::lastComponent(word);
        if (isShellName(program) || isInterpreterName(program) || program == "env" || program == "xargs")
            return true;
    }
    return false;
}

// Characters that can't be seen or that turn the text around them.
bool isHidden(char32_t character)
{
    return character < 0x20 || (character >= 0x7F && character <= 0x9F) || character == 0x200E || character == 0x200F ||
           (character >= 0x2028 && character <= 0x202E) || (character >= 0x2066 && character <= 0x2069);
}

bool isPlainWord(std::string_view word)
{
    // An empty word would vanish from the line, so it isn't plain and ends up as `''`. The check
    // for UTF-8 has to come before the loop, which steps by whole code points.
    if (word.empty() || !isUtf8(word) || word.find_first_of("\"#$&'()*;<>?[\\]`| ") != word.npos)
        return false;
    for (std::size_t place = 0; place < word.size(); place += firstCodePoint(word.substr(place)).length)
        if (isHidden(firstCodePoint(word.substr(place)).value))
            return false;
    return true;
}

void appendQuoted(std::string& line, std::string_view word)
{
    line += '\'';
    if (!isUtf8(word)) {
        // A single bad byte has the whole word spelled out, so an `a` behind 0xFF becomes `\x61`.
        // Emptying the word afterwards skips the loop below, which needs valid UTF-8.
        for (const unsigned char byte : word)
            line += fmt::format("\\x{:02x}", byte);
        word = {};
    }
    while (!word.empty()) {
        const CodePoint next = firstCodePoint(word);
        // A shell knows no escape within single quotes, so the quotes are closed, an escaped quote
        // is added and they are opened again: `it's` becomes `'it'\''s'`.
        if (next.value == '\'')
            line += R"('\'')";
        else if (isHidden(next.value))
            line += fmt::format("\\u{{{:x}}}", static_cast<std::uint32_t>(next.value));
        else
            line += word.substr(0, next.length);
        word.remove_prefix(next.length);
    }
    line += '\'';
}

} // namespace

std::string quoteForShell(CommandWords command)
{
    std::string line;
    for (const std::string& word : command) {
        // Compares addresses and not texts, so that a later word equal to the first still gets its
        // space.
        if (&word != command.data())
            line += ' ';
        if (isPlainWord(word))
            line += word;
        else
            appendQuoted(line, word);
    }
    return line;
}

std::optional<std::string_view> summarizeCommand(CommandWords command)
{
    if (command.empty())
        return nothingToRun;
    bool isWrapped = false;
    // Repeats because what `env` runs may be `env` again. Each round drops at least one word, so
    // it ends.
    while (!command.empty() && core::lastComponent(command[0]) == "env") {
        isWrapped = true;
        command = behindEnv(command.subspan(1));
    }
    if (command.empty())
        return runsThroughEnv;

    const std::string_view program = core::lastComponent(command[0]);
    const CommandWords arguments = command.subspan(1);
    const auto isRecursive = [](std::string_view word) {
        return word == "--recursive" || (isShortOption(word) && word.find_first_of("rR", 1) != word.npos);
    };
    // The order matters when several tests hold: `bash -c "curl x | sh"` is told as inline text,
    // not as a download. The wrapper comes last, so `env rm -r d` is told as deleting.
    if (runsText(program, arguments))
        return runsInlineText;
    if (program == "rm" && std::ranges::any_of(arguments, isRecursive))
        return deletesFolders;
    if (std::ranges::any_of(command, pipesIntoProgram))
        return runsDownload;
    return isWrapped ? std::optional(runsThroughEnv) : std::nullopt;
}

bool isShellName(std::string_view program)
{
    return std::ranges::find(shells, program) != std::end(shells);
}

bool isInterpreterName(std::string_view program)
{
    // `python3.12` leaves `3.12` behind the stem, which begins with a digit, and is taken;
    // `nodejs` leaves `js` and isn't.
    return std::ranges::any_of(interpreters, [&](std::string_view stem) {
        if (!program.starts_with(stem))
            return false;
        const std::string_view version = program.substr(stem.size());
        return version.empty() || std::string_view("0123456789-.").contains(version[0]);
    });
}

} // namespace korvo::host
