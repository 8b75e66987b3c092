#pragma once

#include "base/Bytes.h"

#include <array>
#include <iosfwd>
#include <memory>

// Keys, passphrases and tokens. A secret wipes its bytes when it is destroyed or moved away, compares in constant time
// and has no text form, so that it can't slip into a log or an error. Copies are made on purpose, with `copy()`.
namespace korvo {

// Zeros that the compiler can't leave out.
void wipe(MutableBytes bytes) noexcept;

// Takes as long for equal bytes as for different ones. The lengths are no secret.
bool equalInConstantTime(Bytes one, Bytes other) noexcept;

// What a failed test prints in place of a secret.
void printHidden(std::ostream& to);

// A secret of a fixed size, zeros at first. Goes wherever a `std::span<const Byte, size>` or `Bytes` is asked for.
template <std::size_t size>
class Secret {
public:
    Secret() noexcept = default;
    explicit Secret(std::span<const Byte, size> bytes) noexcept { std::memcpy(bytes_.data(), bytes.data(), size); }
    ~Secret() { wipe(bytes_); }

    Secret(Secret&& other) noexcept : bytes_(other.bytes_) { wipe(other.bytes_); }
    Secret& operator=(Secret&& other) noexcept
    {
        if (this != &other) {
            bytes_ = other.bytes_;
            wipe(other.bytes_);
        }
        return *this;
    }

    // `InvalidKey` unless there are exactly `size` bytes.
    static Result<Secret> from(Bytes bytes) noexcept
    {
        if (bytes.size() != size)
            return Error::InvalidKey;
        return Secret(bytes.first<size>());
    }

    Secret copy() const noexcept { return Secret(bytes()); }

    std::span<const Byte, size> bytes() const noexcept { return bytes_; }
    std::span<Byte, size> mutableBytes() noexcept { return bytes_; }
    operator std::span<const Byte, size>() const noexcept { return bytes_; }
    operator Bytes() const noexcept { return bytes_; }

    bool isZero() const noexcept { return *this == Secret(); }

    friend bool operator==(const Secret& one, const Secret& other) noexcept
    {
        return equalInConstantTime(one.bytes_, other.bytes_);
    }
    friend void PrintTo(const Secret&, std::ostream* to) { printHidden(*to); }

private:
    std::array<Byte, size> bytes_{};
};

// A secret whose size is known only when it is made: a passphrase, the content of a key file.
class SecretBytes {
public:
    SecretBytes() noexcept = default;
    explicit SecretBytes(std::size_t size); // zeros, to be filled
    explicit SecretBytes(Bytes bytes);
    ~SecretBytes();

    SecretBytes(SecretBytes&& other) noexcept;
    SecretBytes& operator=(SecretBytes&& other) noexcept;

    SecretBytes copy() const { return SecretBytes(bytes()); }

    // Wipes what lies behind the first `size` bytes.
    void shorten(std::size_t size) noexcept;

    std::size_t size() const noexcept { return size_; }
    bool empty() const noexcept { return size_ == 0; }
    Bytes bytes() const noexcept { return {bytes_.get(), size_}; }
    MutableBytes mutableBytes() noexcept { return {bytes_.get(), size_}; }
    std::string_view text() const noexcept { return asText(bytes()); }
    operator Bytes() const noexcept { return bytes(); }

    friend bool operator==(const SecretBytes& one, const SecretBytes& other) noexcept
    {
        return equalInConstantTime(one.bytes(), other.bytes());
    }
    friend void PrintTo(const SecretBytes&, std::ostream* to) { printHidden(*to); }

private:
    std::unique_ptr<Byte[]> bytes_;
    std::size_t size_ = 0;
};

} // namespace korvo
