/*
 * The C functions that read a terminal frame. Each one checks its arguments, opens the frame anew
 * with a reader of its own, and hands out the rows, the palette or the links; nothing is kept
 * between calls. The reader checks the whole frame when it opens it, so a malformed one leads to
 * an error before anything is written or a row is called. The two lists share one way of reporting
 * their length and filling the caller's array.
 */
#include "core/CallFrame.h"
#include "core/terminal/TerminalFrameReader.h"

using namespace korvo;
using namespace korvo::core;

// Callers of the C interface are built against this layout, so a moved field must stop the build
// here. Two numbers of 8 bytes stand before the columns.
static_assert(sizeof(korvo_terminal_frame_header) == 80 && offsetof(korvo_terminal_frame_header, columns) == 16 &&
              offsetof(korvo_terminal_frame_header, cursor_visible) == 24 &&
              offsetof(korvo_terminal_frame_header, modes) == 28 && offsetof(korvo_terminal_frame_header, full) == 32 &&
              offsetof(korvo_terminal_frame_header, row_count) == 36 &&
              offsetof(korvo_terminal_frame_header, history) == 40 &&
              offsetof(korvo_terminal_frame_header, epoch) == 44 &&
              offsetof(korvo_terminal_frame_header, cursor_shape) == 48 &&
              offsetof(korvo_terminal_frame_header, cursor_blinks) == 52 &&
              offsetof(korvo_terminal_frame_header, foreground) == 56 &&
              offsetof(korvo_terminal_frame_header, background) == 60 &&
              offsetof(korvo_terminal_frame_header, cursor_color) == 64 &&
              offsetof(korvo_terminal_frame_header, palette_present) == 68 &&
              offsetof(korvo_terminal_frame_header, palette_count) == 72 &&
              offsetof(korvo_terminal_frame_header, link_count) == 76);
// 32 bytes of text, one each for its length and the width, 2 for attributes and 4 for each colour
// make 44.
static_assert(sizeof(korvo_terminal_cell) == 44 && offsetof(korvo_terminal_cell, text_length) == 32 &&
              offsetof(korvo_terminal_cell, width) == 33 && offsetof(korvo_terminal_cell, attributes) == 34 &&
              offsetof(korvo_terminal_cell, foreground) == 36 && offsetof(korvo_terminal_cell, background) == 40);
static_assert(sizeof(korvo_terminal_palette_entry) == 8 && offsetof(korvo_terminal_palette_entry, rgb) == 4);
// Four numbers of 2 bytes, then 512 bytes for the address.
static_assert(sizeof(korvo_terminal_link) == 520 && offsetof(korvo_terminal_link, start_column) == 2 &&
              offsetof(korvo_terminal_link, end_column) == 4 && offsetof(korvo_terminal_link, uri_length) == 6 &&
              offsetof(korvo_terminal_link, uri) == 8);

namespace {

// Hands out a list whose length only the frame tells.
template <class Entry, class Copy>
korvo_status copyEntries(std::size_t available, Memory frame, Entry* entries, std::size_t capacity, std::size_t* count,
                         Copy copy)
{
    // Only the part that may be written counts. With room for 256 palette entries and 3 in the
    // frame, that is 24 bytes.
    const Memory output{entries, std::min(capacity, available) * sizeof(Entry)};
    // An empty list needs no array, so null entries are fine then. The overlap can be checked only
    // now, since the length comes from the opened frame.
    if (available != 0 && (entries == nullptr || !areSeparate({output, memoryOf(count)}, {frame})))
        return KORVO_INVALID_ARGUMENT;
    *count = available;
    // The number is already stored, so a caller with too little room learns how much to bring. The
    // array stays untouched.
    if (available > capacity)
        return KORVO_TOO_SHORT;
    copy(entries);
    return KORVO_SUCCESS;
}

} // namespace

korvo_status korvo_terminal_frame_read(const uint8_t* frame, size_t length, korvo_terminal_frame_header* header,
                                       void* context, korvo_terminal_row row)
{
    // The header is written while rows are still to be read from the frame, so the two mustn't
    // overlap.
    if (row == nullptr || !areSeparate({memoryOf(header)}, {{frame, length}}))
        return KORVO_INVALID_ARGUMENT;
    TerminalFrameReader reader;
    if (!reader.open({frame, length}))
        return KORVO_MALFORMED;
    *header = reader.header();
    // The header is complete before the first row. The cells lie in the reader's buffer, which the
    // next row overwrites, so the callback must copy what it wants to keep.
    reader.forEachRow([&](const TerminalFrameReader::Row& read) {
        row(context, read.index, read.wrapped, read.cells.data(), read.cells.size());
    });
    return KORVO_SUCCESS;
}

korvo_status korvo_terminal_frame_palette(const uint8_t* frame, size_t length, korvo_terminal_palette_entry* entries,
                                          size_t capacity, size_t* count)
{
    if (!areSeparate({memoryOf(count)}, {{frame, length}}))
        return KORVO_INVALID_ARGUMENT;
    TerminalFrameReader reader;
    if (!reader.open({frame, length}))
        return KORVO_MALFORMED;
    return copyEntries(reader.header().palette_count, {frame, length}, entries, capacity, count,
                       [&](korvo_terminal_palette_entry* into) { reader.copyPalette(into); });
}

korvo_status korvo_terminal_frame_links(const uint8_t* frame, size_t length, korvo_terminal_link* links,
                                        size_t capacity, size_t* count)
{
    if (!areSeparate({memoryOf(count)}, {{frame, length}}))
        return KORVO_INVALID_ARGUMENT;
    TerminalFrameReader reader;
    if (!reader.open({frame, length}))
        return KORVO_MALFORMED;
    // UINT32_MAX stands for a frame without a links part. Here that is an empty list; the header
    // keeps the difference.
    const std::uint32_t available = reader.header().link_count == UINT32_MAX ? 0 : reader.header().link_count;
    // An entry is one span on a row, not one address: two spans with the same address give two
    // entries.
    return copyEntries(available, {frame, length}, links, capacity, count,
                       [&](korvo_terminal_link* into) { reader.copyLinks(into); });
}
