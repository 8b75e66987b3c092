#include "core/terminal/TypedLine.h"

#include "base/Text.h"

#include <algorithm>

namespace korvo::core {
namespace {

constexpr Byte controlC = 3;
constexpr Byte backspace = 8;
constexpr Byte tab = 9;
constexpr Byte lineFeed = 10;
constexpr Byte carriageReturn = 13;
constexpr Byte controlO = 15;
constexpr Byte controlQ = 17;
constexpr Byte controlU = 21;
constexpr Byte controlV = 22;
constexpr Byte controlW = 23;
constexpr Byte controlZ = 26;
constexpr Byte escape = 27;
constexpr Byte controlBackslash = 28;
constexpr Byte deletion = 127;

constexpr std::string_view pasteEnd = "\x1b[201~";

bool endsLine(Byte byte)
{
    return byte == carriageReturn || byte == lineFeed;
}

void append(TypedLine& line, char byte)
{
    if (line.length == line.text.size())
        line.unknown = true;
    else
        line.text[line.length++] = byte;
}

// Blocks with characters that take no room of their own. Which ones exactly differs from system to system.
constexpr std::pair<char32_t, char32_t> combining[] = {
    {0x300, 0x36F},     {0x483, 0x489},     {0x591, 0x1DFF},    {0x200B, 0x200F},   {0x2028, 0x202E},
    {0x2060, 0x206F},   {0x20D0, 0x20FF},   {0x2CEF, 0x2CF1},   {0x2D7F, 0x2DFF},   {0x302A, 0x302F},
    {0x3099, 0x309A},   {0xA66F, 0xABFF},   {0xD7B0, 0xD7FF},   {0xFB1E, 0xFB1E},   {0xFE00, 0xFE2F},
    {0xFEFF, 0xFEFF},   {0xFFF9, 0xFFFB},   {0x101FD, 0x1BCFF}, {0x1CF00, 0x1D2FF}, {0x1DA00, 0x1EFFF},
    {0xE0000, 0xE01EF},
};

bool mayCombine(char32_t character)
{
    return std::ranges::any_of(combining, [=](auto block) {
        return character >= block.first && character <= block.second;
    });
}

void eraseCharacter(TypedLine& line)
{
    const std::size_t end = line.length;
    while (line.length != 0 && (static_cast<Byte>(line.text[--line.length]) & 0xC0) == 0x80) {
    }
    const std::string_view erased(line.text.data() + line.length, end - line.length);
    const CodePoint character = firstCodePoint(erased);
    // Shells erase the letter under an accent with it, and halves of characters each in their own way.
    line.unknown |= character.length != erased.size() || mayCombine(character.value);
}

void eraseWord(TypedLine& line)
{
    // For the shell a pasted tab or line feed ends a word as well, but not always.
    line.unknown |= line.view().find_first_of("\t\n") != std::string_view::npos;
    const std::size_t last = line.view().find_last_not_of(' ');
    line.length = last == std::string_view::npos ? 0 : line.view().find_last_of(' ', last) + 1;
}

bool feedGround(TypedLine& line, Byte byte)
{
    switch (byte) {
    case controlC:
        line.clear();
        return false;
    case controlU: // only what stands before the cursor, and who knows where that is in an unknown line
        line.length = 0;
        return false;
    case backspace:
    case deletion:
        eraseCharacter(line);
        return false;
    case controlW:
        eraseWord(line);
        return false;
    case escape:
        line.state = TypedLineState::Escape;
        return false;
    case controlO: // runs the line and fetches the next one from the history
        line.unknown = true;
        return true;
    case controlQ:
    case controlV: // take the next key literally, whatever it is, and so does the state after Escape
        line.unknown = true;
        line.state = TypedLineState::Escape;
        return false;
    default:
        if (endsLine(byte))
            return true;
        if (byte < ' ')
            line.unknown = true;
        else
            append(line, static_cast<char>(byte));
        return false;
    }
}

bool feedEscape(TypedLine& line, Byte byte)
{
    if (byte == '[') {
        line.state = TypedLineState::ControlSequence;
        line.parameterCount = 0;
        return false;
    }
    line.state = TypedLineState::Ground;
    line.unknown = true;
    return endsLine(byte); // it does in the vi mode of shells, also in the middle of a sequence
}

bool feedControlSequence(TypedLine& line, Byte byte)
{
    if (byte >= 0x30 && byte <= 0x3F) {
        if (line.parameterCount < line.parameters.size())
            line.parameters[line.parameterCount] = static_cast<char>(byte);
        line.parameterCount += line.parameterCount != 255;
        return false;
    }
    const bool beginsPaste =
        byte == '~' && line.parameterCount == 3 && std::string_view(line.parameters.data(), 3) == "200";
    // In an unknown line the shell may take the marker for something else, and run what follows it line by line.
    line.state = beginsPaste && !line.unknown ? TypedLineState::Paste : TypedLineState::Ground;
    line.unknown |= !beginsPaste;
    line.pasteMatch = 0;
    return endsLine(byte) || byte == controlO; // behind Ctrl-V a bracket begins no sequence
}

void feedPaste(TypedLine& line, Byte byte)
{
    if (byte == static_cast<Byte>(pasteEnd[line.pasteMatch])) {
        if (++line.pasteMatch == pasteEnd.size()) {
            line.state = TypedLineState::Ground;
            line.pasteMatch = 0;
        }
        return;
    }
    for (const char matched : pasteEnd.substr(0, std::exchange(line.pasteMatch, 0)))
        append(line, matched);
    if (byte == escape) {
        line.pasteMatch = 1;
        return;
    }
    if (byte < ' ' && byte != tab && !endsLine(byte))
        line.unknown = true;
    // The terminal makes a signal of these, even in a paste, and the shell is back at its prompt.
    if (byte == controlC || byte == controlZ || byte == controlBackslash)
        line.state = TypedLineState::Ground;
    append(line, byte == carriageReturn ? '\n' : static_cast<char>(byte));
}

// Commands out of the history, whose text isn't in the line.
bool recallsHistory(std::string_view line)
{
    for (std::size_t mark = line.find('!'); mark != line.npos && mark + 1 < line.size();
         mark = line.find('!', mark + 1))
        if (line[mark + 1] != '=' && line[mark + 1] != ' ')
            return true;
    if (line.starts_with('^') || line.contains("\n^"))
        return true;
    constexpr std::string_view separators = "\t\n &;|";
    const std::size_t begin = std::min(line.find_first_not_of(separators), line.size());
    return containsWord("fc r", line.substr(begin, line.find_first_of(separators, begin) - begin));
}

bool continuesOnNextLine(std::string_view line)
{
    const std::size_t backslashes = line.size() - (line.find_last_not_of('\\') + 1);
    return backslashes % 2 != 0;
}

} // namespace

bool feedTypedLine(TypedLine& line, Byte byte)
{
    switch (line.state) {
    case TypedLineState::Ground:
        return feedGround(line, byte);
    case TypedLineState::Escape:
        return feedEscape(line, byte);
    case TypedLineState::ControlSequence:
        return feedControlSequence(line, byte);
    case TypedLineState::Paste:
        feedPaste(line, byte);
        return false;
    }
    std::unreachable();
}

std::optional<CommandFinding> reviewSubmittedLine(std::string_view line, bool unknown, ReviewContext& context)
{
    const CommandFinding unreadable{.risk = Risk::CannotRead, .detail = {}, .unreadable = true};
    if (unknown)
        return unreadable;
    if (line.find_first_not_of("\t\n ") == line.npos)
        return std::nullopt;
    if (recallsHistory(line) || continuesOnNextLine(line) || !isUtf8(line))
        return unreadable;
    return reviewCommandLine(line, context);
}

} // namespace korvo::core
