#pragma once

#include "base/Bytes.h"

#include <optional>

namespace korvo::core {

enum class CellPart : std::uint8_t {
    Whole,      // a character of any width begins here
    WideTail,   // the second half of a wide one
    LineFiller, // no room for a wide one, which stands on the next row
};

struct ScreenCell {
    char32_t character = 0; // 0 with only a background colour
    CellPart part = CellPart::Whole;
};

struct ScreenRow {
    std::span<const ScreenCell> cells;
    std::size_t cursorColumn = 0;
    bool continuesRow = false; // the row above was too short for its line
};

struct ScreenLineMatch {
    std::uint16_t startColumn;
    std::uint64_t promptHash; // of what stands before it; good in this process only
};

// Where the typed line stands on the cursor's row, right before the cursor and behind a prompt, if it does.
std::optional<ScreenLineMatch> matchTypedLineOnScreen(const ScreenRow& row, std::string_view typed);

} // namespace korvo::core
