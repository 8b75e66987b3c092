/*
 * Finds the program that a simple command really runs, by walking over assignments, shell keywords
 * and known wrappers from left to right. One place in the words moves forward through all steps. A
 * wrapper's name is looked up in a sorted table, its options are read by that table, and a second
 * table tells which option values change the command. What is learned gathers in one result; an
 * option that can't be followed ends the walk and marks the result as too complex. The views in
 * the result are good only as long as the words' text.
 */
#include "core/review/Wrappers.h"

#include <algorithm>
#include <array>

namespace korvo::core {
namespace {

// A program or keyword that runs the command behind it. Short options may stand together in one word.
struct Wrapper {
    std::string_view name;
    // Their value is the rest of the same word or, when nothing is left there, the next word.
    WordList valueOptions;
    WordList flags;
    WordList attachedOptions; // their value, if any, stands in the same word
};

constexpr Wrapper wrappers[] = {
    {"!", "", "", ""},
    {"builtin", "", "", ""},
    {"bunx", "", "--bun", ""},
    {"caffeinate", "-t -w", "-d -i -m -s -u", ""},
    {"chronic", "", "-e -v", ""},
    {"command", "", "-p -v -V", ""},
    {"coproc", "", "", ""},
    {"env", "-u -C -S --unset --chdir --split-string", "-i -0 -v --ignore-environment --null --debug", ""},
    {"exec", "-a", "-c -l", ""},
    {"function", "", "", ""},
    {"if", "", "", ""},
    {"ionice", "-c -n -p --class --classdata --pid", "-t", ""},
    {"nice", "-n --adjustment", "", ""},
    {"nohup", "", "", ""},
    {"npx", "-p --package -c --call", "-y -q --yes --no --no-install --quiet --ignore-existing", ""},
    {"pnpx", "", "", ""},
    {"setsid", "", "-f -w -c", ""},
    {"stdbuf", "-o -e -i --output --error --input", "", ""},
    {"time", "", "-p -l -h -a -v", ""},
    {"timeout", "-s -k --signal --kill-after", "-v -f -p --preserve-status --foreground --verbose", ""},
    {"unbuffer", "", "-p", ""},
    {"watch", "-n --interval",
     "-d -t -b -e -g -c -x -p -w --differences --no-title --beep --errexit --chgexit --color --exec --precise "
     "--no-wrap",
     ""},
    {"xargs",
     "-n -I -J -P -L -d -E -s -a --max-args --max-procs --delimiter --arg-file --max-chars --process-slot-var",
     "-0 -r -t -p -x -o --null --no-run-if-empty --verbose --interactive --exit --open-tty",
     "-i -e -l --replace --eof --max-lines"},
    {"{", "", "", ""},
    {"}", "", "", ""},
};
// The lookup is a binary search, so a new entry has to stand in byte order: "!" comes before the
// letters, the braces after them.
static_assert(std::ranges::is_sorted(wrappers, {}, &Wrapper::name));

// Words of the shell's grammar that a command may follow.
constexpr WordList keywords = "then else elif do while until";

// A value without one of these meanings is read past and forgotten.
enum class Meaning : std::uint8_t { Directory, CommandText, OtherName, Placeholder };

// The options whose value says something about the command.
struct MeaningfulOption {
    std::string_view wrapper;
    WordList options;
    Meaning meaning;
};

constexpr MeaningfulOption meaningfulOptions[] = {
    {"env", "-C --chdir", Meaning::Directory},
    {"env", "-S --split-string", Meaning::CommandText},
    {"exec", "-a", Meaning::OtherName},
    {"npx", "-c --call", Meaning::CommandText},
    {"xargs", "-I -J -i --replace", Meaning::Placeholder},
};

const Wrapper* wrapperNamed(std::string_view name)
{
    // The search gives the first entry that isn't below the name, which may be another one, so the
    // name is compared again.
    const auto wrapper = std::ranges::lower_bound(wrappers, name, {}, &Wrapper::name);
    return wrapper != std::end(wrappers) && wrapper->name == name ? wrapper : nullptr;
}

// Meant for one walk: `next_` and `found_` are never set back.
class Unwrapper {
public:
    explicit Unwrapper(std::span<const ShellWord> words) : words_(words) {}

    Unwrapped unwrap()
    {
        while (!atEnd()) {
            // Assignments are passed between wrappers too. In `env A=1 nice -n 5 make`, env ends
            // its options at A=1, the loop skips that, nice takes 5 as the value of -n, and the
            // command is at place 5.
            if (isAssignment(word())) {
                ++next_;
                continue;
            }
            // With the directories cut off, /usr/bin/env is found as env.
            const std::string_view name = lastComponent(word());
            const Wrapper* wrapper = wrapperNamed(name);
            if (wrapper == nullptr && !containsWord(keywords, name))
                break;
            ++next_;
            if (wrapper != nullptr && !enter(*wrapper)) {
                found_.tooComplex = true;
                break;
            }
        }
        // The place may lie behind the end, since the name after `function` and the duration after
        // `timeout` are skipped unseen. For `timeout` alone it is 2 and becomes 1, the number of
        // words.
        found_.command = std::min(next_, words_.size());
        return found_;
    }

private:
    bool atEnd() const { return next_ >= words_.size(); }
    std::string_view word() const { return words_[next_].text; }

    // Goes past what belongs to the wrapper. False at an option that it can't follow.
    bool enter(const Wrapper& wrapper)
    {
        if (wrapper.name == "function") {
            found_.indirect = true;
            ++next_;
        } else if (wrapper.name == "builtin") {
            // The word is looked at but not passed; the main loop then takes `command` as a
            // wrapper of its own.
            found_.indirect |= !atEnd() && word() == "command";
        } else if (wrapper.name == "xargs") {
            found_.byXargs = true;
        } else if (wrapper.name == "env" && !atEnd() && word() == "-") {
            // The option reader stops at a lone dash, which would then be taken for the command.
            ++next_;
        }
        if (!readOptions(wrapper))
            return false;
        // In `timeout -k 5 10 make` the option takes 5, and 10 is skipped here.
        if (wrapper.name == "timeout")
            ++next_; // the duration
        return true;
    }

    bool readOptions(const Wrapper& wrapper)
    {
        while (!atEnd()) {
            const std::string_view option = word();
            // The first word that is no option stays unread, while "--" below is passed before the
            // options end.
            if (option.size() < 2 || option[0] != '-')
                return true;
            ++next_;
            if (option == "--")
                return true;
            // The short form `nice -10` gives the number without a letter. It has to be caught
            // before its digits are looked up as options.
            if (wrapper.name == "nice" && option.find_first_not_of("0123456789", 1) == option.npos)
                continue;
            if (!(option[1] == '-' ? readLongOption(wrapper, option) : readShortOptions(wrapper, option)))
                return false;
        }
        return true;
    }

    // A value option without "=" takes the next word. An attached one doesn't, so its value is
    // then empty. A flag with "=" is refused.
    bool readLongOption(const Wrapper& wrapper, std::string_view option)
    {
        const std::size_t equals = option.find('=');
        const std::string_view name = option.substr(0, equals);
        const bool hasValue = equals != option.npos;
        const std::string_view value = hasValue ? option.substr(equals + 1) : "";
        if (containsWord(wrapper.valueOptions, name))
            return hasValue ? takeValue(wrapper, name, value) : takeNextWord(wrapper, name);
        if (containsWord(wrapper.attachedOptions, name))
            return takeValue(wrapper, name, value);
        return containsWord(wrapper.flags, name) && !hasValue;
    }

    bool readShortOptions(const Wrapper& wrapper, std::string_view letters)
    {
        for (std::size_t place = 1; place < letters.size(); ++place) {
            // The name is a view of this local array and mustn't be kept; the rest is a view of
            // the word itself and may be.
            const std::array<char, 2> option{'-', letters[place]};
            const std::string_view name(option.data(), option.size());
            const std::string_view rest = letters.substr(place + 1);
            if (containsWord(wrapper.attachedOptions, name))
                return takeValue(wrapper, name, rest);
            if (containsWord(wrapper.valueOptions, name))
                return rest.empty() ? takeNextWord(wrapper, name) : takeValue(wrapper, name, rest);
            if (!containsWord(wrapper.flags, name))
                return false;
        }
        return true;
    }

    bool takeNextWord(const Wrapper& wrapper, std::string_view option)
    {
        if (atEnd())
            return false;
        const std::string_view value = word();
        // Without blanks and quotes, the text is simply the first word of the command.
        if (meaningOf(wrapper, option) == Meaning::CommandText && value.find_first_of(" \t\n\"'\\") == value.npos) {
            // The word stays unread, so the walk goes on at it: `env -S make all` gives command 2
            // and indirect, but not runsText. With "make all" in quotes, the word is passed,
            // runsText is set and no command word is left.
            found_.indirect = true;
            return true;
        }
        ++next_;
        return takeValue(wrapper, option, value);
    }

    // Returns true in all cases, so that callers can pass it on as their own result. A repeated
    // option overwrites the earlier value: `env -C a -C b` keeps b.
    bool takeValue(const Wrapper& wrapper, std::string_view option, std::string_view value)
    {
        const auto meaning = meaningOf(wrapper, option);
        if (meaning == Meaning::Directory)
            found_.directory = value;
        else if (meaning == Meaning::CommandText)
            found_.indirect = found_.runsText = true;
        else if (meaning == Meaning::OtherName)
            found_.indirect = true;
        else if (meaning == Meaning::Placeholder)
            found_.placeholder = value.empty() ? "{}" : value;
        return true;
    }

    // The wrapper's name counts as well as the option, since letters are shared: -c brings a
    // command text for npx but not for ionice.
    static std::optional<Meaning> meaningOf(const Wrapper& wrapper, std::string_view option)
    {
        for (const MeaningfulOption& known : meaningfulOptions)
            if (known.wrapper == wrapper.name && containsWord(known.options, option))
                return known.meaning;
        return std::nullopt;
    }

    std::span<const ShellWord> words_;
    // Place of the first unread word. It may be greater than the number of words, so atEnd must be
    // asked before word().
    std::size_t next_ = 0;
    Unwrapped found_;
};

} // namespace

Unwrapped unwrap(std::span<const ShellWord> words)
{
    return Unwrapper(words).unwrap();
}

bool isAssignment(std::string_view word)
{
    const std::size_t equals = word.find('=');
    // "=x" has no name, "--a=b" is an option and "./a=b" a path. A slash behind the equals sign
    // does no harm, as in A=x/y.
    return equals != word.npos && equals != 0 && word[0] != '-' && word.substr(0, equals).find('/') == word.npos;
}

std::string_view lastComponent(std::string_view path)
{
    // Without a slash, rfind gives npos, and adding 1 wraps it to 0: the whole text is returned. A
    // path that ends in a slash gives an empty one.
    return path.substr(path.rfind('/') + 1);
}

} // namespace korvo::core
