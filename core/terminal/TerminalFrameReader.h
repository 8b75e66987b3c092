#pragma once

#include "core/korvo_core.h"
#include "core/terminal/TerminalFrameFormat.h"

#include <array>
#include <optional>

namespace korvo::core {

// Reads a terminal frame. `open` holds the whole frame against every rule; what it accepts can then be taken out
// without a failure. Some 50 KB, and no heap.
class TerminalFrameReader {
public:
    struct Row {
        std::uint16_t index;
        bool wrapped;
        std::span<const korvo_terminal_cell> cells; // until the next row
    };

    // `Malformed` for anything wrong. The frame must outlive the reader.
    Outcome open(Bytes frame);

    const korvo_terminal_frame_header& header() const { return header_; }

    template <class Visit>
    void forEachRow(Visit&& visit)
    {
        ByteReader body(body_);
        for (std::uint32_t count = header_.row_count; count != 0; --count)
            if (const auto row = readRow(body))
                visit(*row);
    }

    // As many as the header tells.
    void copyPalette(korvo_terminal_palette_entry* into) const;
    void copyLinks(korvo_terminal_link* into) const;

private:
    Outcome readHeader(Bytes frame);
    Outcome unpack(ByteReader packed);
    Result<Row> readRow(ByteReader& body);

    korvo_terminal_frame_header header_{};
    Byte version_ = 0;
    Bytes body_;
    Bytes palette_;
    Bytes links_;
    std::array<Byte, terminalFrame::maximumUnpacked> unpacked_;
    std::array<korvo_terminal_cell, terminalFrame::maximumColumns> cells_;
};

} // namespace korvo::core
