/*
 * Finds the git commands that lose work, rewrite history or reach beyond the project. reviewGit
 * first has findGitSubcommand step over git's own options, noting on the way whether one of them
 * leads outside. A subcommand that works outside is reported unless it is known to only read;
 * otherwise the words after it go to reviewSubcommand. Pushes and a few others have code of their
 * own there, and the rest is decided by a table.
 */
#include "core/review/CommandRules.h"

namespace korvo::core {
namespace {

// Asked only when git works outside the project. A subcommand that is missing here is taken to
// write, so `git -C ../other commit` is reported and `git -C ../other log` is not.
constexpr WordList readOnlySubcommands =
    "status log diff show rev-parse ls-files ls-tree blame grep describe shortlog cat-file rev-list show-ref "
    "for-each-ref help version";

constexpr WordList protectedBranches = "main master trunk production prod release stable";

// A subcommand that is a risk with any of these words or short options; with anything when neither is named.
struct GitRule {
    std::string_view subcommand;
    WordList words;
    std::string_view letters;
    Risk risk;
};

// Found by name alone, so a subcommand can have just one row; the order is free.
constexpr GitRule rules[] = {
    {"checkout", "-- . -f --force", "", Risk::DiscardsChanges},
    {"clean", "--force", "f", Risk::DeletesUntrackedFiles},
    {"filter-branch", "", "", Risk::RewritesHistory},
    {"filter-repo", "", "", Risk::RewritesHistory},
    {"rebase", "", "", Risk::RewritesHistory},
    {"reflog", "expire delete", "", Risk::RewritesHistory},
    {"reset", "--hard --merge --keep", "", Risk::DiscardsChanges},
    {"stash", "clear drop", "", Risk::DeletesStash},
    {"tag", "-d --delete", "", Risk::DeletesTag},
    {"update-ref", "-d", "", Risk::RewritesHistory},
};

// Goes from left to right and returns at the first match, so in `git push origin main --force` the
// protected branch is reported and not the force.
Finding reviewPush(Words arguments)
{
    bool sawRemote = false;
    for (const ShellWord& argument : arguments) {
        const std::string_view word = argument.text;
        // An empty source before the colon, as in `:topic`, deletes the branch on the remote. A
        // lone `:` does not, hence the size test.
        if (word == "--delete" || word == "-d" || (word.size() >= 2 && word[0] == ':'))
            return found(Risk::DeletesRemoteBranch);
        if (containsWord("--force --mirror", word) || word.starts_with("--force-") || word.starts_with('+') ||
            (isShortOption(word) && word.contains('f')))
            return found(Risk::ForcePushes);
        // The first word that is no option names the remote and is passed over; options must not
        // reach the exchange, or they would be taken for it.
        if (word.empty() || isOption(word) || !std::exchange(sawRemote, true))
            continue;
        // `HEAD:refs/heads/main` gives `refs/heads/main` and then `main`. Without a colon npos + 1
        // is 0, and the whole word stays.
        std::string_view branch = word.substr(word.rfind(':') + 1);
        if (branch.starts_with("refs/heads/"))
            branch.remove_prefix(11);
        if (containsWord(protectedBranches, branch) || branch.starts_with("release/"))
            return found(Risk::PushesToProtectedBranch, branch);
    }
    return std::nullopt;
}

Finding reviewSubcommand(std::string_view subcommand, Words arguments)
{
    if (subcommand == "push")
        return reviewPush(arguments);
    if (subcommand == "restore") // --staged alone takes nothing from the working tree
        return foundIf(!hasAnyOf(arguments, "-S --staged") || hasAnyOf(arguments, "--worktree -W"),
                       Risk::DiscardsChanges);
    if (subcommand == "branch") {
        const bool deletes = hasAnyOf(arguments, "--delete") || hasShortOption(arguments, "d");
        const bool forces = hasAnyOf(arguments, "--force") || hasShortOption(arguments, "f");
        // Plain `-d` is let through because git itself refuses to delete a branch that is not
        // merged.
        return foundIf(hasAnyOf(arguments, "-D") || (deletes && forces), Risk::DeletesBranch);
    }
    if (subcommand == "worktree")
        return foundIf(hasAnyOf(arguments, "remove") && hasAnyOf(arguments, "--force -f"), Risk::DeletesWorktree);

    const auto rule = std::ranges::find(rules, subcommand, &GitRule::subcommand);
    if (rule == std::end(rules))
        return std::nullopt;
    return foundIf((rule->words.empty() && rule->letters.empty()) || hasAnyOf(arguments, rule->words) ||
                       hasShortOption(arguments, rule->letters),
                   rule->risk);
}

} // namespace

GitCommand findGitSubcommand(Words arguments, const ReviewContext& context)
{
    GitCommand command{.subcommand = 0, .worksOutside = context.relativePathsOutside};
    std::size_t& place = command.subcommand;
    const auto worksIn = [&](std::string_view directory) {
        command.worksOutside |= isOutsideProject(context, directory);
    };
    // With `-C ../other -c a=b commit` the index goes from 0 over the value at 1 to 2, over the
    // value at 3 to 4, where `commit` ends the loop.
    for (; place < arguments.size() && isOption(arguments[place].text); ++place) {
        const std::string_view option = arguments[place].text;
        if (containsWord("-C --git-dir --work-tree", option))
            worksIn(textAt(arguments, ++place));
        else if (containsWord("-c --namespace", option))
            ++place;
        else if (option.starts_with("--git-dir=") || option.starts_with("--work-tree="))
            worksIn(option.substr(option.find('=') + 1));
    }
    // An option at the end that lacks its value moves the index one too far; reviewGit needs
    // exactly the size to see that there is no subcommand.
    place = std::min(place, arguments.size());
    return command;
}

Finding reviewGit(Words arguments, const ReviewContext& context)
{
    const GitCommand command = findGitSubcommand(arguments, context);
    if (command.subcommand == arguments.size())
        return std::nullopt;
    const std::string_view subcommand = arguments[command.subcommand].text;
    if (command.worksOutside && !containsWord(readOnlySubcommands, subcommand))
        return found(Risk::WritesOutsideProject);
    return reviewSubcommand(subcommand, arguments.subspan(command.subcommand + 1));
}

} // namespace korvo::core
