#pragma once

#include "base/Secret.h"

// Hashes and what is built from them. In one call, over pieces that count as one text:
//
//     digest<Sha256>("korvo-key-id-v1\x01", key)      → std::array<Byte, 32>
//     hmac<Sha256>(key, label, message)               → Secret<32>
//
// or piece by piece with `add` and `finish`. Nothing here allocates or fails.
namespace korvo {

class Sha256 {
public:
    static constexpr std::size_t size = 32;
    static constexpr std::size_t blockSize = 64;

    Sha256() noexcept;
    void add(Bytes bytes) noexcept;
    void add(std::string_view text) noexcept { add(asBytes(text)); }
    std::array<Byte, size> finish() noexcept; // once, at the end; copy the hash first to go on

private:
    alignas(8) std::array<Byte, 112> state_;
};

class Sha512 {
public:
    static constexpr std::size_t size = 64;
    static constexpr std::size_t blockSize = 128;

    Sha512() noexcept;
    void add(Bytes bytes) noexcept;
    void add(std::string_view text) noexcept { add(asBytes(text)); }
    std::array<Byte, size> finish() noexcept;

private:
    alignas(8) std::array<Byte, 216> state_;
};

// The sponge of FIPS 202, under SHA3-256 and SHAKE256, which take in the same number of bytes at a time.
class KeccakSponge {
public:
    static constexpr std::size_t rate = 136;

    void add(Bytes bytes) noexcept;
    void add(std::string_view text) noexcept { add(asBytes(text)); }

protected:
    void end(Byte padding) noexcept;
    void take(MutableBytes into) noexcept;

private:
    void permute() noexcept;

    std::array<std::uint64_t, 25> lanes_{};
    std::size_t place_ = 0;
};

class Sha3_256 : public KeccakSponge {
public:
    static constexpr std::size_t size = 32;
    std::array<Byte, size> finish() noexcept;
};

// Gives as many bytes as are asked for: first every `add`, then every `read`.
class Shake256 : public KeccakSponge {
public:
    void read(MutableBytes into) noexcept;

private:
    bool reading_ = false;
};

// What comes out is a key or a tag, so it is a Secret, compared in constant time; publish a tag with `.bytes()`.
template <class Hash>
class Hmac {
public:
    static constexpr std::size_t size = Hash::size;

    explicit Hmac(Bytes key) noexcept;
    ~Hmac();
    Hmac(const Hmac&) = default;
    Hmac& operator=(const Hmac&) = default;

    void add(Bytes bytes) noexcept { inner_.add(bytes); }
    void add(std::string_view text) noexcept { inner_.add(text); }
    Secret<size> finish() noexcept;

private:
    Hash inner_;
    Hash outer_;
};

extern template class Hmac<Sha256>;
extern template class Hmac<Sha512>;
using HmacSha256 = Hmac<Sha256>;
using HmacSha512 = Hmac<Sha512>;

template <class Hash, class... Pieces>
std::array<Byte, Hash::size> digest(const Pieces&... pieces) noexcept
{
    Hash hash;
    (hash.add(pieces), ...);
    return hash.finish();
}

template <class Hash, class... Pieces>
Secret<Hash::size> hmac(Bytes key, const Pieces&... pieces) noexcept
{
    Hmac<Hash> code(key);
    (code.add(pieces), ...);
    return code.finish();
}

// HKDF (RFC 5869): first one strong key out of `material`, then as many bytes as needed out of that key.
template <class Hash>
Secret<Hash::size> hkdfExtract(Bytes salt, Bytes material) noexcept
{
    return hmac<Hash>(salt, material);
}

// Fills `into`, at most 255 times the hash's size.
template <class Hash>
void hkdfExpand(Bytes key, Bytes purpose, MutableBytes into) noexcept;
extern template void hkdfExpand<Sha256>(Bytes, Bytes, MutableBytes) noexcept;
extern template void hkdfExpand<Sha512>(Bytes, Bytes, MutableBytes) noexcept;

template <class Hash, std::size_t size>
Secret<size> hkdfExpand(Bytes key, Bytes purpose) noexcept
{
    static_assert(size <= 255 * Hash::size);
    Secret<size> derived;
    hkdfExpand<Hash>(key, purpose, derived.mutableBytes());
    return derived;
}

} // namespace korvo
