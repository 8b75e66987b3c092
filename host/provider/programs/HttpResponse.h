#pragma once

#include "base/Result.h"

#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace korvo::host {

// Reads one HTTP/1.1 response piece by piece, as it comes from a server on this computer. The body must say where it
// ends, unless it may end with the connection. `InvalidProviderMessage`, `ResponseTooLarge`.
class HttpResponse {
public:
    enum class Ending { Told, WithConnection };
    explicit HttpResponse(std::size_t longestBody, Ending ending = Ending::Told)
        : longestBody_(longestBody), ending_(ending)
    {
    }

    // True once the response is whole; what comes after it is passed over.
    Result<bool> add(std::string_view piece);

    int status() const { return status_; } // 0 before its head is whole
    bool endsWithConnection() const { return part_ == Part::Open; }
    std::string_view mediaType() const { return mediaType_; } // without parameters
    const std::string& body() const { return body_; }
    std::string takeBody() { return std::exchange(body_, {}); } // as far as it has come

private:
    enum class Part { Head, Sized, Open, ChunkSize, Chunk, ChunkEnd, Trailer, Done };

    Result<bool> step(); // false: more is needed first
    Outcome readHead(std::string_view head);
    Outcome readHeader(std::string_view name, std::string_view value);
    Outcome readChunkSize(std::string_view line);
    void receiveBody();

    std::size_t longestBody_;
    Ending ending_;
    Part part_ = Part::Head;
    int status_ = 0;
    std::string mediaType_;
    std::optional<std::size_t> length_;
    bool chunked_ = false;
    std::string body_;
    std::size_t left_ = 0; // of the body or chunk
    std::string received_; // from `taken_` on not looked at yet
    std::size_t taken_ = 0;
};

} // namespace korvo::host
