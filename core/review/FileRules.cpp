/*
 * Judges commands that touch files by reading their arguments, without running anything.
 * reviewFileCommand looks the program up by name in a sorted table and hands the rule found there
 * a FileCommand with what it needs to know. Most rules pick out the words that name paths to be
 * changed and ask whether these lie outside the project; nullopt means that there is nothing to
 * report. Programs whose options can name an output path share one option reader, while tar has
 * its own, which keeps state from word to word.
 */
#include "core/review/CommandRules.h"
#include "core/review/ProjectPaths.h"
#include "core/review/Wrappers.h"

namespace korvo::core {
namespace {

// Made by builds, so that nothing is lost with them.
constexpr WordList buildDirectories =
    "dist node_modules build .build target DerivedData .next coverage __pycache__ out .cache .turbo .pytest_cache "
    ".gradle .parcel-cache .svelte-kit .nuxt .mypy_cache .ruff_cache";

constexpr WordList removers = "rm rmdir unlink shred";

struct FileCommand {
    std::string_view program;
    Words arguments;
    const ReviewContext& context;
    bool byXargs;

    bool isOutside(std::string_view path) const { return isOutsideProject(context, path); }

    // Takes each word that is no option for a path, wherever it stands, so in `mv ../a b` the
    // source counts as well as the destination.
    bool hasOutsideOperand() const
    {
        return std::ranges::any_of(arguments, [&](const ShellWord& word) {
            return !isOption(word.text) && isOutside(word.text);
        });
    }

    // Gives an empty view when there are only options. Otherwise the view points into the
    // argument's own text, which links() needs to recognise that word again.
    std::string_view lastOperand() const
    {
        for (std::size_t place = arguments.size(); place-- > 0;)
            if (!isOption(arguments[place].text))
                return arguments[place].text;
        return {};
    }
};

using FileRule = Finding (*)(const FileCommand& command);

// `packages/app/dist/` loses its slash and passes, because its last part is in the list. An
// absolute path, a wildcard or `..` fails whatever the last part is.
bool isRecoverable(std::string_view path)
{
    while (path.size() >= 2 && path.ends_with('/'))
        path.remove_suffix(1);
    return !path.empty() && path[0] != '/' && path.find_first_of("*?[") == path.npos && !path.contains("..") &&
           containsWord(buildDirectories, lastComponent(path));
}

Finding removes(const FileCommand& command)
{
    // The paths come from the input of xargs and not from the arguments, so they cannot be checked
    // one by one.
    if (command.byXargs)
        return found(Risk::DeletesFoundFiles);
    const bool isRecursive = hasAnyOf(command.arguments, "--recursive") || hasShortOption(command.arguments, "rR");
    bool takesOptions = true;
    for (const ShellWord& word : command.arguments) {
        // After `--` a word with a leading dash is a file name and has to be checked like the
        // others.
        if (takesOptions && isOption(word.text)) {
            takesOptions = word.text != "--";
            continue;
        }
        // Stands before the recursive test, so that a path outside is reported as such even when
        // it ends in the name of a build directory.
        if (command.isOutside(word.text))
            return found(Risk::DeletesOutsideProject, word.text);
        if (isRecursive && !isScratchPath(command.context, word.text) && !isRecoverable(word.text))
            return found(Risk::DeletesRecursively, word.text);
    }
    return std::nullopt;
}

Finding erases(const FileCommand&)
{
    return found(Risk::Erases);
}

// Matches `-delete`, or an action followed by a remover: in `-exec /bin/rm {} +` the word after
// `-exec` is cut down to `rm` before it is looked up.
Finding removesWhatItFinds(const FileCommand& command)
{
    for (std::size_t place = 0; place < command.arguments.size(); ++place) {
        const std::string_view word = command.arguments[place].text;
        if (word == "-delete" || (containsWord(findActions, word) &&
                                  containsWord(removers, lastComponent(textAt(command.arguments, place + 1)))))
            return found(Risk::DeletesFoundFiles);
    }
    return std::nullopt;
}

Finding writesOperands(const FileCommand& command)
{
    return foundIf(command.hasOutsideOperand(), Risk::WritesOutsideProject);
}

Finding editsInPlace(const FileCommand& command)
{
    // Only the beginning is compared, because a backup suffix may be attached, as in `-i.bak` or
    // `--in-place=.bak`.
    const bool inPlace = std::ranges::any_of(command.arguments, [](const ShellWord& word) {
        return word.text.starts_with("-i") || word.text.starts_with("--in-place");
    });
    if (!inPlace && !(command.program == "perl" && hasShortOption(command.arguments, "i")))
        return std::nullopt;
    return writesOperands(command);
}

// Options of a program whose value is a path that it writes to.
struct OutputOptions {
    std::string_view program;
    std::string_view valueLetters; // all short options that take a value
    // Each letter here must be in valueLetters too, as optionValue searches only for those.
    std::string_view outputLetters;
    WordList longOptions;
};

// A program whose rule is copies, links or writesOutput needs a row here, because hasOutsideOutput
// uses the row without checking that it was found. The order of the rows does not matter.
constexpr OutputOptions outputOptions[] = {
    {"cp", "St", "t", "--target-directory"},
    {"curl", "AbcCdDeEFHKmoPQrtTuUwxXyYz", "ocD",
     "--output --output-dir --dump-header --cookie-jar --trace --trace-ascii --stderr --etag-save --libcurl --hsts "
     "--alt-svc"},
    {"install", "gmoSt", "t", "--target-directory"},
    {"ln", "St", "t", "--target-directory"},
    {"unzip", "d", "d", ""},
    {"wget", "OoaPeiBtTwQUlARDIX", "OoaP", "--output-document --output-file --append-output --directory-prefix"},
};

struct OptionValue {
    // False for options such as curl's `-X`, which are returned all the same so that the caller
    // can skip their value.
    bool isOutputPath;
    std::optional<std::string_view> attached; // else the next word is the value
};

std::optional<OptionValue> optionValue(const OutputOptions& options, std::string_view word)
{
    if (word.starts_with("--")) {
        const std::size_t equals = word.find('=');
        if (!containsWord(options.longOptions, word.substr(0, equals)))
            return std::nullopt;
        return OptionValue{true, equals == word.npos ? std::nullopt : std::optional(word.substr(equals + 1))};
    }
    // The first letter that takes a value ends the options in a word. In curl's `-sSLo` that is
    // the `o` at the end, so the value is the next word; in `-XPOST` it is `X`, and `POST` is its
    // value, not more letters.
    const std::size_t letter = isShortOption(word) ? word.find_first_of(options.valueLetters, 1) : word.npos;
    if (letter == word.npos)
        return std::nullopt;
    return OptionValue{options.outputLetters.contains(word[letter]),
                       letter + 1 == word.size() ? std::nullopt : std::optional(word.substr(letter + 1))};
}

bool hasOutsideOutput(const FileCommand& command)
{
    const auto options = std::ranges::find(outputOptions, command.program, &OutputOptions::program);
    for (std::size_t place = 0; place < command.arguments.size(); ++place) {
        if (command.arguments[place].text == "--")
            return false;
        const auto option = optionValue(*options, command.arguments[place].text);
        if (!option)
            continue;
        // Moving on to a separate value here also keeps the loop from reading it as an option.
        const std::string_view value = option->attached ? *option->attached : textAt(command.arguments, ++place);
        if (option->isOutputPath && value != "-" && command.isOutside(value))
            return true;
    }
    return false;
}

Finding writesOutput(const FileCommand& command)
{
    return foundIf(hasOutsideOutput(command), Risk::WritesOutsideProject);
}

Finding copies(const FileCommand& command)
{
    return foundIf(hasOutsideOutput(command) || command.isOutside(command.lastOperand()), Risk::WritesOutsideProject);
}

// A symbolic link's target counts from the folder that the link stands in.
Finding links(const FileCommand& command)
{
    if (const Finding finding = copies(command))
        return finding;
    const std::string_view link = command.lastOperand();
    // Without a slash rfind gives npos, and adding 1 makes it 0, so the directory is empty and
    // targets are checked as they stand.
    const std::string_view directory = link.substr(0, link.rfind('/') + 1);
    const bool isSymbolic = hasAnyOf(command.arguments, "--symbolic") || hasShortOption(command.arguments, "s");
    std::array<char, 4096> buffer;
    for (const ShellWord& word : command.arguments) {
        const std::string_view target = word.text;
        // Compares addresses, not text, so that only the link's own word is skipped and a target
        // spelled the same is still checked.
        if (target.empty() || isOption(target) || target.data() == link.data())
            continue;
        // For `ln -s ../../x sub/link` the path checked is `sub/../../x`. Targets that begin with
        // `/`, `~` or `$` do not depend on the link's folder. A path that cannot be joined counts
        // as outside.
        const bool fromLink = isSymbolic && !directory.empty() && !std::string_view("/~$").contains(target[0]);
        const auto path = fromLink ? joinPath(directory, target, buffer) : target;
        if (!path || command.isOutside(*path))
            return found(Risk::WritesOutsideProject);
    }
    return std::nullopt;
}

Finding changesPermissions(const FileCommand& command)
{
    bool sawMode = false; // or the owner
    for (const ShellWord& word : command.arguments) {
        if (word.text == "--recursive" || (isShortOption(word.text) && word.text.contains('R')))
            return found(Risk::ChangesPermissionsRecursively);
        if (isOption(word.text))
            continue;
        // The exchange gives false for the first word that is no option, which is taken for the
        // mode or owner: in `chmod 644 ../a` only `../a` is checked.
        if (std::exchange(sawMode, true) && command.isOutside(word.text))
            return found(Risk::ChangesPermissionsOutsideProject);
    }
    return std::nullopt;
}

Finding writesRawData(const FileCommand& command)
{
    return foundIf(std::ranges::any_of(command.arguments,
                                       [&](const ShellWord& word) {
                                           return word.text.starts_with("of=") &&
                                                  command.isOutside(word.text.substr(3));
                                       }),
                   Risk::WritesRawData);
}

// tar takes its options in three ways: `-xf a.tar`, `--file=a.tar` and, without a dash, `xf a.tar`.
class TarReader {
public:
    explicit TarReader(const FileCommand& command) : command_(command) {}

    bool writesOutside()
    {
        while (next_ < command_.arguments.size()) {
            const std::string_view word = takeWord();
            // takeWord has already moved on, so next_ is 1 just for the first word, the one place
            // where letters without a dash are options.
            const bool isOldForm = next_ == 1 && !word.empty() && std::ranges::all_of(word, [](char letter) {
                return (letter >= 'a' && letter <= 'z') || (letter >= 'A' && letter <= 'Z');
            });
            if (isOldForm)
                readLetters(word, false);
            else if (isShortOption(word))
                readLetters(word.substr(1), true);
            else
                readLongOption(word);
        }
        // Decided after all words are read, because `-f` may come before `-c`. An archive that is
        // only read may lie outside, and `-` is the standard output.
        return outside_ || (creates_ && archive_ != "-" && command_.isOutside(archive_));
    }

private:
    std::string_view takeWord() { return textAt(command_.arguments, next_++); }

    // In `cfC a.tar dir` the letters take the following words in turn: `f` gets `a.tar` and `C`
    // gets `dir`. With a dash the value may be attached, as in `-xfa.tar`, and then the rest of
    // the word holds no more letters.
    void readLetters(std::string_view letters, bool valueMayFollow)
    {
        for (std::size_t place = 0; place < letters.size(); ++place) {
            const char letter = letters[place];
            outside_ |= letter == 'P'; // keeps the archive's absolute names
            creates_ |= std::string_view("cru").contains(letter);
            // Letters whose value is of no interest are listed too, since their value must be
            // taken out of the way.
            if (!std::string_view("CfbTXKNLVg").contains(letter))
                continue;
            const std::string_view rest = letters.substr(place + 1);
            const bool isAttached = valueMayFollow && !rest.empty();
            takeValue(letter, isAttached ? rest : takeWord());
            if (isAttached)
                return;
        }
    }

    void readLongOption(std::string_view option)
    {
        outside_ |= option == "--absolute-names";
        creates_ |= containsWord("--create --append --update", option);
        if (option.starts_with("--directory="))
            takeValue('C', option.substr(12));
        else if (option == "--directory")
            takeValue('C', takeWord());
        else if (option.starts_with("--file="))
            takeValue('f', option.substr(7));
        else if (option == "--file")
            takeValue('f', takeWord());
    }

    void takeValue(char letter, std::string_view value)
    {
        if (letter == 'C')
            outside_ |= command_.isOutside(value);
        else if (letter == 'f')
            archive_ = value;
    }

    const FileCommand& command_;
    std::size_t next_ = 0;
    bool outside_ = false;
    bool creates_ = false;
    std::string_view archive_;
};

Finding archives(const FileCommand& command)
{
    return foundIf(TarReader(command).writesOutside(), Risk::WritesOutsideProject);
}

Finding synchronises(const FileCommand& command)
{
    // A colon marks a destination on another host, such as `host:/srv`, which is no local path.
    const std::string_view destination = command.lastOperand();
    return foundIf(!destination.contains(':') && command.isOutside(destination), Risk::WritesOutsideProject);
}

struct NamedRule {
    std::string_view program;
    FileRule rule;
};

// One row for each program: the lookup takes the first match, so a second row of the same name
// would never be used, and the check on the order would let it pass.
constexpr NamedRule rules[] = {
    {"chgrp", changesPermissions},
    {"chmod", changesPermissions},
    {"chown", changesPermissions},
    {"cp", copies},
    {"curl", writesOutput},
    {"dd", writesRawData},
    {"find", removesWhatItFinds},
    {"install", copies},
    {"ln", links},
    {"mkdir", writesOperands},
    {"mv", writesOperands},
    {"perl", editsInPlace},
    {"rm", removes},
    {"rmdir", removes},
    {"rsync", synchronises},
    {"sed", editsInPlace},
    {"shred", erases},
    {"tar", archives},
    {"tee", writesOperands},
    {"touch", writesOperands},
    {"truncate", writesOperands},
    {"unlink", removes},
    {"unzip", writesOutput},
    {"wget", writesOutput},
    {"wipefs", erases},
};
static_assert(std::ranges::is_sorted(rules, {}, &NamedRule::program));

} // namespace

Finding reviewFileCommand(std::string_view program, Words arguments, const ReviewContext& context, bool byXargs)
{
    // These programs carry the file system in their name, as in `mkfs.ext4`, so the exact lookup
    // below would miss them.
    if (program.starts_with("mkfs"))
        return found(Risk::Erases);
    const auto rule = std::ranges::lower_bound(rules, program, {}, &NamedRule::program);
    if (rule == std::end(rules) || rule->program != program)
        return std::nullopt;
    return rule->rule({program, arguments, context, byXargs});
}

} // namespace korvo::core
