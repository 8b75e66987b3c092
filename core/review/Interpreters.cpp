/*
 * Tells from a command's words where a shell or interpreter gets its program: from an option, from
 * a file or from its input. Names are matched exactly against short lists. The questions about
 * scripts share findScript, which walks over the options up to the first word that belongs to
 * none.
 */
#include "core/review/Interpreters.h"

namespace korvo::core {
namespace {

struct Interpreter {
    std::string_view program;
    std::string_view codeLetters; // short options that are followed by code
};

constexpr Interpreter interpreters[] = {
    {"node", "eE"}, {"perl", "eE"}, {"php", "r"}, {"python", "c"}, {"python3", "c"}, {"ruby", "eE"},
};

const Interpreter* interpreterNamed(std::string_view program)
{
    const auto interpreter = std::ranges::find(interpreters, program, &Interpreter::program);
    return interpreter == std::end(interpreters) ? nullptr : interpreter;
}

struct Script {
    std::optional<std::string_view> path; // the first word that belongs to no option
    bool fromInput = false;               // an option says so
};

// `-eo pipefail run.sh` gives `run.sh`, as the final `o` takes the next word. With `-c 'ls'` the
// result is the code `ls`, which is what shellText returns.
Script findScript(Words arguments)
{
    for (std::size_t place = 0; place < arguments.size(); ++place) {
        const std::string_view word = arguments[place].text;
        if (word == "--")
            return {.path = place + 1 < arguments.size() ? std::optional(arguments[place + 1].text) : std::nullopt};
        if (word == "--rcfile" || word == "--init-file") {
            ++place;
        } else if (word.size() >= 2 && (word[0] == '-' || word[0] == '+')) {
            // Long options leave here before the search for `s`, which would otherwise find one in
            // `--posix`.
            if (word[1] == '-')
                continue;
            if (word.find('s', 1) != word.npos)
                return {.fromInput = true};
            if (word.ends_with('o') || word.ends_with('O'))
                ++place; // the name of a shell option
        } else {
            return {.path = word};
        }
    }
    return {};
}

} // namespace

bool isShell(std::string_view program)
{
    return containsWord("sh bash rbash zsh dash ash fish ksh ksh93 pdksh oksh csh tcsh mksh yash", program);
}

bool isInterpreter(std::string_view program)
{
    return interpreterNamed(program) != nullptr;
}

bool runsInlineCode(std::string_view program, Words arguments)
{
    const Interpreter* interpreter = interpreterNamed(program);
    if (interpreter == nullptr)
        return false;
    // Words after `--` belong to the script and must not be taken for the interpreter's options.
    const Words options(arguments.begin(), std::ranges::find(arguments, "--", &ShellWord::text));
    return hasShortOption(options, interpreter->codeLetters) || std::ranges::any_of(options, [](const ShellWord& word) {
               return word.text.starts_with("--eval") || word.text.starts_with("--print");
           });
}

bool readsProgramFromInput(Words arguments)
{
    const Script script = findScript(arguments);
    return script.fromInput || !script.path || isInputPath(*script.path);
}

// Does not look for `-c` itself; without it the result is a script's path, so the caller has to
// know which it is.
std::optional<std::string_view> shellText(Words arguments)
{
    return findScript(arguments).path;
}

bool isInputPath(std::string_view path)
{
    return path == "-" || path == "/dev/stdin" || path.starts_with("/dev/fd/") || path.starts_with("/proc/self/fd/");
}

} // namespace korvo::core
