/*
 * Turns one key press into the bytes that a program in a terminal reads for it.
 * `korvo_terminal_key` checks the numbers and the memory, has `encodeKey` write into a local
 * buffer and copies the bytes out only on success. `KeyEncoder` goes one of two ways: text passes
 * through `writeText`, which may refuse it, and other keys are looked up by number in `keyCodes`
 * and written according to their form. Every `put` appends at `length_`, so one encoder serves one
 * press.
 */
#include "core/terminal/TerminalKey.h"

#include "base/Text.h"
#include "core/CallFrame.h"

#include <algorithm>
#include <optional>

namespace korvo::core {
namespace {

constexpr char escape = '\x1b';

enum class Form : std::uint8_t {
    Character, // itself
    Cursor,    // ESC [ letter, or ESC O letter in application cursor mode
    Function,  // ESC O letter
    Numbered,  // ESC [ number ~
    Keypad,    // itself, or ESC O letter in application keypad mode
};

struct KeyCode {
    Form form;
    // For `Numbered` this is a value to print in decimal: 15 becomes the digits 1 and 5.
    char character;              // the character, the letter, or the number
    char application = 0;        // the letter in application keypad mode
};

// In the order of the keys' numbers, after the text key.
constexpr auto keyCodes = std::to_array<KeyCode>({
    {Form::Character, '\r'}, {Form::Character, '\t'},  {Form::Character, 0x7F},  {Form::Character, escape},
    {Form::Cursor, 'A'},     {Form::Cursor, 'B'},      {Form::Cursor, 'C'},      {Form::Cursor, 'D'},
    {Form::Cursor, 'H'},     {Form::Cursor, 'F'},      {Form::Numbered, 5},      {Form::Numbered, 6},
    {Form::Numbered, 2},     {Form::Numbered, 3},      {Form::Function, 'P'},    {Form::Function, 'Q'},
    {Form::Function, 'R'},   {Form::Function, 'S'},    {Form::Numbered, 15},     {Form::Numbered, 17},
    {Form::Numbered, 18},    {Form::Numbered, 19},     {Form::Numbered, 20},     {Form::Numbered, 21},
    {Form::Numbered, 23},    {Form::Numbered, 24},     {Form::Keypad, '0', 'p'}, {Form::Keypad, '1', 'q'},
    {Form::Keypad, '2', 'r'}, {Form::Keypad, '3', 's'}, {Form::Keypad, '4', 't'}, {Form::Keypad, '5', 'u'},
    {Form::Keypad, '6', 'v'}, {Form::Keypad, '7', 'w'}, {Form::Keypad, '8', 'x'}, {Form::Keypad, '9', 'y'},
    {Form::Keypad, '.', 'n'}, {Form::Keypad, '/', 'o'}, {Form::Keypad, '*', 'j'}, {Form::Keypad, '-', 'm'},
    {Form::Keypad, '+', 'k'}, {Form::Keypad, '\r', 'M'}, {Form::Keypad, '=', 'X'},
});
// Keys index this table, so a key added at the end without a row would read past it. Only the
// count is checked, not the order.
static_assert(keyCodes.size() == KORVO_KEY_KEYPAD_EQUAL);

// Both letter cases give the same result: `c` is 0x63 - 0x60 = 3 and `C` is 0x43 - 0x40 = 3.
// Characters without a control code, such as digits, give nothing.
std::optional<char> controlCharacter(char character)
{
    if (character == '?')
        return '\x7F';
    if (character == '/')
        return '\x1F';
    if (character == ' ')
        return '\0';
    if (character >= 'a' && character <= 'z')
        return static_cast<char>(character - 0x60);
    if (character >= '@' && character <= '_')
        return static_cast<char>(character - 0x40);
    return std::nullopt;
}

// The Latin character on a key, whatever the layout makes of it.
std::optional<char> physicalCharacter(std::uint32_t usage)
{
    constexpr std::pair<std::uint32_t, char> others[] = {
        {0x1F, '@'}, {0x23, '^'}, {0x2C, ' '}, {0x2D, '_'}, {0x2F, '['}, {0x30, ']'}, {0x31, '\\'}, {0x38, '/'},
    };
    // The letters are consecutive: 0x06 is two after 0x04 and gives `c`.
    if (usage >= 0x04 && usage <= 0x1D)
        return static_cast<char>('a' + (usage - 0x04));
    const auto other = std::ranges::find(others, usage, &std::pair<std::uint32_t, char>::first);
    return other == std::end(others) ? std::nullopt : std::optional(other->second);
}

// Keeps a reference to the press and a view of the output, so both must outlive it, and the text
// that `encode` returns lies in that output.
class KeyEncoder {
public:
    KeyEncoder(const KeyPress& press, std::span<char, 64> output) : press_(press), output_(output) {}

    Result<std::string_view> encode()
    {
        if (press_.key == KORVO_KEY_TEXT) {
            if (!writeText())
                return Error::InvalidInput;
        } else {
            // Key numbers start at 1 after the text key. The upper bound is not checked here;
            // `korvo_terminal_key` refuses larger numbers first.
            writeKey(keyCodes[press_.key - 1]);
        }
        return std::string_view(output_.data(), length_);
    }

private:
    bool holds(std::uint32_t modifier) const { return (press_.modifiers & modifier) != 0; }
    bool isIn(std::uint32_t mode) const { return (press_.modes & mode) != 0; }

    // Nothing checks the room. The longest result is an escape and 32 bytes of text, 33 of the 64.
    void put(char character) { output_[length_++] = character; }
    void put(std::string_view text)
    {
        std::ranges::copy(text, output_.begin() + length_);
        length_ += text.size();
    }

    void putMeta()
    {
        if (press_.optionAsMeta && holds(KORVO_MODIFIER_OPTION))
            put(escape);
    }

    // One digit is enough because the modifiers are at most 7: 0 to 7 become `1` to `8`.
    void putModifier() { put(static_cast<char>('1' + press_.modifiers)); }

    bool writeText()
    {
        const std::string_view text = press_.text;
        if (text.empty() || text.size() > 32 || !isUtf8(text))
            return false;
        putMeta();
        if (holds(KORVO_MODIFIER_CONTROL)) {
            auto control = text.size() == 1 ? controlCharacter(text[0]) : std::nullopt;
            // When the text has no control code, as with a Cyrillic letter of two bytes, the
            // position of the key decides, so Control with the key of `c` still gives 3. If that
            // fails too, the text is written as it is.
            if (const auto physical = physicalCharacter(press_.physical); !control && physical)
                control = controlCharacter(*physical);
            if (control) {
                put(*control);
                return true;
            }
        }
        put(text);
        // The cast matters where char is signed: bytes from 0x80 up would be negative and count as
        // control characters. The bytes are already in the buffer when this fails, but the caller
        // gets an error instead of them.
        return std::ranges::none_of(text, [](char byte) { return static_cast<Byte>(byte) < ' ' || byte == 0x7F; });
    }

    void writeKey(const KeyCode& code)
    {
        const bool isModified = press_.modifiers != 0;
        switch (code.form) {
        case Form::Character:
            return writeCharacter(code.character);
        case Form::Cursor:
        case Form::Function:
            // A modifier forces the long form even in application cursor mode: Up with modifiers 1
            // is ESC `[1;2A`. Without one, Up is ESC `OA` in that mode and ESC `[A` otherwise.
            if (isModified) {
                put("\x1b[1;");
                putModifier();
            } else {
                put(code.form == Form::Function || isIn(KORVO_MODE_APPLICATION_CURSOR) ? "\x1bO" : "\x1b[");
            }
            return put(code.character);
        case Form::Numbered:
            put("\x1b[");
            // Keeps a leading zero out: 24 gives two digits, 5 only one.
            if (code.character >= 10)
                put(static_cast<char>('0' + code.character / 10));
            put(static_cast<char>('0' + code.character % 10));
            if (isModified) {
                put(';');
                putModifier();
            }
            return put('~');
        case Form::Keypad:
            // Outside application mode a keypad key acts like its character, with the Option
            // prefix. Within it, modifiers have no effect.
            if (!isIn(KORVO_MODE_APPLICATION_KEYPAD))
                return writeCharacter(code.character);
            put("\x1bO");
            return put(code.application);
        }
    }

    void writeCharacter(char character)
    {
        // Returns before the Option prefix, so Shift-Tab is the same three bytes with or without
        // Option.
        if (character == '\t' && holds(KORVO_MODIFIER_SHIFT))
            return put("\x1b[Z");
        putMeta();
        // Control turns the delete byte 0x7F into a backspace, 0x08.
        put(character == 0x7F && holds(KORVO_MODIFIER_CONTROL) ? '\b' : character);
    }

    const KeyPress& press_;
    std::span<char, 64> output_;
    std::size_t length_ = 0;
};

} // namespace

Result<std::string_view> encodeKey(const KeyPress& press, std::span<char, 64> output)
{
    return KeyEncoder(press, output).encode();
}

} // namespace korvo::core

using namespace korvo;
using namespace korvo::core;

korvo_status korvo_terminal_key(uint32_t key, const uint8_t* text, size_t text_length, uint32_t modifiers,
                                uint32_t modes, uint32_t option_as_meta, uint32_t physical, uint8_t output[64],
                                size_t* written)
{
    // The encoder relies on these limits: the key for its table index, the modifiers for a single
    // digit.
    if (key > KORVO_KEY_KEYPAD_EQUAL || modifiers > 7 || modes > 7 || option_as_meta > 1 ||
        !areSeparate({{output, 64}, memoryOf(written)}, {{text, text_length}}))
        return KORVO_INVALID_ARGUMENT;
    // Encoding goes here first, so a refused press leaves `output` and `written` untouched.
    std::array<char, 64> bytes;
    const auto encoded =
        encodeKey({key, asText({text, text_length}), modifiers, modes, option_as_meta == 1, physical}, bytes);
    if (!encoded)
        return KORVO_INVALID_ARGUMENT;
    std::ranges::copy(*encoded, output);
    *written = encoded->size();
    return KORVO_SUCCESS;
}
