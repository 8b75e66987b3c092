/*
 * Cuts a range of block and offset pairs into byte spans within single blocks and joins these into
 * one text. textOf() walks from the range's first block to its last, asks partOf() for the span in
 * each and picks a form by the block's kind; a table goes through tableText() only when its span
 * covers it completely. Nothing is kept between calls, and offsets or blocks past the end are cut
 * off rather than refused.
 */
#include "content/reply/Selection.h"

#include <algorithm>

namespace korvo::content {
namespace {

void addCell(std::string& text, std::string_view cell)
{
    text += "| ";
    for (const char character : cell) {
        if (character == '|')
            text += '\\';
        text += character;
    }
    text += ' ';
}

std::string tableText(const Block& table)
{
    std::string text;
    for (std::size_t cell = 0; cell < table.cells.size(); ++cell) {
        addCell(text, std::string_view(table.text).substr(table.cells[cell].from, table.cells[cell].to - table.cells[cell].from));
        // Cells lie row after row in one flat list: with 3 columns, cells 2 and 5 end a row, and
        // cell 2, which ends the first, also brings the line of dashes.
        if ((cell + 1) % table.columns.size() != 0)
            continue;
        text += "|\n";
        if (cell + 1 == table.columns.size()) {
            for (const Block::Side side : table.columns)
                text += side == Block::Side::Right ? "| ---: " : side == Block::Side::Center ? "| :---: " : "| --- ";
            text += "|\n";
        }
    }
    if (!text.empty())
        text.pop_back();
    return text;
}

} // namespace

Range wholeOf(const Reply& reply)
{
    const Blocks& blocks = reply.blocks();
    return blocks.empty() ? Range()
                          : Range{{}, {static_cast<std::uint32_t>(blocks.size() - 1), sizeOf(*blocks.back())}};
}

Cell partOf(const Range& range, const Reply& reply, std::uint32_t block)
{
    if (range.isEmpty() || block < range.from.block || block > range.to.block || block >= reply.blocks().size())
        return {};
    const std::uint32_t size = sizeOf(*reply.blocks()[block]);
    const std::uint32_t from = block == range.from.block ? std::min(range.from.offset, size) : 0;
    // Both offsets are cut to the block's size: in a block of 5 bytes, 3 to 12 gives {3, 5} and 9
    // to 12 the empty {5, 5}.
    return {from, std::max(from, block == range.to.block ? std::min(range.to.offset, size) : size)};
}

std::string textOf(const Range& range, const Reply& reply)
{
    std::string text;
    if (range.isEmpty())
        return text;
    const auto last = static_cast<std::uint32_t>(std::min<std::size_t>(range.to.block + 1, reply.blocks().size()));
    for (std::uint32_t at = range.from.block; at < last; ++at) {
        const Block& block = *reply.blocks()[at];
        const Cell part = partOf(range, reply, at);
        if (at > range.from.block)
            text += '\n';
        // A table that is only partly in the range falls to the last branch and gives its bare
        // text.
        const bool isWhole = part.from == 0 && part.to == sizeOf(block);
        if (block.kind == Block::Kind::Table && isWhole)
            text += tableText(block);
        else if (block.kind == Block::Kind::Divider)
            text += "---";
        else if (block.kind == Block::Kind::Item && part.from == 0 && range.from.block != range.to.block)
            text.append(block.label).append("\t").append(block.text, 0, part.to);
        else
            text.append(block.text, part.from, part.to - part.from);
    }
    return text;
}

} // namespace korvo::content
