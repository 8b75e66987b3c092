#pragma once

#include "content/reply/Block.h"

#include <string_view>

namespace korvo::content {

// The place from which a longer text has to be read again: whatever stands before it can't change any more.
struct Settled {
    std::size_t text = 0;    // bytes of the Markdown
    std::size_t blocks = 0;  // that were made of them
    std::uint32_t number = 0; // of the list item that begins there; 0 if none does
};

// Appends the blocks of `markdown` and tells where its last part begins. `number` is that of the first list's first item,
// if it isn't the one written there.
Settled readBlocks(std::string_view markdown, std::uint32_t number, Blocks& blocks);

// Code as it is, but for line breaks at its end, in whatever alphabet they are written.
std::string_view withoutLastBreaks(std::string_view code);

} // namespace korvo::content
