/*
 * Turns the cells before the cursor into UTF-8 and looks whether that text ends with what was
 * typed. What stands before it is the prompt: the result has the column behind the prompt and a
 * hash of it. While writing, the byte at which each column begins is noted, so that a length in
 * bytes can be turned back into a column.
 */
#include "core/terminal/ScreenLineMatch.h"

#include "base/Hash.h"
#include "base/Text.h"

#include <algorithm>

namespace korvo::core {
namespace {

constexpr std::size_t maximumColumn = 512;

std::size_t writeCell(const ScreenCell& cell, char* to)
{
    // Such a cell adds no bytes, so it begins at the same byte as the cell behind it.
    if (cell.part != CellPart::Whole)
        return 0;
    return writeUtf8(cell.character <= ' ' ? U' ' : cell.character, to);
}

} // namespace

std::optional<ScreenLineMatch> matchTypedLineOnScreen(const ScreenRow& row, std::string_view typed)
{
    if (row.cursorColumn > maximumColumn || row.continuesRow)
        return std::nullopt;
    // A character takes at most 4 bytes in UTF-8, so the columns let through above fit.
    std::array<char, maximumColumn * 4> buffer;
    std::array<std::size_t, maximumColumn> begins;
    std::size_t length = 0;
    const auto cells = row.cells.first(std::min(row.cursorColumn, row.cells.size()));
    for (std::size_t column = 0; column < cells.size(); ++column) {
        begins[column] = length;
        length += writeCell(cells[column], buffer.data() + length);
    }

    const std::string_view text(buffer.data(), length);
    if (!text.ends_with(typed))
        return std::nullopt;
    const std::string_view prompt = text.substr(0, length - typed.size());
    std::size_t column = 0;
    // With a wide character of 3 bytes as the prompt, columns 1 and 2 both begin at byte 3. Column
    // 1 is its tail, so the line starts at 2.
    while (column < cells.size() && (begins[column] != prompt.size() || cells[column].part == CellPart::WideTail))
        ++column;
    // No column is found when the typed text would begin inside a character. An empty or blank
    // prompt is no match either.
    if (column == cells.size() || prompt.find_first_not_of(' ') == prompt.npos)
        return std::nullopt;
    return ScreenLineMatch{static_cast<std::uint16_t>(column),
                           loadLittleEndian<std::uint64_t>(digest<Sha256>(prompt).data())};
}

} // namespace korvo::core
