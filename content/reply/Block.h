#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

// What a reply is made of. Offsets count bytes of a block's text, which is UTF-8.
namespace korvo::content {

enum Look : std::uint8_t { strong = 1, emphasis = 2, monospace = 4, struck = 8, link = 16, image = 32 };

// A stretch of text that stands out.
struct Run {
    std::uint32_t from = 0;
    std::uint32_t to = 0;
    std::uint32_t address = 0; // of a link or image: its place in the block's `addresses`
    std::uint8_t looks = 0;

    bool operator==(const Run&) const = default;
};

struct Cell {
    std::uint32_t from = 0;
    std::uint32_t to = 0;

    bool operator==(const Cell&) const = default;
};

struct Block {
    enum class Kind : std::uint8_t { Prose, Heading, Item, Code, Table, Divider, Picture };
    enum class Side : std::uint8_t { Left, Center, Right };

    Kind kind = Kind::Prose;
    std::uint8_t level = 0;    // of a heading, 1 to 6
    std::uint16_t depth = 0;   // in how many lists and quotes it stands
    std::int32_t quote = -1;   // the depth at which the rule of the quote around it is drawn
    std::string label;         // an item's marker ("•", "3.", "☑"), the language of code
    std::string text;          // of a picture what stands for it; a table's has its cells one after the other, with a tab or a line break between them
    std::vector<Run> runs;     // in order, apart from each other
    std::vector<std::string> addresses;
    std::vector<Cell> cells;   // row by row, the head first
    std::vector<Side> columns; // of a table

    bool operator==(const Block&) const = default;
};

inline std::uint32_t sizeOf(const Block& block) { return static_cast<std::uint32_t>(block.text.size()); }

using Blocks = std::vector<std::shared_ptr<const Block>>;

} // namespace korvo::content
