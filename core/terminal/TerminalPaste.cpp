/*
 * Turns pasted text into bytes for a terminal and offers that as a C function. The C function
 * checks its arguments, sanitizePaste checks size, encoding and room, and then PasteWriter goes
 * through the text once. The writer checks nothing itself and relies on those steps having come
 * first.
 */
#include "core/terminal/TerminalPaste.h"

#include "base/Text.h"
#include "core/CallFrame.h"

#include <algorithm>

namespace korvo::core {
namespace {

// Writes at most one byte for each byte read, which is why the room for the text and its markers
// is enough without a check at each write.
class PasteWriter {
public:
    explicit PasteWriter(Byte* output) : begin_(output), next_(output) {}

    void put(std::string_view text) { next_ = std::ranges::copy(text, next_).out; }

    void sanitize(std::string_view text)
    {
        for (std::size_t place = 0; place < text.size(); ++place) {
            const auto byte = static_cast<Byte>(text[place]);
            // Looks at the source, not at the output: "\r\n" is one break, but "\r\x01\n" is two,
            // because the byte before the line feed is the removed one.
            if (byte == '\r' || byte == '\n') {
                if (byte == '\n' && place != 0 && text[place - 1] == '\r')
                    continue;
                *next_++ = '\r';
                ++result_.lineBreaks;
            } else if ((byte < ' ' && byte != '\t') || byte == 0x7F) {
                // Escape ends up here, so an end marker inside the text shrinks to a visible
                // "[201~" and can't close the paste.
                ++result_.removed;
            } else if (byte == 0xC2 && static_cast<Byte>(text[place + 1]) < 0xA0) { // U+0080 to U+009F
                // In valid UTF-8 a 0xC2 is followed by another byte, so the look ahead stays
                // inside the text. Both bytes go, but count as one character.
                ++result_.removed;
                ++place;
            } else {
                *next_++ = byte;
            }
        }
    }

    SanitizedPaste finish()
    {
        result_.length = next_ - begin_;
        return result_;
    }

private:
    Byte* begin_;
    Byte* next_;
    SanitizedPaste result_;
};

constexpr StatusRule rules[] = {
    {Error::BufferTooSmall, KORVO_TOO_SHORT},
    {Error::InputLimit, KORVO_TOO_LARGE},
    {Error::InvalidUtf8, KORVO_MALFORMED},
};
constexpr StatusMap pasteStatuses{rules};

} // namespace

Result<SanitizedPaste> sanitizePaste(std::string_view text, bool bracketed, MutableBytes output)
{
    if (text.size() > maximumPaste)
        return Error::InputLimit;
    if (!isUtf8(text))
        return Error::InvalidUtf8;
    // Asks for room by the input's length, even if characters will be removed. The size limit
    // above keeps the sum from overflowing.
    if (output.size() < text.size() + (bracketed ? pasteMarkers : 0))
        return Error::BufferTooSmall;
    PasteWriter writer(output.data());
    if (bracketed)
        writer.put("\x1b[200~");
    writer.sanitize(text);
    if (bracketed)
        writer.put("\x1b[201~");
    return writer.finish();
}

} // namespace korvo::core

using namespace korvo;
using namespace korvo::core;

static_assert(sizeof(korvo_terminal_paste_result) == 16 && offsetof(korvo_terminal_paste_result, removed) == 8);

korvo_status korvo_terminal_paste(const uint8_t* text, size_t text_length, uint32_t bracketed, uint8_t* output,
                                  size_t capacity, size_t* written, korvo_terminal_paste_result* result)
{
    // The output is written while the text is still being read, so the two mustn't overlap.
    if (bracketed > 1 ||
        !areSeparate({{output, capacity}, memoryOf(written), memoryOf(result)}, {{text, text_length}}))
        return KORVO_INVALID_ARGUMENT;
    return answer(pasteStatuses, [&]() -> Outcome {
        // A failure returns here, before the caller's values are touched.
        const SanitizedPaste paste =
            TRY(sanitizePaste(asText({text, text_length}), bracketed == 1, {output, capacity}));
        *written = paste.length;
        *result = {.kind = (paste.lineBreaks != 0 ? 1u : 0u) + (paste.removed != 0 ? 2u : 0u),
                   .lines = paste.lineBreaks + 1,
                   .removed = paste.removed,
                   .reserved = 0};
        return {};
    });
}
