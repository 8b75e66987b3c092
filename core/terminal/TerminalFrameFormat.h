#pragma once

#include "base/Bytes.h"

// A terminal's screen, or what changed on it, as a host sends it. Numbers are big-endian.
//
//     header          60 bytes, see `offset`
//     body            rows, then palette and links if the flags say so; in version 6 it may be packed: its length, the
//                     packed length (2 bytes each), an LZ4 block
//     row             index (2), wrapped (1), number of cells (2), from version 5 on its encoding (1), cells
//     plain cell      width (1), length of the text (1), text, style
//     compact cells   items that begin with one of `item`, in a style that holds from item to item
//     style           foreground (4), background (4), attributes (2)
//     palette         number of entries (2), each an index (1) and a colour (4) of kind 0
//     links           number of addresses (2), each a length (2) and the address; number of spans (2), each a row, its
//                     first column, the first column behind it, and the address's place (2 each)
namespace korvo::core::terminalFrame {

constexpr std::string_view magic = "KRVS";
constexpr Byte plainVersion = 4; // rows are always plain
constexpr Byte newestVersion = 6;

constexpr std::size_t headerLength = 60;
constexpr std::size_t maximumColumns = 500;
constexpr std::size_t maximumRows = 300;
constexpr std::size_t maximumUnpacked = 24'576;
constexpr std::size_t maximumCellText = 32;
constexpr std::size_t maximumPalette = 256;
constexpr std::size_t maximumLinks = 64;
constexpr std::size_t maximumSpans = 256;
constexpr std::size_t maximumAddress = 512;
constexpr std::uint32_t modesEnd = 16;
constexpr std::uint16_t attributesEnd = 0x600;

namespace offset {
constexpr std::size_t version = 4;
constexpr std::size_t sequence = 5;
constexpr std::size_t columns = 13;
constexpr std::size_t rows = 15;
constexpr std::size_t cursorRow = 17;
constexpr std::size_t cursorColumn = 19;
constexpr std::size_t cursorVisible = 21;
constexpr std::size_t modes = 22;
constexpr std::size_t full = 26;
constexpr std::size_t rowCount = 27;
constexpr std::size_t history = 29;
constexpr std::size_t firstLine = 33;
constexpr std::size_t epoch = 41;
constexpr std::size_t cursorShape = 45;
constexpr std::size_t cursorBlinks = 46;
constexpr std::size_t foreground = 47;
constexpr std::size_t background = 51;
constexpr std::size_t cursorColor = 55;
constexpr std::size_t flags = 59;
} // namespace offset

namespace flag {
constexpr Byte palette = 1;
constexpr Byte links = 2;
constexpr Byte packed = 4;
} // namespace flag

// The first byte of a colour.
namespace colorKind {
constexpr Byte standard = 0;
constexpr Byte indexed = 1; // the last byte is a place in the palette
constexpr Byte direct = 2;  // red, green, blue follow
} // namespace colorKind

// Below `style` an item is one cell: its width in the two high bits, the length of its text in the others.
namespace item {
constexpr Byte style = 0xC0;
constexpr Byte repeat = 0xC1; // the last cell, a number of times (2)
constexpr Byte ascii = 0xC2;  // a number (2) of single characters
} // namespace item

} // namespace korvo::core::terminalFrame
