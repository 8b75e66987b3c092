#pragma once

#include "base/Bytes.h"

namespace korvo::core {

// Takes what a ByteWriter takes and only counts it: how much room something needs, from the function that writes it.
class ByteCounter {
public:
    void bytes(Bytes bytes) { size_ += bytes.size(); }
    template <std::unsigned_integral Number>
    void bigEndian(Number) { size_ += sizeof(Number); }
    template <std::unsigned_integral Number>
    void littleEndian(Number) { size_ += sizeof(Number); }
    void zeros(std::size_t count) { size_ += count; }

    std::size_t size() const { return size_; }

private:
    std::size_t size_ = 0;
};

} // namespace korvo::core
