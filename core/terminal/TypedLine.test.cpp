#include "core/terminal/TypedLine.h"

#include "core/testing/Terminal.h"

#include <gtest/gtest.h>
#include <random>

namespace korvo::core {
namespace {

// Bash runs a pasted text line by line.
std::vector<std::string> linesOf(std::string_view text)
{
    std::vector<std::string> lines;
    for (const auto part : std::views::split(text, '\n'))
        if (const std::string_view line(part.begin(), part.end()); line.find_first_not_of(" \t") != line.npos)
            lines.emplace_back(line);
    return lines;
}

class RandomKeys {
public:
    std::string key()
    {
        switch (number(12)) {
        case 0:
            return oneOf({"\x7f", "\x08", "\x17", "\x15"});
        case 1:
            return "\x7f";
        case 2:
            return "\x1b[200~" + pasted() + "\x1b[201~";
        case 3:
            return number(4) != 0 ? "a" : oneOf(
                {"\x1b[A", "\x1b[D", "\x1b[C", "\x1b[H", "\x1b[3~", "\x1bOD", "\x1b[1;5D", "\x1b" "b", "\x1b" "d", "\x1b" "3",
                 "\x1b\x7f", "\x1b\x1b", "\x01", "\x02", "\x0b", "\x12", "\x14", "\x16", "\x19", "\x1d", "\x1f", "\t"});
        default:
            return letter();
        }
    }

    std::size_t number(std::size_t below) { return random_() % below; }

private:
    std::string oneOf(std::initializer_list<std::string_view> choices)
    {
        return std::string(choices.begin()[number(choices.size())]);
    }

    std::string letter() { return oneOf({"a", "b", "x", " ", " ", "é", "漢", "🙂", "e\u0301", "-", "/", "."}); }

    std::string pasted()
    {
        std::string text;
        for (std::size_t count = number(6); count-- > 0;)
            text += number(3) != 0 ? letter() : oneOf({"\n", "\r", "\t", "\x1b", "\x1b[20", "\x7f", "\x01", "\x1b[201"});
        return text;
    }

    std::mt19937 random_{20};
};

// Types the same keys into both. What the editor claims to know must be what bash runs.
TEST(TypedLine, IsTheLineThatBashRuns)
{
    Bash bash;
    RandomKeys random;
    for (int compared = 0; compared < 200;) {
        TypedLine line;
        std::string keys;
        for (std::size_t count = random.number(20); count-- > 0;)
            keys += random.key();
        for (const char key : keys)
            line.unknown |= feedTypedLine(line, static_cast<Byte>(key));
        if (line.unknown)
            continue;
        ASSERT_EQ(bash.run(keys + "\r"), linesOf(line.view())) << testing::PrintToString(keys);
        ++compared;
    }
}

} // namespace
} // namespace korvo::core
