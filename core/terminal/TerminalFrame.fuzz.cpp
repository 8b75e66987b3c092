/*
 * Feeds arbitrary bytes to the three frame functions of the C interface and aborts when a promise
 * is broken. The first call's status and header are the measure for the other two: palette and
 * links must give the same status, and the counts must fit the header.
 */
#include "base/Text.h"
#include "core/korvo_core.h"

#include <cstdlib>

// What is read of a frame keeps its promises, and the three ways in agree whether a frame is sound.
namespace {

// Unlike assert, this also works in builds with NDEBUG.
void check(bool holds)
{
    if (!holds)
        std::abort();
}

struct Taken {
    // A reference, because the header is filled during the call, before the first row arrives.
    const korvo_terminal_frame_header& header;
    std::uint32_t rows = 0;
};

void takeRow(void* context, std::uint32_t row, std::uint32_t wrapped, const korvo_terminal_cell* cells,
             std::size_t count)
{
    auto& taken = *static_cast<Taken*>(context);
    ++taken.rows;
    check(row < taken.header.rows && wrapped <= 1 && count <= taken.header.columns);
    std::size_t width = 0;
    for (const korvo_terminal_cell& cell : std::span(cells, count)) {
        check(cell.text_length <= 32 && korvo::isUtf8(korvo::asText({cell.text, cell.text_length})));
        width += cell.width;
    }
    // A wide character counts 2 in its first cell and 0 in the next, so the sum equals the number
    // of cells.
    check(width == count);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    // Zeros matter here: a malformed frame leaves the header alone, and the counts compared below
    // are then 0 on both sides.
    korvo_terminal_frame_header header{};
    Taken taken{header};
    const korvo_status status = korvo_terminal_frame_read(data, size, &header, &taken, takeRow);
    check(status == KORVO_SUCCESS || status == KORVO_MALFORMED);
    check(taken.rows == header.row_count);

    // Both lists have room for the most entries that the format allows, so a lack of room can't
    // make the statuses differ.
    std::array<korvo_terminal_palette_entry, 256> palette;
    std::array<korvo_terminal_link, 256> links;
    std::size_t count = 0;
    check(korvo_terminal_frame_palette(data, size, palette.data(), palette.size(), &count) == status);
    check(count == header.palette_count);
    // The links call leaves the number as it is when the frame is malformed, so the palette's must
    // not remain.
    count = 0;
    check(korvo_terminal_frame_links(data, size, links.data(), links.size(), &count) == status);
    for (const korvo_terminal_link& link : std::span(links).first(count))
        check(link.start_column < link.end_column && link.end_column <= header.columns && link.uri_length <= 512);
    return 0;
}
