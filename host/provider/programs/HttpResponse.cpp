/*
 * Takes an HTTP response apart with a small state machine. `add` stores the new bytes and repeats
 * `step` until that needs more input or the response is done. The head decides how the body is
 * read: by its length, chunk by chunk, or until the connection ends. `taken_` marks how far
 * `received_` has been used, and `left_` how much of the current body or chunk is still to come.
 * An error may leave `taken_` beyond the refused part, so nothing more should be fed after one.
 */
#include "host/provider/programs/HttpResponse.h"

#include "base/Text.h"

#include <algorithm>
#include <charconv>

namespace korvo::host {
namespace {

// Also bounds each line that is read between and after chunks.
constexpr std::size_t longestHead = 16'384;
constexpr std::size_t longestChunkLine = 256;

std::string_view trimmed(std::string_view text)
{
    // For a text of nothing but blanks the search gives npos; `min` turns that into the full size,
    // and the result is empty.
    const std::size_t begin = std::min(text.find_first_not_of(" \t"), text.size());
    text.remove_prefix(begin);
    return text.substr(0, text.find_last_not_of(" \t") + 1);
}

// The whole text as a number.
std::optional<std::size_t> numberOf(std::string_view text, int base)
{
    std::size_t number = 0;
    const char* const end = text.data() + text.size();
    const auto read = std::from_chars(text.data(), end, number, base);
    if (read.ec == std::errc::result_out_of_range)
        return static_cast<std::size_t>(-1); // beyond every limit, but a number
    // An empty text, a sign or anything after the digits is no number: "12a" is refused.
    if (read.ec != std::errc() || read.ptr != end)
        return std::nullopt;
    return number;
}

} // namespace

Result<bool> HttpResponse::add(std::string_view piece)
{
    // Used bytes are dropped only here, because `step` and the functions it calls hold views into
    // `received_` that an erase would break.
    received_.erase(0, taken_);
    taken_ = 0;
    received_ += piece;
    while (part_ != Part::Done)
        if (!TRY(step()))
            return false;
    return true;
}

Result<bool> HttpResponse::step()
{
    const std::string_view rest = std::string_view(received_).substr(taken_);
    switch (part_) {
    case Part::Head: {
        const std::size_t end = rest.find("\r\n\r\n");
        // Without an end yet, `end` is npos and the bytes waiting so far are measured instead, so
        // an endless head is refused before it fills the memory.
        if (std::min(end, rest.size()) > longestHead)
            return Error::InvalidProviderMessage;
        if (end == std::string_view::npos)
            return false;
        taken_ += end + 4;
        TRY(readHead(rest.substr(0, end)));
        return true;
    }
    case Part::Sized:
    case Part::Chunk:
        receiveBody();
        // A length of 0 passes at once, without another byte.
        if (left_ != 0)
            return false;
        part_ = part_ == Part::Sized ? Part::Done : Part::ChunkEnd;
        return true;
    case Part::Open:
        // This can't wrap around, since every way into `body_` keeps it within `longestBody_`.
        if (rest.size() > longestBody_ - body_.size())
            return Error::ResponseTooLarge;
        left_ = rest.size();
        receiveBody();
        // Such a body is never reported as whole. The caller learns from `endsWithConnection` that
        // the end of the connection ends it.
        return false;
    case Part::ChunkSize:
    case Part::ChunkEnd:
    case Part::Trailer: {
        // These three parts are read line by line. For "5\r\nhello\r\n0\r\n\r\n" the size line
        // gives 5, the chunk takes "hello", the empty line after it leads to the next size, 0
        // leads to the trailer, and its empty line ends the response.
        const std::size_t end = rest.find("\r\n");
        if (std::min(end, rest.size()) > longestHead)
            return Error::InvalidProviderMessage;
        if (end == std::string_view::npos)
            return false;
        taken_ += end + 2;
        const std::string_view line = rest.substr(0, end);
        if (part_ == Part::ChunkSize)
            TRY(readChunkSize(line));
        else if (part_ == Part::Trailer)
            part_ = line.empty() ? Part::Done : Part::Trailer;
        else if (line.empty())
            part_ = Part::ChunkSize;
        else
            return Error::InvalidProviderMessage;
        return true;
    }
    case Part::Done:
        break;
    }
    return true;
}

Outcome HttpResponse::readHead(std::string_view head)
{
    const std::size_t lineEnd = head.find("\r\n");
    const std::string_view statusLine = head.substr(0, lineEnd);
    // In "HTTP/1.1 200 OK" the code starts after 9 characters and has 3, hence at least 12.
    const auto status = statusLine.starts_with("HTTP/1.") && statusLine.size() >= 12
        ? numberOf(statusLine.substr(9, 3), 10)
        : std::nullopt;
    if (!status)
        return Error::InvalidProviderMessage;
    status_ = static_cast<int>(*status);

    head = lineEnd == std::string_view::npos ? std::string_view() : head.substr(lineEnd + 2);
    while (!head.empty()) {
        const std::size_t end = head.find("\r\n");
        const std::string_view line = head.substr(0, end);
        const std::size_t colon = line.find(':');
        if (colon == std::string_view::npos)
            return Error::InvalidProviderMessage;
        TRY(readHeader(line.substr(0, colon), trimmed(line.substr(colon + 1))));
        // The last header has no line end, as the blank line was cut off with it.
        head = end == std::string_view::npos ? std::string_view() : head.substr(end + 2);
    }

    // Comes before the checks below, which would refuse a 204 for giving no length.
    if (status_ == 204) { // has none
        part_ = Part::Done;
        return {};
    }
    if (!chunked_ && !length_ && ending_ == Ending::WithConnection) {
        part_ = Part::Open;
        return {};
    }
    // With both, or none, nobody can say for sure where the body ends.
    if (chunked_ == length_.has_value())
        return Error::InvalidProviderMessage;
    if (length_.value_or(0) > longestBody_)
        return Error::ResponseTooLarge;
    left_ = length_.value_or(0);
    part_ = chunked_ ? Part::ChunkSize : Part::Sized;
    return {};
}

Outcome HttpResponse::readHeader(std::string_view name, std::string_view value)
{
    if (equalsIgnoringCase(name, "content-type")) {
        mediaType_ = trimmed(value.substr(0, value.find(';')));
    } else if (equalsIgnoringCase(name, "content-length")) {
        const auto length = numberOf(value, 10);
        // A second length is refused even when it equals the first.
        if (!length || length_)
            return Error::InvalidProviderMessage;
        length_ = length;
    } else if (equalsIgnoringCase(name, "transfer-encoding")) {
        if (!equalsIgnoringCase(value, "chunked"))
            return Error::InvalidProviderMessage;
        chunked_ = true;
    }
    return {};
}

Outcome HttpResponse::readChunkSize(std::string_view line)
{
    const auto size = line.size() <= longestChunkLine ? numberOf(trimmed(line.substr(0, line.find(';'))), 16)
                                                      : std::nullopt;
    if (!size)
        return Error::InvalidProviderMessage;
    // The limit holds for all chunks together: with 90 of 100 bytes received, a chunk of "b",
    // which is 11, is too large.
    if (*size > longestBody_ - body_.size())
        return Error::ResponseTooLarge;
    left_ = *size;
    part_ = left_ == 0 ? Part::Trailer : Part::Chunk;
    return {};
}

void HttpResponse::receiveBody()
{
    // With 10 bytes left and 4 waiting it takes 4 and leaves 6 to come. Bytes beyond `left_` stay
    // for the next part.
    const std::size_t size = std::min(left_, received_.size() - taken_);
    body_.append(received_, taken_, size);
    taken_ += size;
    left_ -= size;
}

} // namespace korvo::host
