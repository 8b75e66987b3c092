#pragma once

#include "core/review/Risk.h"

#include <optional>
#include <span>

// What would this command destroy? The review reads a command line as a shell does, finds the programs that it runs,
// also behind wrappers such as `env` and `xargs`, and holds them against rules. It answers with the first finding, or
// with none when nothing needs a person's attention. What it can't follow is a finding too, never an error.
//
//     const std::string_view roots[] = {project};
//     ReviewContext context{.roots = roots, .scratchInside = true};
//     if (const auto finding = reviewCommandLine(line, context))
//         ask(reasonOf(finding->risk), finding->detail);
//
// It asks no file, program or clock, and allocates nothing. Each review has a context of its own, so that several
// threads can review at once.
namespace korvo::core {

// Where a path really leads.
class PathResolver {
public:
    virtual ~PathResolver() = default;

    // Follows the links in that part of an absolute path that exists and keeps the rest, so that new files have a place
    // too. Nothing when that can't be told.
    virtual std::optional<std::string_view> resolve(std::string_view path, std::span<char, 4096> buffer) = 0;
};

struct ShellWord {
    std::string_view text;         // without quotes and escapes
    std::string_view raw;          // as it stands in the line
    char quote = 0;                // ' when all of it is in single quotes, else " when some is in double quotes, else 0
    std::uint32_t redirection = 0; // how much of the text is a redirection's operator; 0 for a word like any other

    // For a word that no shell reads any more.
    static ShellWord literal(std::string_view text) { return {.text = text, .raw = {}, .quote = '\''}; }
};

// One program with its words, as the review found it in a line.
struct DescribedCommand {
    std::string_view name; // without its directory; in lower case when names ignore case
    std::string_view nameAsWritten;
    std::span<const ShellWord> arguments;
    std::span<const ShellWord> assignments; // NAME=value before the command
    std::string_view directory;             // where the command runs, when `directoryChanged`; empty: unknown
    bool directoryChanged;
    bool hasPlainName; // neither computed by the shell nor an interpreter with its program among the words
    bool relativePathsOutside;
};

// Sees each command of a line before any rule judges it. With one, the review goes on after its first finding.
class CommandHook {
public:
    virtual ~CommandHook() = default;
    virtual void see(const DescribedCommand& command) = 0;
};

// Serves one review: a `cd` in the line changes it, and the working directory may then point into that line.
struct ReviewContext {
    std::span<const std::string_view> roots; // the project's; with a resolver, in their real form too
    std::string_view workingDirectory;       // when empty, the first root that isn't
    PathResolver* resolver = nullptr;
    CommandHook* hook = nullptr;
    bool ignoreCase = false;    // of ASCII letters in paths
    bool scratchInside = false; // temporary folders and the standard devices count as part of the project

    // Written by the review.
    bool relativePathsOutside = false;
    bool directoryChanged = false;
    bool onlyExpandsAgentCommand = false; // KORVO stands in the line only as $KORVO or ${KORVO}
};

struct CommandFinding {
    Risk risk;
    std::string_view detail; // a path or branch out of the line, or empty
    bool unreadable = false; // this command or, with a hook, any later one is too complex or can't be read
};

// What one command of a line leaves to the next.
struct PipelineState {
    bool afterDownload = false;
    bool readsPipe = false;
    bool nested = false; // run by `find` or `git`
    bool processSubstitution = false;
    bool selfInvocation = false;
    bool ordinaryCommand = false;
};

std::optional<CommandFinding> reviewCommandLine(std::string_view line, ReviewContext& context, unsigned depth = 0);

// One command whose words are known, at most 64.
std::optional<CommandFinding> reviewSimpleCommand(std::span<const ShellWord> words, ReviewContext& context,
                                                  unsigned depth, PipelineState& pipeline);

// Only what the program itself does, with no regard to files: git, packages, network, databases, infrastructure.
std::optional<CommandFinding> reviewProgram(std::string_view program, std::span<const ShellWord> arguments,
                                            const ReviewContext& context);

bool isOutsideProject(const ReviewContext& context, std::string_view path);

// Words that a space separates, for tables that read as one line.
class WordList {
public:
    consteval WordList(const char* words) : words_(words)
    {
        for (std::size_t begin = 0; begin < words_.size();) {
            const std::size_t end = std::min(words_.find(' ', begin), words_.size());
            lengths_ |= bit(end - begin);
            firstLetters_ |= bit(static_cast<unsigned char>(words_[begin]));
            begin = end + 1;
        }
    }

    constexpr bool empty() const { return words_.empty(); }
    constexpr std::string_view text() const { return words_; }

    constexpr bool contains(std::string_view word) const
    {
        // Most words are none of the list's, and most of these differ in length or first letter.
        if (word.empty() || (lengths_ & bit(word.size())) == 0 ||
            (firstLetters_ & bit(static_cast<unsigned char>(word[0]))) == 0)
            return false;
        for (std::size_t begin = 0; begin < words_.size();) {
            const std::string_view rest = words_.substr(begin);
            if (rest[0] == word[0] && rest.starts_with(word) &&
                (rest.size() == word.size() || rest[word.size()] == ' '))
                return word.find(' ') == word.npos;
            while (begin < words_.size() && words_[begin++] != ' ') {
            }
        }
        return false;
    }

private:
    static constexpr std::uint64_t bit(std::size_t number) { return std::uint64_t{1} << (number & 63); }

    std::string_view words_;
    std::uint64_t lengths_ = 0;
    std::uint64_t firstLetters_ = 0;
};

constexpr bool containsWord(const WordList& list, std::string_view word)
{
    return list.contains(word);
}

} // namespace korvo::core
