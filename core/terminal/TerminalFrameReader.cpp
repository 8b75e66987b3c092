/*
 * Checks and decodes a terminal frame. Opening it reads the header, unpacks the body if needed,
 * and then goes through rows, palette and links in the order in which they stand, refusing the
 * frame at the first unsound value or at leftover bytes. Rows are decoded into one buffer that
 * each row overwrites. The palette and the links are checked first without a destination, and
 * their places are kept, so that the copy methods can run the same parsers again to fill the
 * caller's array. Views into the frame are held, so its bytes must outlive the reader.
 */
#include "core/terminal/TerminalFrameReader.h"

#include "base/Text.h"

#include <algorithm>
#include <bitset>
#include <lz4.h>

namespace korvo::core {
namespace {

using namespace terminalFrame;
using Cell = korvo_terminal_cell;

// ---- Cells ----------------------------------------------------------------------------------------------------------

bool isColor(std::uint32_t color)
{
    // The high byte is the kind of the colour; kinds run from 0 to 2.
    return color >> 24 <= colorKind::direct;
}

// The screen's own colours can't be places in the palette.
bool isScreenColor(std::uint32_t color)
{
    return color >> 24 == colorKind::standard || color >> 24 == colorKind::direct;
}

struct Style {
    std::uint32_t foreground = 0;
    std::uint32_t background = 0;
    std::uint16_t attributes = 0;
};
// Two colours of 4 bytes and 2 bytes of attributes.
constexpr std::size_t styleLength = 10;

// The style is overwritten even when the answer is false, so callers must give up then.
bool takeStyle(const Byte* from, Style& style)
{
    style.foreground = loadBigEndian<std::uint32_t>(from);
    style.background = loadBigEndian<std::uint32_t>(from + 4);
    style.attributes = loadBigEndian<std::uint16_t>(from + 8);
    return isColor(style.foreground) && isColor(style.background) && style.attributes < attributesEnd;
}

void makeCell(Cell& cell, std::uint8_t width, const Style& style)
{
    // The cells are used again for each row. Clearing removes the former text, so this has to come
    // before takeText.
    cell = {};
    cell.width = width;
    cell.attributes = style.attributes;
    cell.foreground = style.foreground;
    cell.background = style.background;
}

bool takeText(Bytes text, Cell& cell)
{
    // The number fits before it is checked: a plain cell gives its length in one byte, a compact
    // one in 6 bits.
    cell.text_length = static_cast<std::uint8_t>(text.size());
    if (text.size() == 1 && text[0] < 0x80) { // as in most cells
        cell.text[0] = text[0];
        return true;
    }
    if (text.size() > maximumCellText || !isUtf8(asText(text)))
        return false;
    std::ranges::copy(text, cell.text);
    return true;
}

// Each cell is taken from the reader at once, which is several times as fast as piece by piece.
Outcome readPlainCells(ByteReader& from, std::span<Cell> cells)
{
    for (Cell& cell : cells) {
        const Bytes rest = from.rest();
        // With fewer than two bytes left there is no length to read. Zero will do, because the
        // request for 12 bytes below then fails.
        const std::size_t textLength = rest.size() < 2 ? 0 : rest[1];
        // A cell with the text "A" takes 2 + 1 + 10 = 13 bytes.
        const Byte* start = TRY(from.bytes(2 + textLength + styleLength)).data();
        Style style;
        if (!takeStyle(start + 2 + textLength, style))
            return Error::Malformed;
        // The width is taken as it comes; haveSoundWidths judges it when the row is complete.
        makeCell(cell, start[0], style);
        if (!takeText({start + 2, textLength}, cell))
            return Error::Malformed;
    }
    return {};
}

// The next cells that an item with a number fills.
Result<std::span<Cell>> takeRun(ByteReader& from, std::span<Cell> free)
{
    const std::size_t count = TRY(from.bigEndian<std::uint16_t>());
    // A run fills at least one cell and can't go beyond the row's end. Refusing zero also means
    // that each run moves the caller forward.
    if (count == 0 || count > free.size())
        return Error::Malformed;
    return free.first(count);
}

Outcome readAsciiCells(ByteReader& from, std::span<Cell> cells, const Style& style)
{
    const Bytes characters = TRY(from.bytes(cells.size()));
    for (std::size_t place = 0; place < cells.size(); ++place) {
        if (characters[place] < 0x20 || characters[place] > 0x7E)
            return Error::Malformed;
        makeCell(cells[place], 1, style);
        // The result can be ignored, since a single byte below 0x80 is accepted at once.
        takeText(characters.subspan(place, 1), cells[place]);
    }
    return {};
}

Outcome readCompactCells(ByteReader& from, std::span<Cell> cells)
{
    // Cells before the first style item have zeros for colours and attributes. The loop ends when
    // the row is full, so a style item behind the last cell isn't taken as part of the row.
    Style style;
    bool afterStyle = false;
    for (std::size_t place = 0; place < cells.size();) {
        const std::span<Cell> free = cells.subspan(place);
        if (from.atEnd())
            return Error::Malformed;
        const Byte start = from.rest()[0];
        // A start of 0x41 means width 1 and one byte of text; 0x83 means width 2 and three bytes.
        // Items from 0xC0 on have no text here.
        const std::size_t textLength = start < item::style ? start & 0x3F : 0;
        const Byte* text = TRY(from.bytes(1 + textLength)).data() + 1;
        // Fetches whether the last item was a style and notes whether this one is. A style must be
        // followed by a cell or an ASCII run, which use it; another style or a repeat would leave
        // it without effect.
        const bool followsStyle = std::exchange(afterStyle, start == item::style);
        if (start < item::style) {
            makeCell(free[0], start >> 6, style);
            if (!takeText({text, textLength}, free[0]))
                return Error::Malformed;
            ++place;
        } else if (start == item::style && !followsStyle) {
            if (!takeStyle(TRY(from.bytes(styleLength)).data(), style))
                return Error::Malformed;
        } else if (start == item::repeat && !followsStyle && place != 0) {
            // A repeat needs a cell before it, so it can't open a row. The copied cell lies just
            // before the run and brings its own style, not the current one.
            const std::span<Cell> run = TRY(takeRun(from, free));
            std::ranges::fill(run, cells[place - 1]);
            place += run.size();
        } else if (start == item::ascii) {
            const std::span<Cell> run = TRY(takeRun(from, free));
            TRY(readAsciiCells(from, run, style));
            place += run.size();
        } else {
            return Error::Malformed;
        }
    }
    return {};
}

// A wide character covers its own cell and the next one, which has no width.
bool haveSoundWidths(std::span<const Cell> cells)
{
    // True while the next cell must be the second half of a wide character. Widths 1, 2, 0, 1 are
    // sound; 2, 1 and a leading 0 aren't, nor is a 2 in the last cell.
    bool isWide = false;
    for (const Cell& cell : cells) {
        if (cell.width > 2 || (cell.width == 0) != isWide)
            return false;
        isWide = cell.width == 2;
    }
    return !isWide;
}

// ---- Palette and links ----------------------------------------------------------------------------------------------

// Tells how many entries there are; writes them if there is a place for them.
Result<std::uint32_t> readPalette(ByteReader& from, korvo_terminal_palette_entry* into)
{
    const std::uint32_t count = TRY(from.bigEndian<std::uint16_t>());
    if (count > maximumPalette)
        return Error::Malformed;
    // Has a place for each value of the index byte, so no range check is needed below. An index
    // may come once.
    std::bitset<maximumPalette> seen;
    for (std::uint32_t entry = 0; entry < count; ++entry) {
        const Byte index = TRY(from.bigEndian<Byte>());
        const auto color = TRY(from.bigEndian<std::uint32_t>());
        // A palette entry is a plain colour, so its kind byte must be 0.
        if (color >> 24 != 0 || seen[index])
            return Error::Malformed;
        seen.set(index);
        if (into != nullptr)
            *into++ = {index, color};
    }
    return count;
}

bool isAddress(std::string_view text)
{
    const std::string_view scheme = text.starts_with("https://") ? "https://" : "http://";
    return text.starts_with(scheme) && text.size() > scheme.size() && text.size() <= maximumAddress &&
           std::ranges::all_of(text, [](char character) {
               // Leaves out blanks, control characters, backslashes and all bytes beyond ASCII,
               // whether char is signed or not.
               return character >= 0x21 && character <= 0x7E && character != '\\';
           });
}

// Works like readPalette: a null destination means only checking and counting. The number returned
// is that of the spans, not of the addresses.
Result<std::uint32_t> readLinks(ByteReader& from, const korvo_terminal_frame_header& header, korvo_terminal_link* into)
{
    const std::size_t addressCount = TRY(from.bigEndian<std::uint16_t>());
    if (addressCount > maximumLinks)
        return Error::Malformed;
    // Views of the body's bytes, not copies. The spans below choose among them by place.
    std::array<std::string_view, maximumLinks> addresses;
    for (std::string_view& address : std::span(addresses).first(addressCount)) {
        address = asText(TRY(from.bytes(TRY(from.bigEndian<std::uint16_t>()))));
        if (!isAddress(address))
            return Error::Malformed;
    }
    const std::uint32_t spanCount = TRY(from.bigEndian<std::uint16_t>());
    // Addresses without spans are refused, and so are spans without addresses.
    if (spanCount > maximumSpans || (spanCount == 0) != (addressCount == 0))
        return Error::Malformed;
    for (std::uint32_t span = 0; span < spanCount; ++span) {
        const auto row = TRY(from.bigEndian<std::uint16_t>());
        const auto start = TRY(from.bigEndian<std::uint16_t>());
        const auto end = TRY(from.bigEndian<std::uint16_t>());
        const auto address = TRY(from.bigEndian<std::uint16_t>());
        // The end is the first column behind the link, so it may equal the number of columns: a
        // link across all 80 columns runs from 0 to 80.
        if (row >= header.rows || start >= end || end > header.columns || address >= addressCount)
            return Error::Malformed;
        if (into == nullptr)
            continue;
        // The braces clear the whole address field before the copy. An address of 512 bytes fills
        // it and has no zero behind it, so readers must go by the length.
        const std::string_view uri = addresses[address];
        *into = {row, start, end, static_cast<std::uint16_t>(uri.size()), {}};
        std::ranges::copy(uri, into++->uri);
    }
    return spanCount;
}

} // namespace

// Must succeed before rows or lists are read. On an error the members may be half filled and mean
// nothing.
Outcome TerminalFrameReader::open(Bytes frame)
{
    // Comes first, because it makes sure that the flags byte exists and that the flags suit the
    // version.
    TRY(readHeader(frame));
    const Byte flags = frame[offset::flags];
    body_ = frame.subspan(headerLength);
    if ((flags & flag::packed) != 0)
        TRY(unpack(ByteReader(body_)));

    // Made after unpacking, which may point body_ to other bytes.
    ByteReader body(body_);
    // The decoded rows are dropped: this pass checks them and finds where the palette begins.
    for (std::uint32_t count = header_.row_count; count != 0; --count)
        TRY(readRow(body));
    // The place is kept before it is read, so that copyPalette can start there again. Without the
    // flag, the count of 0 keeps it from being used; links_ works the same way.
    palette_ = body.rest();
    if ((flags & flag::palette) != 0)
        header_.palette_count = TRY(readPalette(body, nullptr));
    links_ = body.rest();
    // Without the flag the count stays at UINT32_MAX, which tells "no links part" from a part with
    // 0 links.
    if ((flags & flag::links) != 0)
        header_.link_count = TRY(readLinks(body, header_, nullptr));
    // Bytes behind the last part make the frame malformed.
    if (!body.atEnd())
        return Error::Malformed;
    return {};
}

Outcome TerminalFrameReader::readHeader(Bytes frame)
{
    // The length is checked before all loads below; the last field, the flags, is at 59, just
    // inside the 60 bytes.
    if (frame.size() < headerLength || !asText(frame).starts_with(magic))
        return Error::Malformed;
    const auto byteAt = [&](std::size_t place) { return frame[place]; };
    const auto shortAt = [&](std::size_t place) { return loadBigEndian<std::uint16_t>(frame.data() + place); };
    const auto wordAt = [&](std::size_t place) { return loadBigEndian<std::uint32_t>(frame.data() + place); };
    const auto longAt = [&](std::size_t place) { return loadBigEndian<std::uint64_t>(frame.data() + place); };

    version_ = byteAt(offset::version);
    const Byte flags = byteAt(offset::flags);
    header_ = {
        .sequence = longAt(offset::sequence),
        .first_line = longAt(offset::firstLine),
        .columns = shortAt(offset::columns),
        .rows = shortAt(offset::rows),
        .cursor_row = shortAt(offset::cursorRow),
        .cursor_column = shortAt(offset::cursorColumn),
        .cursor_visible = byteAt(offset::cursorVisible),
        .modes = wordAt(offset::modes),
        .full = byteAt(offset::full),
        .row_count = shortAt(offset::rowCount),
        .history = wordAt(offset::history),
        .epoch = wordAt(offset::epoch),
        .cursor_shape = byteAt(offset::cursorShape),
        .cursor_blinks = byteAt(offset::cursorBlinks),
        .foreground = wordAt(offset::foreground),
        .background = wordAt(offset::background),
        .cursor_color = wordAt(offset::cursorColor),
        .palette_present = (flags & flag::palette) != 0,
        .palette_count = 0,
        .link_count = UINT32_MAX,
    };
    // The flags are single bits from the lowest up, so one comparison is enough: version 6 allows
    // 0 to 7, earlier ones only 0 or 1 for the palette. Modes below 16 are any mix of four bits.
    const bool isSound =
        version_ >= plainVersion && version_ <= newestVersion && header_.columns >= 1 &&
        header_.columns <= maximumColumns && header_.rows >= 1 && header_.rows <= maximumRows &&
        header_.cursor_visible <= 1 && header_.modes < modesEnd && header_.full <= 1 &&
        header_.row_count <= header_.rows && header_.cursor_shape <= 2 && header_.cursor_blinks <= 1 &&
        isScreenColor(header_.foreground) && isScreenColor(header_.background) && isScreenColor(header_.cursor_color) &&
        flags <= (version_ == newestVersion ? flag::palette | flag::links | flag::packed : flag::palette);
    return isSound ? Outcome() : Error::Malformed;
}

Outcome TerminalFrameReader::unpack(ByteReader packed)
{
    // Kept as int because LZ4 takes its sizes so; two bytes always fit.
    const int length = TRY(packed.bigEndian<std::uint16_t>());
    const int packedLength = TRY(packed.bigEndian<std::uint16_t>());
    // The packed block must reach exactly to the frame's end, and the text must fit into the
    // reader's own buffer.
    if (length == 0 || length > static_cast<int>(unpacked_.size()) || packed.rest().size() != std::size_t(packedLength))
        return Error::Malformed;
    const auto* source = reinterpret_cast<const char*>(packed.rest().data());
    // LZ4 gives the number of bytes written, or a negative number on an error. A block that
    // unpacks to less than was announced is refused too.
    if (LZ4_decompress_safe(source, reinterpret_cast<char*>(unpacked_.data()), packedLength, length) != length)
        return Error::Malformed;
    // From here on the body lies inside this object, no longer in the frame.
    body_ = std::span(unpacked_).first(length);
    return {};
}

// The cells returned are a view of cells_, good until the next row is read.
Result<TerminalFrameReader::Row> TerminalFrameReader::readRow(ByteReader& body)
{
    const auto index = TRY(body.bigEndian<std::uint16_t>());
    const auto wrapped = TRY(body.bigEndian<Byte>());
    const auto count = TRY(body.bigEndian<std::uint16_t>());
    // Version 4 has no encoding byte. Reading one there would take the first cell's width for it.
    const Byte compact = version_ == plainVersion ? 0 : TRY(body.bigEndian<Byte>());
    // Rows may have fewer cells than the screen has columns, but not more, which also bounds the
    // use of cells_ below.
    if (index >= header_.rows || wrapped > 1 || count > header_.columns || compact > 1)
        return Error::Malformed;
    const std::span<Cell> cells = std::span(cells_).first(count);
    TRY(compact == 1 ? readCompactCells(body, cells) : readPlainCells(body, cells));
    if (!haveSoundWidths(cells))
        return Error::Malformed;
    return Row{index, wrapped == 1, cells};
}

// Needs room for palette_count entries. The result can be ignored, since open has already accepted
// the same bytes.
void TerminalFrameReader::copyPalette(korvo_terminal_palette_entry* into) const
{
    ByteReader palette(palette_);
    if (header_.palette_count != 0)
        static_cast<void>(readPalette(palette, into));
}

void TerminalFrameReader::copyLinks(korvo_terminal_link* into) const
{
    ByteReader links(links_);
    // Both values mean that there is nothing to copy: a links part without entries, or no such
    // part.
    if (header_.link_count != 0 && header_.link_count != UINT32_MAX)
        static_cast<void>(readLinks(links, header_, into));
}

} // namespace korvo::core
