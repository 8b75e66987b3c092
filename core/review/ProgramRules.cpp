/*
 * Finds commands that reach beyond the local files: publishing, infrastructure, databases, sending
 * data and running things remotely. reviewProgram passes git on to its own rules and tries the
 * rows of the main table for other programs. Only when none of these applies does it turn to a
 * second table, whose functions handle what needs more than a comparison of words. Both tables are
 * searched by halves and must stay sorted by program.
 */
#include "base/Text.h"
#include "core/review/CommandRules.h"

#include <array>

namespace korvo::core {
namespace {

// A program is a risk when all that its row names is there. First and second are its first words that are no options.
struct ProgramRule {
    // A column left empty sets no condition, so a row with only a program and a risk, such as the
    // one for `scp`, applies to each use of it.
    std::string_view program;
    Risk risk;
    WordList first = "";  // one of these
    WordList second = ""; // one of these
    WordList any = "";    // one of these, anywhere
    WordList all = "";    // each of these, anywhere
};

// A program may have several rows, and they are tried from top to bottom. The first that applies
// sets the risk, so their order matters where two can match, as with `docker volume prune --force
// rm`, which the row for `prune` decides.
constexpr ProgramRule rules[] = {
    {.program = "aws", .risk = Risk::ChangesInfrastructure, .any = "rm rb"},
    {.program = "bun", .risk = Risk::PublishesPackage, .first = "publish"},
    {.program = "cargo", .risk = Risk::PublishesPackage, .first = "publish"},
    {.program = "deno", .risk = Risk::PublishesPackage, .first = "publish"},
    {.program = "docker", .risk = Risk::PublishesPackage, .first = "push"},
    {.program = "docker", .risk = Risk::PublishesPackage, .first = "buildx", .any = "--push"},
    {.program = "docker", .risk = Risk::PublishesPackage, .first = "image", .second = "push"},
    {.program = "docker", .risk = Risk::ChangesInfrastructure, .any = "prune"},
    {.program = "docker", .risk = Risk::ChangesInfrastructure, .first = "volume", .any = "rm remove"},
    {.program = "docker", .risk = Risk::ChangesInfrastructure, .first = "rm rmi", .any = "-f --force"},
    {.program = "dotnet", .risk = Risk::PublishesPackage, .any = "push"},
    {.program = "dropdb", .risk = Risk::ChangesDatabase},
    {.program = "dropuser", .risk = Risk::ChangesDatabase},
    {.program = "flit", .risk = Risk::PublishesPackage, .first = "publish"},
    {.program = "ftp", .risk = Risk::SendsData},
    {.program = "gcloud", .risk = Risk::ChangesInfrastructure, .any = "delete"},
    {.program = "gem", .risk = Risk::PublishesPackage, .first = "push"},
    {.program = "gh", .risk = Risk::PublishesPackage, .first = "release", .second = "create upload"},
    {.program = "gh", .risk = Risk::DeletesOnGitHub, .first = "repo release", .second = "delete"},
    {.program = "hatch", .risk = Risk::PublishesPackage, .first = "publish"},
    {.program = "helm", .risk = Risk::PublishesPackage, .first = "push"},
    {.program = "helm", .risk = Risk::ChangesInfrastructure, .first = "uninstall delete"},
    {.program = "jsr", .risk = Risk::PublishesPackage, .first = "publish"},
    {.program = "kubectl", .risk = Risk::ChangesInfrastructure, .first = "delete drain"},
    {.program = "kubectl", .risk = Risk::ChangesInfrastructure, .first = "replace", .any = "--force"},
    {.program = "mvn", .risk = Risk::PublishesPackage, .any = "deploy"},
    {.program = "npm", .risk = Risk::PublishesPackage, .first = "publish unpublish deprecate"},
    {.program = "ovsx", .risk = Risk::PublishesPackage, .first = "publish"},
    {.program = "pnpm", .risk = Risk::PublishesPackage, .first = "publish"},
    {.program = "pod", .risk = Risk::PublishesPackage, .any = "push"},
    {.program = "podman", .risk = Risk::PublishesPackage, .first = "push"},
    {.program = "podman", .risk = Risk::ChangesInfrastructure, .any = "prune"},
    {.program = "podman", .risk = Risk::ChangesInfrastructure, .first = "volume", .any = "rm remove"},
    {.program = "podman", .risk = Risk::ChangesInfrastructure, .first = "rm rmi", .any = "-f --force"},
    {.program = "poetry", .risk = Risk::PublishesPackage, .first = "publish"},
    {.program = "prisma", .risk = Risk::ChangesDatabase, .all = "migrate reset"},
    {.program = "pulumi", .risk = Risk::ChangesInfrastructure, .first = "destroy"},
    {.program = "pulumi", .risk = Risk::ChangesInfrastructure, .first = "up", .any = "--yes -y"},
    {.program = "python", .risk = Risk::PublishesPackage, .all = "-m twine upload"},
    {.program = "python3", .risk = Risk::PublishesPackage, .all = "-m twine upload"},
    {.program = "rails", .risk = Risk::ChangesDatabase, .any = "db:drop db:reset db:schema:load"},
    {.program = "rake", .risk = Risk::ChangesDatabase, .any = "db:drop db:reset db:schema:load"},
    {.program = "scp", .risk = Risk::SendsData},
    {.program = "sftp", .risk = Risk::SendsData},
    {.program = "swift", .risk = Risk::PublishesPackage, .first = "package-registry", .any = "publish"},
    {.program = "telnet", .risk = Risk::SendsData},
    {.program = "terraform", .risk = Risk::ChangesInfrastructure, .first = "destroy"},
    {.program = "terraform", .risk = Risk::ChangesInfrastructure, .first = "apply",
     .any = "-auto-approve --auto-approve -destroy"},
    {.program = "tofu", .risk = Risk::ChangesInfrastructure, .first = "destroy"},
    {.program = "tofu", .risk = Risk::ChangesInfrastructure, .first = "apply",
     .any = "-auto-approve --auto-approve -destroy"},
    {.program = "twine", .risk = Risk::PublishesPackage, .first = "upload"},
    {.program = "uv", .risk = Risk::PublishesPackage, .first = "publish"},
    {.program = "vsce", .risk = Risk::PublishesPackage, .first = "publish"},
    {.program = "yarn", .risk = Risk::PublishesPackage, .first = "publish"},
    {.program = "yarn", .risk = Risk::PublishesPackage, .first = "npm", .second = "publish"},
};
static_assert(std::ranges::is_sorted(rules, {}, &ProgramRule::program));

// Counts from 0 and skips options and empty words: in `--debug image push x` number 1 is `push`.
// Gives an empty view when there are too few.
std::string_view operandAt(Words arguments, std::size_t number)
{
    // The count goes down only for words that pass the first two tests, and the function returns
    // on reaching 0, so the unsigned number never wraps.
    for (const ShellWord& word : arguments)
        if (!word.text.empty() && !isOption(word.text) && number-- == 0)
            return word.text;
    return {};
}

// Each word of the list must be there, but in no particular order. For `migrate reset` the first
// round takes 0 to 7 and the second 8 to 13; begin is then 14 and the loop ends. An empty list is
// met by anything. Words must be parted by single spaces, or an empty word would be looked for.
bool hasAllOf(Words arguments, std::string_view list)
{
    for (std::size_t begin = 0; begin < list.size();) {
        const std::size_t end = std::min(list.find(' ', begin), list.size());
        if (!hasWord(arguments, list.substr(begin, end - begin)))
            return false;
        begin = end + 1;
    }
    return true;
}

bool applies(const ProgramRule& rule, Words arguments)
{
    return (rule.first.empty() || containsWord(rule.first, operandAt(arguments, 0))) &&
           (rule.second.empty() || containsWord(rule.second, operandAt(arguments, 1))) &&
           (rule.any.empty() || hasAnyOf(arguments, rule.any)) && hasAllOf(arguments, rule.all.text());
}

// The value of an HTTP client's option for the request's method, given in the same word or the next one.
std::optional<std::string_view> requestMethod(Words arguments, std::size_t place, std::string_view longOption)
{
    const std::string_view word = arguments[place].text;
    // The exact `-X` has to be handled before the test on the beginning, which would give an empty
    // method for it instead of the next word. `-XPOST` falls through and gives `POST`.
    if (word == "-X" || word == longOption)
        return place + 1 < arguments.size() ? std::optional(arguments[place + 1].text) : std::nullopt;
    return word.starts_with("-X") ? std::optional(word.substr(2)) : std::nullopt;
}

Finding reviewGitHub(Words arguments)
{
    if (operandAt(arguments, 0) != "api")
        return std::nullopt;
    for (std::size_t place = 0; place < arguments.size(); ++place) {
        const std::string_view word = arguments[place].text;
        // requestMethod does not know the form with `=`, so it is cut off here: `--method=` has 9
        // characters.
        const auto method = word.starts_with("--method=")
                                ? word.substr(9)
                                : requestMethod(arguments, place, "--method");
        // A request that names no method, or names GET in any case, passes.
        if (method && !equalsIgnoringCase(*method, "get"))
            return found(Risk::ChangesGitHub);
    }
    return std::nullopt;
}

Finding reviewCurl(Words arguments)
{
    for (std::size_t place = 0; place < arguments.size(); ++place) {
        const std::string_view word = arguments[place].text;
        // Most words name no method; they become an empty string here, which the test below lets
        // pass.
        const std::string_view method = requestMethod(arguments, place, "--request").value_or("");
        // Any method but GET and HEAD counts as sending, and so does an option that carries a
        // body. The tests on the beginning also cover longer names such as `--data-binary` and
        // `--form-string`.
        if (!(method.empty() || equalsIgnoringCase(method, "get") || equalsIgnoringCase(method, "head")) ||
            containsWord("-d -F -T --upload-file --json", word) || word.starts_with("--data") ||
            word.starts_with("--form"))
            return found(Risk::SendsData);
    }
    return std::nullopt;
}

// Any use of `--method` is reported, whichever method it names, along with the options that give a
// body, such as `--post-data` and `--body-file`.
Finding reviewWget(Words arguments)
{
    const bool sends = std::ranges::any_of(arguments, [](const ShellWord& word) {
        return word.text.starts_with("--post-") || word.text.starts_with("--body-") ||
               word.text.starts_with("--method");
    });
    return foundIf(sends, Risk::SendsData);
}

// With -z it only looks whether the port is open.
Finding reviewNetcat(Words arguments)
{
    return foundIf(!hasAnyOf(arguments, "-z"), Risk::SendsData);
}

Finding reviewRsync(Words arguments)
{
    // `host:/srv` names another machine. A leading `-` marks an option, and one of `.` or `/` a
    // local path whose name holds a colon. The first character can be read because a word with a
    // colon is not empty.
    const bool namesHost = std::ranges::any_of(arguments, [](const ShellWord& word) {
        return word.text.contains(':') && !std::string_view("-./").contains(word.text[0]);
    });
    return foundIf(namesHost, Risk::SendsData);
}

// `ssh -T host` without a command only tries the connection.
Finding reviewSsh(Words arguments)
{
    std::size_t operands = 0;
    for (std::size_t place = 0; place < arguments.size(); ++place) {
        const std::string_view word = arguments[place].text;
        if (!isOption(word))
            ++operands;
        else if (word.size() == 2 && std::string_view("bcDEeFIiJLlmOoPpQRSWw").contains(word[1]))
            ++place;
    }
    // The first operand is the host and a second one begins the command. Without `-T` even a bare
    // host is reported, since that opens a session.
    return foundIf(!hasAnyOf(arguments, "-T") || operands >= 2, Risk::RunsRemotely);
}

Finding reviewDiskutil(Words arguments)
{
    // Comparing beginnings covers families of verbs, such as `eraseDisk` and `eraseVolume`.
    const std::string_view verb = operandAt(arguments, 0);
    return foundIf(verb.starts_with("erase") || verb.starts_with("zero") || verb.starts_with("secureErase") ||
                       verb == "partitionDisk",
                   Risk::Erases);
}

// Looks for words in the text and does not parse it, so a match inside a comment or a quoted
// string counts too.
bool isDestructiveSql(std::string_view text)
{
    std::array<char, 256> buffer;
    // Text of more than 256 characters does not fit the buffer and is reported unread, so that
    // length cannot hide a statement.
    if (text.size() > buffer.size())
        return true;
    // The view covers just the characters written and points into the local buffer, so it must not
    // leave this function.
    const std::string_view lower(buffer.begin(), std::ranges::transform(text, buffer.begin(), lowered).out);
    // The space after `drop` and `truncate` keeps words such as `dropped` from matching.
    for (const std::string_view word : {"drop ", "truncate ", "flushall", "flushdb", "dropdatabase"})
        if (lower.contains(word))
            return true;
    // `DELETE FROM users` has `delete` at 0 and ` from ` at 6, so it matches, while `deleted_at`
    // alone does not. Looking from the first `delete` is enough, as a ` from ` after a later one
    // also comes after the first.
    const std::size_t deletion = lower.find("delete");
    return deletion != lower.npos && lower.find(" from ", deletion) != lower.npos;
}

Finding reviewDatabaseClient(Words arguments)
{
    // Each argument is tested by itself, whichever option it belongs to, so a long connection
    // string is also subject to the limit on length.
    return foundIf(std::ranges::any_of(arguments, isDestructiveSql, &ShellWord::text), Risk::ChangesDatabase);
}

Finding reviewAws(Words arguments)
{
    return foundIf(std::ranges::any_of(arguments,
                                       [](const ShellWord& word) {
                                           // The operation is part of the word, as in
                                           // `delete-bucket` or `terminate-instances`, which the
                                           // exact words of the main table cannot match.
                                           return word.text.starts_with("delete-") ||
                                                  word.text.starts_with("terminate-");
                                       }),
                   Risk::ChangesInfrastructure);
}

// What no row of words can say.
struct SpecialRule {
    std::string_view program;
    // Gets no context, so a rule here cannot ask whether a path lies in the project.
    Finding (*review)(Words arguments);
};

// Needs a single row for each program, as the lookup takes the first. `aws` and `gh` also have
// rows in the main table, and their functions here run only when none of those applies.
constexpr SpecialRule specialRules[] = {
    {"aws", reviewAws},
    {"curl", reviewCurl},
    {"diskutil", reviewDiskutil},
    {"gh", reviewGitHub},
    {"mariadb", reviewDatabaseClient},
    {"mongo", reviewDatabaseClient},
    {"mongosh", reviewDatabaseClient},
    {"mysql", reviewDatabaseClient},
    {"nc", reviewNetcat},
    {"ncat", reviewNetcat},
    {"netcat", reviewNetcat},
    {"psql", reviewDatabaseClient},
    {"redis-cli", reviewDatabaseClient},
    {"rsync", reviewRsync},
    {"sqlite3", reviewDatabaseClient},
    {"ssh", reviewSsh},
    {"wget", reviewWget},
};
static_assert(std::ranges::is_sorted(specialRules, {}, &SpecialRule::program));

} // namespace

std::optional<CommandFinding> reviewProgram(std::string_view program, std::span<const ShellWord> arguments,
                                            const ReviewContext& context)
{
    if (program == "git")
        return reviewGit(arguments, context);
    for (const ProgramRule& rule : std::ranges::equal_range(rules, program, {}, &ProgramRule::program))
        if (applies(rule, arguments))
            return found(rule.risk);
    const auto special = std::ranges::lower_bound(specialRules, program, {}, &SpecialRule::program);
    // lower_bound stops at the first name that is not smaller, which can be another program's or
    // the end of the table.
    if (special == std::end(specialRules) || special->program != program)
        return std::nullopt;
    return special->review(arguments);
}

} // namespace korvo::core
