/*
 * Checks the key encoding through the C function korvo_terminal_key from two sides. The first test
 * types the encoded bytes into a running Python curses program and compares the key names that
 * curses reports, so the terminal description has its say. The second compares exact bytes for
 * single modes and modifiers, then goes through input that has to be refused. Both reach the
 * function through bytesOf, which turns a refusal into an empty optional.
 */
#include "core/korvo_core.h"
#include "core/testing/Terminal.h"

#include <gtest/gtest.h>

namespace korvo::core {
namespace {

// The defaults make a plain text press, so a case names only what differs. Designated initializers
// must follow the order of these fields.
struct Press {
    std::uint32_t key = KORVO_KEY_TEXT;
    std::string text = {};
    std::uint32_t modifiers = 0;
    std::uint32_t modes = 0;
    std::uint32_t optionAsMeta = 0;
    std::uint32_t physical = 0;
};

// The call passes no capacity, so the array itself has to be large enough; 64 bytes is also the
// span that encodeKey takes. The length is used only after success.
std::optional<std::string> bytesOf(const Press& press)
{
    std::array<std::uint8_t, 64> output;
    std::size_t length = 0;
    if (korvo_terminal_key(press.key, reinterpret_cast<const std::uint8_t*>(press.text.data()), press.text.size(),
                           press.modifiers, press.modes, press.optionAsMeta, press.physical, output.data(),
                           &length) != KORVO_SUCCESS)
        return std::nullopt;
    return std::string(output.begin(), output.begin() + length);
}

constexpr std::uint32_t shift = KORVO_MODIFIER_SHIFT;
constexpr std::uint32_t option = KORVO_MODIFIER_OPTION;
constexpr std::uint32_t control = KORVO_MODIFIER_CONTROL;

TEST(TerminalKey, IsWhatACursesProgramUnderstands)
{
    // Reports go to descriptor 9, apart from what curses draws. Raw mode keeps control keys from
    // becoming signals, and keypad(True) makes curses join an escape sequence into one key.
    // "ready" follows the refresh, so nothing is typed before the program listens.
    korvo::testing::ProgramOnTerminal program({"/usr/bin/python3", "-c", R"(
import curses, os
screen = curses.initscr()
curses.raw()
curses.noecho()
screen.keypad(True)
screen.refresh()
os.write(9, b"ready")
while True:
    os.write(9, curses.keyname(screen.getch()))
)"});
    ASSERT_EQ(program.readReport(), "ready");

    // It sets these modes itself.
    std::string screen = program.readScreen();
    EXPECT_TRUE(screen.contains("\x1b[?1h") && screen.contains("\x1b=")) << ::testing::PrintToString(screen);
    constexpr std::uint32_t modes = KORVO_MODE_APPLICATION_CURSOR | KORVO_MODE_APPLICATION_KEYPAD;
    // Each typed key is answered by one report, which is read at once. A key that curses split
    // into several would put all later comparisons out of step.
    const auto expectName = [&](std::uint32_t key, std::uint32_t modifiers, const std::string& name) {
        program.type(bytesOf({.key = key, .modifiers = modifiers, .modes = modes}).value());
        EXPECT_EQ(program.readReport(), name) << key << " with " << modifiers;
    };

    // By itself, with shift, and the terminal description's name for the other modifiers.
    const std::array<std::string, 3> cursorKeys[] = {
        {"KEY_UP", "KEY_SR", "kUP"},          {"KEY_DOWN", "KEY_SF", "kDN"},        {"KEY_RIGHT", "KEY_SRIGHT", "kRIT"},
        {"KEY_LEFT", "KEY_SLEFT", "kLFT"},    {"KEY_HOME", "KEY_SHOME", "kHOM"},    {"KEY_END", "KEY_SEND", "kEND"},
        {"KEY_PPAGE", "KEY_SPREVIOUS", "kPRV"}, {"KEY_NPAGE", "KEY_SNEXT", "kNXT"}, {"KEY_IC", "KEY_SIC", "kIC"},
        {"KEY_DC", "KEY_SDC", "kDC"},
    };
    // The rows above follow the order of the key constants, starting with the up key, because the
    // loop just counts upwards. A row moved or left out would compare the wrong keys.
    std::uint32_t key = KORVO_KEY_UP;
    for (const auto& [plain, shifted, other] : cursorKeys) {
        expectName(key, 0, plain);
        expectName(key, shift, shifted);
        // With option 2 and control 4 this goes from 2 to 6. The name carries the modifiers plus
        // one, as xterm's parameter does: option with the up key is kUP3, control with it kUP5.
        for (std::uint32_t modifiers = option; modifiers <= (option | control); ++modifiers)
            expectName(key, modifiers, other + std::to_string(modifiers + 1));
        ++key;
    }
    // Curses numbers function keys on through the modifiers, up to 63.
    const std::pair<std::uint32_t, int> functionKeys[] = {
        {0, 0}, {shift, 12}, {control, 24}, {control | shift, 36}, {option, 48}, {option | shift, 60},
    };
    // Control with F5 is 24 + 5, so KEY_F(29). Option with shift starts after 60, and the limit of
    // 63 leaves only F1 to F3 there.
    for (const auto& [modifiers, before] : functionKeys)
        for (int number = 1; number <= 12 && before + number <= 63; ++number)
            expectName(KORVO_KEY_F1 + number - 1, modifiers, "KEY_F(" + std::to_string(before + number) + ")");

    // The names stand for the digits 0 to 9, then point, divide, multiply, subtract, add and
    // Enter, in the order of the constants. In the curses names A is the top row, so 7 is KEY_A1
    // and 1 is KEY_C1.
    key = KORVO_KEY_KEYPAD_0;
    for (const std::string name : {"kpZRO", "KEY_C1", "kc2", "KEY_C3", "kb1", "KEY_B2", "kb3", "KEY_A1", "ka2",
                                   "KEY_A3", "kpDOT", "kpDIV", "kpMUL", "kpSUB", "kpADD", "KEY_ENTER"})
        expectName(key++, 0, name);
    expectName(KORVO_KEY_BACKSPACE, 0, "KEY_BACKSPACE");
    expectName(KORVO_KEY_TAB, shift, "KEY_BTAB");
}

TEST(TerminalKey, FollowsModesAndModifiers)
{
    // Shift 1 and control 4 plus one give the 6 in "\x1b[1;6A", a form that application cursor
    // mode doesn't change. Control with a letter keeps its low five bits, so "c" becomes 3. The
    // Cyrillic letters have no such value, so the physical key decides: 0x06 is C on a US keyboard
    // and 0x2F the opening bracket, which gives Escape. Usage 0x64 yields no control character,
    // and "é" goes out unchanged.
    const std::pair<Press, std::string> cases[] = {
        {{.key = KORVO_KEY_UP}, "\x1b[A"},
        {{.key = KORVO_KEY_UP, .modes = KORVO_MODE_APPLICATION_CURSOR}, "\x1bOA"},
        {{.key = KORVO_KEY_UP, .modifiers = shift | control, .modes = 7}, "\x1b[1;6A"},
        {{.key = KORVO_KEY_PAGE_DOWN, .modifiers = option, .optionAsMeta = 1}, "\x1b[6;3~"},
        {{.key = KORVO_KEY_F1}, "\x1bOP"},
        {{.key = KORVO_KEY_ENTER, .modifiers = option, .optionAsMeta = 1}, "\x1b\r"},
        {{.key = KORVO_KEY_ENTER, .modifiers = option}, "\r"},
        {{.key = KORVO_KEY_ESCAPE, .modifiers = option, .optionAsMeta = 1}, "\x1b\x1b"},
        {{.key = KORVO_KEY_TAB, .modifiers = control}, "\t"},
        {{.key = KORVO_KEY_TAB, .modifiers = shift | option, .optionAsMeta = 1}, "\x1b[Z"},
        {{.key = KORVO_KEY_BACKSPACE, .modifiers = control | option, .optionAsMeta = 1}, "\x1b\b"},
        {{.key = KORVO_KEY_KEYPAD_ENTER, .modifiers = option, .optionAsMeta = 1}, "\x1b\r"},
        {{.key = KORVO_KEY_KEYPAD_EQUAL}, "="},
        {{.key = KORVO_KEY_KEYPAD_EQUAL, .modifiers = option, .modes = 2, .optionAsMeta = 1}, "\x1bOX"},
        {{.text = "b", .modifiers = option, .optionAsMeta = 1}, "\x1b" "b"},
        {{.text = "é漢"}, "é漢"},
        {{.text = "c", .modifiers = control}, "\x03"},
        {{.text = "_", .modifiers = control}, "\x1f"},
        {{.text = "?", .modifiers = control}, "\x7f"},
        {{.text = "/", .modifiers = control}, "\x1f"},
        {{.text = " ", .modifiers = control}, std::string(1, '\0')},
        {{.text = "с", .modifiers = control, .physical = 0x06}, "\x03"},
        {{.text = "х", .modifiers = control, .physical = 0x2F}, "\x1b"},
        {{.text = "é", .modifiers = control, .physical = 0x64}, "é"},
    };
    for (const auto& [press, bytes] : cases)
        EXPECT_EQ(bytesOf(press), bytes) << press.key << " " << press.text;

    // The 33 letters are refused although the output could hold them. Flags outside the known bits
    // are refused too, not ignored. bytesOf drops the status, so this shows only that each call
    // fails, not why.
    for (const Press& press :
         {Press{.text = ""}, Press{.text = "a\tb"}, Press{.text = "\x7f"}, Press{.text = "\xff"},
          Press{.text = std::string(33, 'a')}, Press{.key = 44}, Press{.text = "a", .modifiers = 8},
          Press{.text = "a", .modes = 8}, Press{.text = "a", .optionAsMeta = 2}})
        EXPECT_EQ(bytesOf(press), std::nullopt) << press.text;
}

} // namespace
} // namespace korvo::core
