/*
 * Reads and writes raw bytes and unsigned integers of either byte order. The free load and store
 * functions copy without checking any bounds; `ByteReader` and `ByteWriter` check the room first
 * and then use them. The reader reports a failure at each field, while the writer remembers it
 * until `finish`, so that a run of writes needs one check. The append functions grow a vector
 * instead.
 */
#pragma once

#include "base/Result.h"

#include <bit>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>
#include <vector>

namespace korvo {

using Byte = std::uint8_t;
using Bytes = std::span<const Byte>;
using MutableBytes = std::span<Byte>;
using ByteVector = std::vector<Byte>;

// A view without a copy: the text must outlive it. The same holds the other way round in `asText`.
inline Bytes asBytes(std::string_view text)
{
    return {reinterpret_cast<const Byte*>(text.data()), text.size()};
}

inline std::string_view asText(Bytes bytes)
{
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// Swapping is its own inverse, so loading and storing share this. On a little-endian machine
// 0x1234 becomes 0x3412 for big-endian order, which lies in memory as 12 34.
template <std::unsigned_integral Number>
constexpr Number inOrder(Number value, std::endian order)
{
    return order == std::endian::native ? value : std::byteswap(value);
}

// The caller answers for `from` and `to` having room; use ByteReader and ByteWriter for what comes from outside.
template <std::unsigned_integral Number>
Number loadBigEndian(const Byte* from)
{
    // Copied rather than read through a cast pointer, because `from` may not be aligned for the
    // number.
    Number value;
    std::memcpy(&value, from, sizeof value);
    return inOrder(value, std::endian::big);
}

template <std::unsigned_integral Number>
Number loadLittleEndian(const Byte* from)
{
    Number value;
    std::memcpy(&value, from, sizeof value);
    return inOrder(value, std::endian::little);
}

template <std::unsigned_integral Number>
void storeBigEndian(Byte* to, Number value)
{
    value = inOrder(value, std::endian::big);
    std::memcpy(to, &value, sizeof value);
}

template <std::unsigned_integral Number>
void storeLittleEndian(Byte* to, Number value)
{
    value = inOrder(value, std::endian::little);
    std::memcpy(to, &value, sizeof value);
}

// Takes fields from the front of a range. Asking for more than is left is `Malformed` and takes nothing.
class ByteReader {
public:
    explicit ByteReader(Bytes bytes) : rest_(bytes) {}

    Result<Bytes> bytes(std::size_t length)
    {
        // This check comes before any change, so a failed read leaves `rest_` as it was; `first`
        // and `subspan` have undefined behaviour past the end.
        if (length > rest_.size())
            return Error::Malformed;
        const Bytes taken = rest_.first(length);
        rest_ = rest_.subspan(length);
        return taken;
    }

    template <std::unsigned_integral Number>
    Result<Number> bigEndian()
    {
        return loadBigEndian<Number>(TRY(bytes(sizeof(Number))).data());
    }

    template <std::unsigned_integral Number>
    Result<Number> littleEndian()
    {
        return loadLittleEndian<Number>(TRY(bytes(sizeof(Number))).data());
    }

    Bytes rest() const { return rest_; }
    bool atEnd() const { return rest_.empty(); }

private:
    Bytes rest_;
};

// Puts fields into memory that the caller gave. Running out of room writes nothing more and shows at `finish`.
class ByteWriter {
public:
    explicit ByteWriter(MutableBytes into) : into_(into) {}

    void bytes(Bytes bytes)
    {
        // An empty span may have a null pointer, which `memcpy` must not be given even for zero
        // bytes.
        if (Byte* place = take(bytes.size()); place && !bytes.empty())
            std::memcpy(place, bytes.data(), bytes.size());
    }

    template <std::unsigned_integral Number>
    void bigEndian(Number value)
    {
        if (Byte* place = take(sizeof value))
            storeBigEndian(place, value);
    }

    template <std::unsigned_integral Number>
    void littleEndian(Number value)
    {
        if (Byte* place = take(sizeof value))
            storeLittleEndian(place, value);
    }

    void zeros(std::size_t count)
    {
        if (Byte* place = take(count); place && count != 0)
            std::memset(place, 0, count);
    }

    std::size_t size() const { return size_; }

    // What was written, or `BufferTooSmall`.
    Result<MutableBytes> finish() const
    {
        if (overrun_)
            return Error::BufferTooSmall;
        return into_.first(size_);
    }

private:
    // Reserves the next `count` bytes, or returns null. `size_` never exceeds the room, so the
    // subtraction can't wrap, as adding a huge `count` could. An overrun is final: with 1 byte
    // left, a two-byte field fails, and a one-byte field after it fails too, so no output has a
    // gap.
    Byte* take(std::size_t count)
    {
        if (overrun_ || count > into_.size() - size_) {
            overrun_ = true;
            return nullptr;
        }
        Byte* place = into_.data() + size_;
        size_ += count;
        return place;
    }

    MutableBytes into_;
    std::size_t size_ = 0;
    bool overrun_ = false;
};

template <std::unsigned_integral Number>
void appendBigEndian(ByteVector& to, Number value)
{
    // Growing may move the vector's memory, so `data` is asked for only afterwards.
    to.resize(to.size() + sizeof value);
    storeBigEndian(to.data() + to.size() - sizeof value, value);
}

template <std::unsigned_integral Number>
void appendLittleEndian(ByteVector& to, Number value)
{
    to.resize(to.size() + sizeof value);
    storeLittleEndian(to.data() + to.size() - sizeof value, value);
}

// `bytes` must not be a view of `to` itself, since a vector can't insert from its own range.
inline void append(ByteVector& to, Bytes bytes)
{
    to.insert(to.end(), bytes.begin(), bytes.end());
}

} // namespace korvo
