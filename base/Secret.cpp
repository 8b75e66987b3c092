/*
 * Wipes and compares secret bytes, and manages the heap buffer of SecretBytes. Pointer and size
 * change together, since each wipe covers just what `mutableBytes()` spans.
 */
#include "base/Secret.h"

#include <ostream>

#include <sodium/utils.h>

namespace korvo {

void wipe(MutableBytes bytes) noexcept
{
    sodium_memzero(bytes.data(), bytes.size());
}

bool equalInConstantTime(Bytes one, Bytes other) noexcept
{
    // sodium_memcmp takes one length for both, so the sizes must match first.
    return one.size() == other.size() && sodium_memcmp(one.data(), other.data(), one.size()) == 0;
}

void printHidden(std::ostream& to)
{
    to << "(a secret)";
}

SecretBytes::SecretBytes(std::size_t size) : bytes_(std::make_unique<Byte[]>(size)), size_(size) {}

SecretBytes::SecretBytes(Bytes bytes) : SecretBytes(bytes.size())
{
    if (!bytes.empty())
        std::memcpy(bytes_.get(), bytes.data(), bytes.size());
}

SecretBytes::~SecretBytes()
{
    wipe(mutableBytes());
}

// The source is left with null and size 0, so its destructor wipes nothing.
SecretBytes::SecretBytes(SecretBytes&& other) noexcept
    : bytes_(std::move(other.bytes_)), size_(std::exchange(other.size_, 0))
{
}

SecretBytes& SecretBytes::operator=(SecretBytes&& other) noexcept
{
    if (this != &other) {
        // Must come before the assignment, which frees the old buffer.
        wipe(mutableBytes());
        bytes_ = std::move(other.bytes_);
        size_ = std::exchange(other.size_, 0);
    }
    return *this;
}

void SecretBytes::shorten(std::size_t size) noexcept
{
    if (size >= size_)
        return;
    // Must precede the new size, beyond which `mutableBytes()` no longer reaches.
    wipe(mutableBytes().subspan(size));
    size_ = size;
}

} // namespace korvo
