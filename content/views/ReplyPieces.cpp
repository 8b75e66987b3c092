/*
 * Cuts blocks into pieces that can be laid out one by one, and says how far apart they stand and
 * how high each may be before it is measured. piecesOf() shares the block among its pieces and
 * gives each a range of bytes; the first and last flags then decide which piece carries the outer
 * margins and the gap.
 */
#include "content/views/ReplyPieces.h"

#include <algorithm>
#include <cmath>

namespace korvo::content {
namespace {

constexpr std::uint32_t longestPart = 4096, shortestPart = 3072;
constexpr std::size_t mostCells = 128;
constexpr double codeInset = 14, codeMargin = 10, codeGap = 12;

// In UTF-8 the bytes after a character's first one look like 10xxxxxx.
bool isInsideCharacter(char byte) { return (byte & 0xc0) == 0x80; }

// Where a part that begins at `from` should end: at a line break, else between words, else somewhere.
std::uint32_t endOfPart(std::string_view text, std::uint32_t from, bool isCode)
{
    if (text.size() - from <= longestPart)
        return static_cast<std::uint32_t>(text.size());
    const std::string_view part = text.substr(from, longestPart);
    const std::size_t lineEnd = part.rfind('\n');
    // Code is cut at any line break, and the break itself is left to the caller to skip. Prose
    // takes a break or a blank from byte 3072 on, so that its parts don't get too short, and keeps
    // it.
    if (lineEnd != part.npos && (isCode || lineEnd >= shortestPart))
        return from + static_cast<std::uint32_t>(isCode ? lineEnd : lineEnd + 1);
    if (const std::size_t blank = part.rfind(' '); blank != part.npos && blank >= shortestPart)
        return from + static_cast<std::uint32_t>(blank + 1);
    std::size_t end = part.size();
    while (isInsideCharacter(text[from + end]))
        --end;
    return from + static_cast<std::uint32_t>(end);
}

std::vector<Cell> partsOf(const Block& block)
{
    std::vector<Cell> parts;
    const auto size = static_cast<std::uint32_t>(block.text.size());
    if (block.kind == Block::Kind::Table) {
        // Whole rows: with 5 columns 128 / 5 gives 25 rows, so 125 cells a part. More than 128
        // columns still get one row. There has to be at least one column.
        const std::size_t columns = block.columns.size(), step = std::max<std::size_t>(mostCells / columns, 1) * columns;
        for (std::size_t cell = 0; cell < block.cells.size(); cell += step)
            parts.push_back({block.cells[cell].from, block.cells[std::min(cell + step, block.cells.size()) - 1].to});
        return parts;
    }
    const bool isCode = block.kind == Block::Kind::Code;
    std::uint32_t from = 0;
    // Runs once even for an empty block, which so gets one part from 0 to 0.
    do {
        const std::uint32_t to = isDiff(block) ? size : endOfPart(block.text, from, isCode);
        parts.push_back({from, to});
        // Code cut at a break at 4000 goes on at 4001, since the start of a new piece already
        // stands for the break.
        from = to + (isCode && to < size && block.text[to] == '\n');
    } while (from < size);
    return parts;
}

} // namespace

bool isDiff(const Block& block)
{
    return block.kind == Block::Kind::Code && (block.label == "diff" || block.label == "patch");
}

std::vector<Piece> piecesOf(const std::shared_ptr<const Block>& block, std::uint32_t index)
{
    const std::vector<Cell> parts = partsOf(*block);
    std::vector<Piece> pieces(parts.size());
    for (std::size_t part = 0; part < parts.size(); ++part) {
        pieces[part].block = block;
        pieces[part].index = index;
        pieces[part].part = parts[part];
        pieces[part].isFirst = part == 0;
        pieces[part].isLast = part + 1 == parts.size();
    }
    return pieces;
}

QPointF Piece::inset() const
{
    if (block->kind != Block::Kind::Code)
        return {};
    return {codeInset, isFirst ? codeMargin + head : 0};
}

double Piece::margins() const
{
    // A piece that is both first and last gets 20 and its head, one in the middle no margin.
    return block->kind == Block::Kind::Code ? (isFirst + isLast) * codeMargin + head : 0;
}

double Piece::gapAfter(const Piece& before) const
{
    using Kind = Block::Kind;
    // The first match wins: code below a heading gets 12, not 4. Parts of one block join without a
    // gap.
    if (!isFirst)
        return 0;
    const Kind above = before.block->kind;
    if (block->kind == Kind::Heading)
        return 18;
    if (block->kind == Kind::Code || above == Kind::Code || block->kind == Kind::Table || above == Kind::Table)
        return codeGap;
    if (above == Kind::Heading || (block->kind == Kind::Item && above == Kind::Item))
        return 4;
    return 9; // lines already have some room between them
}

double Piece::estimate(double width, const ReplyStyle& style) const
{
    const double bytes = part.to - part.from;
    const auto begin = block->text.begin() + part.from, end = block->text.begin() + part.to;
    const auto breaks = static_cast<double>(std::count(begin, end, '\n'));
    switch (block->kind) {
    case Block::Kind::Code: return (breaks + 1) * style.codeLine() + margins();
    case Block::Kind::Table: return (breaks + 1) * (style.line() + 11);
    case Block::Kind::Divider: return 17;
    // 1000 bytes with digits 8 wide in a width of 600 make 12.4, so 13 lines. The lower bounds
    // give empty text one line and keep a width of 0 from dividing.
    default: return (breaks + std::ceil(std::max(bytes, 1.0) * style.digit() * 0.93 / std::max(width, 40.0))) * style.line();
    }
}

} // namespace korvo::content
