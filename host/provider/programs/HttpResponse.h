#pragma once

#include "base/Result.h"

#include <optional>
#include <string>
#include <string_view>

namespace korvo::host {

// Reads one HTTP/1.1 response piece by piece, as it comes from a server on this computer. The body must say where it
// ends. `InvalidProviderMessage`, `ResponseTooLarge`.
class HttpResponse {
public:
    explicit HttpResponse(std::size_t longestBody) : longestBody_(longestBody) {}

    // True once the response is whole; what comes after it is passed over.
    Result<bool> add(std::string_view piece);

    int status() const { return status_; }
    std::string_view mediaType() const { return mediaType_; } // without parameters
    const std::string& body() const { return body_; }

private:
    enum class Part { Head, Sized, ChunkSize, Chunk, ChunkEnd, Trailer, Done };

    Result<bool> step(); // false: more is needed first
    Outcome readHead(std::string_view head);
    Outcome readHeader(std::string_view name, std::string_view value);
    Outcome readChunkSize(std::string_view line);
    void takeBody();

    std::size_t longestBody_;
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
