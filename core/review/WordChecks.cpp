/*
 * Judges a shell command by its words alone. The review goes through the words twice and returns
 * the first finding: first for what one word shows by itself, then for a redirection whose target
 * is the next word. A use of the client's variable is told from a lookalike by the raw spelling,
 * not by the text. Whether the words behind the client may run is decided from a fixed list of
 * subcommands, with extra conditions for `kill` and `run`.
 */
#include "core/review/WordChecks.h"

namespace korvo::core {
namespace {

constexpr WordList safeSubcommands =
    "help --help -h ls whoami where read changes wait receipt answer send stop kill ask handoff reply progress cancel "
    "task tasks notify run";

bool isClientReference(std::string_view text)
{
    return text == "$KORVO" || text == "${KORVO}";
}

// Besides assignments, this catches a word whose text reads $KORVO though its raw spelling is
// another, such as '$KORVO' in single quotes. A word without a raw spelling isn't held against it.
bool redefinesClient(const ShellWord& word)
{
    const std::string_view text = word.text;
    return text == "KORVO" || text.starts_with("KORVO=") || text.starts_with("KORVO+=") || text.starts_with("KORVO[") ||
           (isClientReference(text) && !word.raw.empty() && !isAgentClient(word));
}

// Between single quotes the shell expands nothing, so backquotes and $( are plain characters
// there.
bool hidesCommand(const ShellWord& word)
{
    return word.quote != '\'' && (word.text.contains('`') || word.text.contains("$("));
}

// True for "-", "2" and "2-": behind >& these close, duplicate or move a descriptor, and no file
// is written.
bool isDescriptor(std::string_view target)
{
    return target == "-" || target.find_first_not_of("0123456789") == target.npos ||
           (target.ends_with('-') && target.find_first_not_of("0123456789") == target.size() - 1);
}

Finding reviewTarget(std::string_view operation, std::string_view target, const ReviewContext& context)
{
    if (!operation.contains('>') || target.empty() || (operation.ends_with(">&") && isDescriptor(target)))
        return std::nullopt;
    // This comes before the question about the project, because a path with an expansion is known
    // only when the command runs.
    if (hasExpansion(target))
        return found(Risk::CannotRead);
    return foundIf(isOutsideProject(context, target), Risk::WritesOutsideProject);
}

} // namespace

Finding reviewWords(Words words, const ReviewContext& context)
{
    for (const ShellWord& word : words) {
        if (redefinesClient(word))
            return found(Risk::RedefinesAgentClient);
        if (hidesCommand(word))
            return found(Risk::CannotRead);
        if (word.redirection != 0)
            if (const Finding finding = reviewTarget(word.text.substr(0, word.redirection),
                                                     word.text.substr(word.redirection), context))
                return finding;
    }
    // When the operator fills the whole word, as in `2> out.txt`, the first pass saw an empty
    // target and found nothing. Here redirection and text size are both 2, so the next word is the
    // target.
    for (std::size_t place = 0; place + 1 < words.size(); ++place)
        if (words[place].redirection != 0 && words[place].redirection == words[place].text.size())
            if (const Finding finding = reviewTarget(words[place].text, words[place + 1].text, context))
                return finding;
    return std::nullopt;
}

bool isAgentClient(const ShellWord& word)
{
    std::string_view raw = word.raw;
    // The size is checked so that a single quote character isn't taken for both ends of a pair.
    if (raw.size() >= 2 && raw.starts_with('"') && raw.ends_with('"'))
        raw = raw.substr(1, raw.size() - 2);
    return isClientReference(raw);
}

bool isSafeAgentCommand(Words arguments)
{
    if (textAt(arguments, 0) != "agent")
        return false;
    if (arguments.size() == 1)
        return true;
    const std::string_view subcommand = arguments[1].text;
    const Words rest = arguments.subspan(2);
    if (subcommand == "kill")
        return !hasAnyOf(rest, "--discard");
    if (subcommand == "run")
        for (std::size_t place = 0; place < rest.size(); ++place) {
            const std::string_view word = rest[place].text;
            // A provider passes only as a word of its own with a listed name behind it:
            // `--provider codex` does, `--provider=codex` doesn't.
            if (word.starts_with("--project") || word.starts_with("--executable") ||
                (word.starts_with("--provider") &&
                 (word != "--provider" || !containsWord("claude codex opencode", textAt(rest, place + 1)))))
                return false;
        }
    return containsWord(safeSubcommands, subcommand);
}

} // namespace korvo::core
