#pragma once

#include "base/JsonWriter.h"

#include <array>

namespace korvo::host {

// How often requests failed, and with which errors: the first 48 that occur are counted by name.
class ErrorTotals {
public:
    void add(Error error);

    std::uint64_t total() const { return total_; }

    friend void writeJson(json::Writer& writer, const ErrorTotals& errors);

private:
    struct Counted {
        Error error;
        std::uint64_t count;
    };
    std::array<Counted, 48> named_{};
    std::size_t names_ = 0;
    std::uint64_t other_ = 0;
    std::uint64_t total_ = 0;
};

} // namespace korvo::host
