#pragma once

#include "base/Bytes.h"
#include "core/review/CommandReview.h"

#include <array>
#include <string>

// What a person has typed at a shell's prompt, told from the keys alone.
namespace korvo::core {

enum class TypedLineState : std::uint8_t { Ground, Escape, ControlSequence, Paste };

// The line as a shell's editor has it, or `unknown` when a key did something that only the shell can tell. Then nothing
// but Ctrl-C, which gives a new line, makes it known again.
struct TypedLine {
    std::array<char, 4096> text;
    std::size_t length = 0;
    bool unknown = false;
    TypedLineState state = TypedLineState::Ground;
    std::array<char, 8> parameters; // the first ones of a control sequence
    std::uint8_t parameterCount = 0;
    std::uint8_t pasteMatch = 0; // bytes of the paste's end marker seen so far

    std::string_view view() const { return {text.data(), length}; }

    // For the line after one that ended. Ctrl-O puts a line of the history there: an owner who lets that key pass
    // mustn't take the next line for empty.
    void clear()
    {
        length = 0;
        unknown = false;
    }
};

// One byte of input. True when it ends the line, which then stays until the owner clears it.
bool feedTypedLine(TypedLine& line, Byte byte);

// The shell is about to run this line; what would it do? An unknown or blank one is told apart before anything else.
std::optional<CommandFinding> reviewSubmittedLine(std::string_view line, bool unknown, ReviewContext& context);

} // namespace korvo::core
