/*
 * Judges one command of a shell line by its words and answers with a risk or with nothing.
 * reviewSimpleCommand notes pipes and redirections, checks the words as a whole, takes the
 * redirections out and hands over to reviewPlainCommand, which strips wrappers, shows the command
 * to a hook and goes through the rules until one answers. Commands inside `find` and `git` are
 * reviewed the same way, one level deeper. PipelineState carries what one command leaves for the
 * next, and ReviewContext the effect of `cd`, so commands must be reviewed in their order.
 */
#include "base/Text.h"
#include "core/review/CommandReader.h"
#include "core/review/CommandRules.h"
#include "core/review/Interpreters.h"
#include "core/review/NestedReview.h"
#include "core/review/WordChecks.h"
#include "core/review/Wrappers.h"

#include <array>

namespace korvo::core {
namespace {

constexpr std::size_t maximumWords = CommandReader::maximumWords;

// What the command's redirections and its place in the line tell.
struct Surroundings {
    bool readsPipe;
    bool readsFile;          // < or << feeds its standard input
    bool endsInSubstitution; // <( follows, whose output it gets as a file
    bool endsOpen;           // <( or >( follows; more arguments may stand behind, which pass for a command of their own
};

// A command without its wrappers and redirections.
struct SimpleCommand {
    const ShellWord& word; // that names the program
    std::string_view program;
    Words arguments;
    Words before; // assignments and wrappers
    // This and the other references point to values that reviewPlainCommand and its caller hold,
    // so a SimpleCommand must not outlive that call.
    const Unwrapped& wrapping;
    const Surroundings& around;
    unsigned depth;
};

// Empty when the rules go on; else their answer, which can be that there is nothing to find.
using Verdict = std::optional<Finding>;

bool isDownloader(std::string_view program)
{
    return program == "curl" || program == "wget";
}

bool runsScripts(std::string_view program)
{
    return isShell(program) || isInterpreter(program);
}

bool isRedirection(const ShellWord& word)
{
    return word.redirection != 0;
}

// The operator alone: its target is the next word, or the file that <( or >( makes.
bool lacksTarget(const ShellWord& word)
{
    // `redirection` is the length of the operator at the start of the text: `>out` has 1 of 4
    // characters and brings its target along, `>` has 1 of 1 and doesn't.
    return isRedirection(word) && word.redirection == word.text.size();
}

// `sort < in -u` becomes `sort -u`. The result lies in `buffer`, which can't overflow because
// reviewSimpleCommand turns away more than maximumWords words first.
Words withoutRedirections(Words words, std::array<ShellWord, maximumWords>& buffer)
{
    std::size_t count = 0;
    for (std::size_t place = 0; place < words.size(); ++place) {
        if (!isRedirection(words[place]))
            buffer[count++] = words[place];
        else if (lacksTarget(words[place]))
            ++place; // the target stands by itself
    }
    return {buffer.data(), count};
}

bool redirectsInput(const ShellWord& word)
{
    // Only the operator is searched, as a `<` in the target's name says nothing about the input.
    return word.text.substr(0, word.redirection).contains('<');
}

bool marksSubstitution(const ShellWord& word)
{
    // `=` stands for zsh's `=(…)`, which hands over a command's output as a file like `<(…)` does.
    return word.quote == 0 && (word.text == "<" || word.text == "=");
}

// ---- Directories ----------------------------------------------------------------------------------------------------

// Relative paths may lead anywhere from a directory that isn't the project's, scratch places included.
bool leavesProject(const ReviewContext& context, std::string_view directory)
{
    // The change is made to a copy, so scratch places stay allowed for the paths that the caller
    // judges itself.
    ReviewContext strict = context;
    strict.scratchInside = false;
    return isOutsideProject(strict, directory);
}

bool isPlainPath(const ShellWord& word)
{
    // With such a word the text is the directory itself, which no expansion, pattern or escape can
    // change, so it can serve as the base for later relative paths.
    return word.text.starts_with('/') && word.quote == 0 && word.text == word.raw &&
           word.text.find_first_of("$*?[`{") == word.text.npos;
}

// Records where the commands after this one run. Nothing here sets relativePathsOutside back to
// false, so after `cd /tmp` a later `cd` into the project leaves relative paths outside.
void changeDirectory(ReviewContext& context, const SimpleCommand& command)
{
    const auto isOperand = [](const ShellWord& word) { return !isOption(word.text); };
    const auto operand = std::ranges::find_if(command.arguments, isOperand);
    const bool isOnly = std::ranges::count_if(command.arguments, isOperand) <= 1;
    // `cd` alone goes to the home directory, and isOutsideProject counts `~` as outside.
    const std::string_view target = operand == command.arguments.end() ? "~" : operand->text;
    // With CDPATH the shell looks for a relative target in other directories first, so the
    // target's text doesn't tell where `cd` ends up.
    const bool searchesElsewhere = std::ranges::any_of(command.before, [](const ShellWord& word) {
        return word.text.starts_with("CDPATH=");
    });

    // The old directory is forgotten first. If the target is inside but not a plain absolute path,
    // as in `cd src`, it stays empty, and relative paths are then judged from the first root.
    context.directoryChanged = true;
    context.workingDirectory = {};
    // `popd` and `pushd +1` take their directory from the shell's stack, which the words don't
    // show.
    if (command.program == "popd" || searchesElsewhere || target.starts_with('+') || !isOnly ||
        leavesProject(context, target))
        context.relativePathsOutside = true;
    else if (operand != command.arguments.end() && isPlainPath(*operand))
        context.workingDirectory = target;
}

// Where `env -C` runs its command.
ReviewContext inDirectory(const ReviewContext& context, std::string_view directory)
{
    // A copy, because the directory holds for the wrapped command only and the next one runs in
    // the old place again.
    ReviewContext there = context;
    there.relativePathsOutside |= directory.empty() || leavesProject(context, directory);
    there.directoryChanged = true;
    there.workingDirectory = {};
    return there;
}

// ---- What can't be read ---------------------------------------------------------------------------------------------

bool hidesValue(const ShellWord& word, std::string_view program, const ReviewContext& context)
{
    const std::string_view text = word.text;
    // Single quotes keep `$` as it is. `echo` only prints its words, so an unknown value there
    // matters only next to a slash or a redirection sign.
    if (word.quote == '\'' || !hasExpansion(text) ||
        (program == "echo" && text.find_first_of("/<>") == text.npos))
        return false;
    // `$PWD` is the one value that can be known here: `$PWD/src` is judged as the relative path
    // `src`, provided the working directory is known and the rest holds no further expansion.
    for (const std::string_view here : {"$PWD/", "${PWD}/"})
        if (!context.workingDirectory.empty() && text.starts_with(here) && !hasExpansion(text.substr(here.size())))
            return isOutsideProject(context, text.substr(here.size()));
    return true;
}

bool getsPlaceholder(const SimpleCommand& command)
{
    const std::string_view placeholder = command.wrapping.placeholder;
    const auto holdsIt = [&](const ShellWord& word) { return word.text.contains(placeholder); };
    // The test for empty comes first, since every text contains an empty placeholder. With `{}` as
    // placeholder, `sh {}` counts because the script is unknown, while `cat {}` doesn't.
    return !placeholder.empty() &&
           (holdsIt(command.word) || (runsScripts(command.program) && std::ranges::any_of(command.arguments, holdsIt)));
}

// The shell makes the program's name of this, or finds it by a pattern.
bool isComputedName(const ShellWord& word)
{
    const std::string_view text = word.text;
    // `[` and `[[` are commands of their own and no patterns, though they contain a pattern
    // character. A quoted or escaped `*` makes no pattern either.
    const bool isPattern = word.quote == 0 && text == word.raw && !containsWord("[ [[", text) &&
                           text.find_first_of("*?[{") != text.npos;
    // In zsh an unquoted `=ls` stands for the full path of `ls`.
    return isPattern || hasExpansion(text) || (word.quote == 0 && text.starts_with('='));
}

// Finds what the later rules can't judge because the words don't show what will run or on which
// files. The programs listed first take commands that reviewNestedCommands doesn't open. For `rm
// <(x) notes` the part behind the substitution passes for another command, so the files to remove
// would go unnoticed.
bool isHidden(const SimpleCommand& command, const ReviewContext& context)
{
    return getsPlaceholder(command) || isComputedName(command.word) || command.wrapping.indirect ||
           containsWord("busybox su osascript parallel eval", command.program) ||
           (command.around.endsOpen && containsWord("rm rmdir unlink mv cp ln chmod chown chgrp", command.program)) ||
           hasExpansion(command.wrapping.directory.value_or("")) ||
           std::ranges::any_of(command.arguments, [&](const ShellWord& argument) {
               return hidesValue(argument, command.program, context);
           });
}

// ---- Scripts --------------------------------------------------------------------------------------------------------

// Follows a download into the shell that runs it, through `curl … | sh` and `sh <(curl …)`.
Finding reviewDownload(const SimpleCommand& command, PipelineState& pipeline)
{
    // Both flags are exchanged before the first return, so each call takes what the previous
    // command left and leaves its own mark. For `curl … | sh`, the first call sets afterDownload
    // and the second finds it. For `sh <(curl …)`, the call for `sh` sets processSubstitution and
    // the call for `curl` finds it and reports the download.
    const bool downloads = isDownloader(command.program);
    const bool afterDownload = std::exchange(pipeline.afterDownload, downloads);
    const bool isScript =
        std::exchange(pipeline.processSubstitution, runsScripts(command.program) && command.around.endsInSubstitution);
    if (isScript)
        return found(downloads ? Risk::RunsDownload : Risk::CannotRead);
    // A shell that is given a file runs that file and not what comes through the pipe, so `curl …
    // | sh build.sh` is no match here.
    const bool hasOnlyOptions = std::ranges::all_of(command.arguments, [](const ShellWord& word) {
        return word.text.empty() || isOption(word.text);
    });
    return foundIf(command.around.readsPipe && afterDownload && runsScripts(command.program) && hasOnlyOptions,
                   Risk::RunsDownload);
}

// Judges whether the code that a shell, an interpreter or `source` runs can be seen. An empty
// Verdict lets reviewRules go on, while a Verdict that holds an empty Finding ends the rules
// without a risk.
Verdict reviewScript(const SimpleCommand& command, const PipelineState& pipeline)
{
    // `xargs` and `find` put in words that aren't in the line, and one of them could be the script
    // to run.
    const bool getsUnknownWords = command.wrapping.byXargs || pipeline.nested;
    if (runsInlineCode(command.program, command.arguments))
        return found(Risk::CannotRead);
    if (isInterpreter(command.program)) {
        if (getsUnknownWords || command.around.readsFile || readsProgramFromInput(command.arguments))
            return found(Risk::CannotRead);
        return std::nullopt;
    }
    if (isShell(command.program)) {
        if (hasShortOption(command.arguments, "c") || getsUnknownWords)
            return found(Risk::CannotRead);
        const bool readsInput =
            command.around.readsPipe || command.around.readsFile || readsProgramFromInput(command.arguments);
        // With `<(` at the end the script is the output of the next command, and reviewDownload
        // has already marked that one to be reported. A shell with a script file gets an empty
        // finding here, which skips the rules after this.
        return foundIf(!command.around.endsInSubstitution && readsInput, Risk::CannotRead);
    }
    if (command.program == "source" || command.program == ".") {
        // `source -- env.sh` names its file in the second word.
        const bool hasDashes = textAt(command.arguments, 0) == "--";
        const Words arguments = command.arguments.subspan(hasDashes ? 1 : 0);
        if (arguments.empty() || command.around.readsFile || command.around.endsInSubstitution ||
            isInputPath(arguments[0].text))
            return found(Risk::CannotRead);
    }
    return std::nullopt;
}

// ---- Commands that a command runs -----------------------------------------------------------------------------------

Finding reviewNestedCommand(Words words, const ReviewContext& context, unsigned depth)
{
    // One quoted word is a text that a shell splits again.
    if (words.size() == 1 && (words[0].quote != 0 || words[0].text != words[0].raw))
        return reviewNestedLine(words[0].text, context, depth, true);
    // The copy keeps a `cd` in the nested command from moving the outer one, and the fresh state
    // keeps the outer pipeline's flags untouched.
    ReviewContext inner = context;
    PipelineState pipeline{.nested = true};
    return reviewSimpleCommand(words, inner, depth, pipeline);
}

// Reviews each command that an action of `find` runs. For `find . -exec rm {} ; -print` the inner
// loop stops at `;`, so the nested command is `rm {}`, and the outer loop goes on with `-print`.
// An action without an end takes the rest of the words.
Finding reviewFoundCommands(const SimpleCommand& command, const ReviewContext& context)
{
    FirstFinding finding(context);
    const Words words = command.arguments;
    for (std::size_t place = 0; place < words.size(); ++place) {
        if (!containsWord(findActions, words[place].text))
            continue;
        const std::size_t begin = place + 1;
        for (place = begin; place < words.size() && !containsWord("; +", words[place].text);)
            ++place;
        if (finding.add(reviewNestedCommand(words.subspan(begin, place - begin), context, command.depth + 1)))
            break;
    }
    return finding.get();
}

Finding reviewGitCommands(const SimpleCommand& command, const ReviewContext& context)
{
    // Walks over options to the subcommand, its verb and the command behind them: `git submodule
    // --quiet foreach make` leaves `make`.
    std::size_t place = findGitSubcommand(command.arguments, context).subcommand;
    const auto skipOptions = [&] {
        while (textAt(command.arguments, place).size() >= 2 && isOption(textAt(command.arguments, place)))
            ++place;
    };
    const std::string_view subcommand = textAt(command.arguments, place++);
    skipOptions();
    const std::string_view verb = textAt(command.arguments, place++);
    if (!(subcommand == "submodule" && verb == "foreach") && !(subcommand == "bisect" && verb == "run"))
        return std::nullopt;
    skipOptions();
    // `place` moves on even when there is no word left, and a subspan that starts behind the end
    // is undefined, hence the minimum.
    return reviewNestedCommand(command.arguments.subspan(std::min(place, command.arguments.size())), context,
                               command.depth + 1);
}

Finding reviewNestedCommands(const SimpleCommand& command, const ReviewContext& context)
{
    if (command.program == "find")
        return reviewFoundCommands(command, context);
    if (command.program == "git")
        return reviewGitCommands(command, context);
    return std::nullopt;
}

// ---- The hook -------------------------------------------------------------------------------------------------------

void showToHook(const SimpleCommand& command, const ReviewContext& context)
{
    // The lowered name and the assignments lie in arrays of this call, so a hook must copy what it
    // wants to keep. A name of more than 128 characters is passed on in its own case.
    std::array<char, 128> buffer;
    std::string_view name = command.program;
    if (context.ignoreCase && name.size() <= buffer.size())
        name = {buffer.begin(), std::ranges::transform(name, buffer.begin(), lowered).out};
    std::array<ShellWord, maximumWords> assignments;
    const auto end = std::ranges::copy_if(command.before, assignments.begin(), isAssignment, &ShellWord::text).out;
    const bool isComputed = isComputedName(command.word);

    context.hook->see({
        .name = name,
        .nameAsWritten = command.word.text,
        .arguments = command.arguments,
        .assignments = {assignments.begin(), end},
        .directory = context.workingDirectory,
        .directoryChanged = context.directoryChanged,
        .hasPlainName = !isComputed && command.word.text.find_first_of(" \t\n") == command.word.text.npos &&
                        !runsInlineCode(command.program, command.arguments),
        .relativePathsOutside = context.relativePathsOutside,
    });
    // This review is only for the hook, which gets to see the commands in the text of `sh -c`. Its
    // finding is dropped, as reviewScript answers CannotRead for such a shell anyway.
    if (isShell(command.program) && hasShortOption(command.arguments, "c"))
        if (const auto text = shellText(command.arguments))
            reviewNestedLine(*text, context, command.depth + 1, false);
}

// ---- All together ---------------------------------------------------------------------------------------------------

Finding reviewAgentClient(const SimpleCommand& command, const ReviewContext& context, PipelineState& pipeline)
{
    // The client is let through only when it is called directly, the context permits it and its
    // arguments pass. Only then is selfInvocation set.
    if (command.wrapping.indirect || !context.onlyExpandsAgentCommand || !isAgentClient(command.word) ||
        !isSafeAgentCommand(command.arguments))
        return found(Risk::CannotRead);
    pipeline.selfInvocation = true;
    return std::nullopt;
}

Finding reviewRules(const SimpleCommand& command, const ReviewContext& context, PipelineState& pipeline,
                    const Finding& nested)
{
    // The first rule that answers wins, so the order decides which reason is shown. Hidden words
    // come first because the later rules compare names and paths as they are written.
    if (isHidden(command, context))
        return found(Risk::CannotRead);
    // This comes before the rule for `sudo`, so that the pipeline's flags are brought up to date
    // for that command as well.
    if (const Finding finding = reviewDownload(command, pipeline))
        return finding;
    if (command.program == "sudo" || command.program == "doas")
        return found(Risk::RunsAsAdministrator);
    if (const Verdict verdict = reviewScript(command, pipeline))
        return *verdict;
    if (nested)
        return nested;
    if (const Finding finding =
            reviewFileCommand(command.program, command.arguments, context, command.wrapping.byXargs))
        return finding;
    return reviewProgram(command.program, command.arguments, context);
}

// `inWords` is what the words alone gave away. It counts before the program's own rules.
Finding reviewPlainCommand(Words words, const Finding& inWords, const Surroundings& around, ReviewContext& context,
                           unsigned depth, PipelineState& pipeline)
{
    const Unwrapped wrapping = unwrap(words);
    if (wrapping.tooComplex)
        return inWords ? inWords : found(Risk::TooComplex);
    if (wrapping.runsText)
        return found(Risk::CannotRead);
    // Only assignments, wrappers or redirections were there, as in `A=1`. Without this return,
    // `words[wrapping.command]` would read behind the end.
    if (wrapping.command == words.size()) {
        pipeline.ordinaryCommand = true;
        return wrapping.indirect ? found(Risk::CannotRead) : inWords;
    }

    const ShellWord& word = words[wrapping.command];
    // A backslash in front only keeps the shell from using an alias, so `\rm` is judged as `rm`.
    const SimpleCommand command{
        .word = word,
        .program = lastComponent(word.text.substr(word.text.starts_with('\\') ? 1 : 0)),
        .arguments = words.subspan(wrapping.command + 1),
        .before = words.first(wrapping.command),
        .wrapping = wrapping,
        .around = around,
        .depth = depth,
    };
    // Declared outside the condition because `place` may refer to it until the function ends.
    ReviewContext elsewhere;
    if (wrapping.directory)
        elsewhere = inDirectory(context, *wrapping.directory);
    ReviewContext& place = wrapping.directory ? elsewhere : context;

    if (context.hook != nullptr)
        showToHook(command, place);
    const Finding nested = reviewNestedCommands(command, place); // now, so that a hook sees them whatever comes first

    // This must come before reviewRules, where isComputedName would treat the variable as a hidden
    // program name.
    if (word.text == "$KORVO" || word.text == "${KORVO}")
        return inWords ? inWords : reviewAgentClient(command, context, pipeline);
    pipeline.ordinaryCommand = true;
    const Finding finding = inWords ? inWords : reviewRules(command, place, pipeline, nested);
    // Done after the rules, so that the command's own paths are judged from the directory it
    // starts in, and done even when there is a finding, since later commands depend on it. Under
    // `env -C` only the copy changes.
    if (containsWord("cd pushd popd", command.program))
        changeDirectory(place, command);
    return finding;
}

} // namespace

std::optional<CommandFinding> reviewSimpleCommand(std::span<const ShellWord> words, ReviewContext& context,
                                                  unsigned depth, PipelineState& pipeline)
{
    // The flag holds for one command, so it is cleared before any return can leave it to the next.
    const bool readsPipe = std::exchange(pipeline.readsPipe, false);
    // The depth ends the recursion through nested commands, and the word limit keeps the fixed
    // arrays from overflowing.
    if (depth >= maximumReviewDepth || words.size() > maximumWords)
        return found(Risk::TooComplex);
    // Words that close a block run nothing. In quotes, `"done"` would be a program's name and is
    // reviewed. The test for empty also protects `words.back()` below.
    if (words.empty() || (words.size() == 1 && words[0].quote == 0 && containsWord("fi done esac", words[0].text)))
        return std::nullopt;

    // This sees all words, and it must run before the redirections are removed, because the
    // program's rules no longer get their targets.
    const Finding inWords = reviewWords(words, context);
    const Surroundings around{.readsPipe = readsPipe,
                              .readsFile = std::ranges::any_of(words, redirectsInput),
                              .endsInSubstitution = marksSubstitution(words.back()),
                              .endsOpen = lacksTarget(words.back())};
    if (std::ranges::none_of(words, isRedirection))
        return reviewPlainCommand(words, inWords, around, context, depth, pipeline);
    // The remaining words lie in this array, so it has to live until the review returns.
    std::array<ShellWord, maximumWords> buffer;
    return reviewPlainCommand(withoutRedirections(words, buffer), inWords, around, context, depth, pipeline);
}

} // namespace korvo::core
