// OpenSSL's plain SHA functions use the processor's own instructions and, unlike its newer interface, neither allocate
// nor fail.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "base/Hash.h"

#include <algorithm>
#include <cassert>

#include <openssl/sha.h>

namespace korvo {
namespace {

// The header keeps the state as plain bytes, so that its users don't need OpenSSL's header. This
// is the way back to the real type, and it stops the build if the bytes are too few or aligned too
// loosely.
template <class Context, std::size_t size>
Context* contextIn(std::array<Byte, size>& state)
{
    static_assert(sizeof(Context) <= size && alignof(Context) <= 8);
    return reinterpret_cast<Context*>(state.data());
}

} // namespace

Sha256::Sha256() noexcept
{
    // Placement new begins the context's life inside `state_`; `add` and `finish` rely on finding
    // it there.
    SHA256_Init(new (state_.data()) SHA256_CTX);
}

void Sha256::add(Bytes bytes) noexcept
{
    SHA256_Update(contextIn<SHA256_CTX>(state_), bytes.data(), bytes.size());
}

std::array<Byte, Sha256::size> Sha256::finish() noexcept
{
    std::array<Byte, size> digest;
    SHA256_Final(digest.data(), contextIn<SHA256_CTX>(state_));
    return digest;
}

Sha512::Sha512() noexcept
{
    SHA512_Init(new (state_.data()) SHA512_CTX);
}

void Sha512::add(Bytes bytes) noexcept
{
    SHA512_Update(contextIn<SHA512_CTX>(state_), bytes.data(), bytes.size());
}

std::array<Byte, Sha512::size> Sha512::finish() noexcept
{
    std::array<Byte, size> digest;
    SHA512_Final(digest.data(), contextIn<SHA512_CTX>(state_));
    return digest;
}

template <class Hash>
Hmac<Hash>::Hmac(Bytes key) noexcept
{
    // The zeros stay behind a shorter key as its padding. A longer one is replaced by its hash:
    // with SHA-256, 131 bytes become 32 and 32 zeros, while a key of exactly 64 goes in unchanged.
    std::array<Byte, Hash::blockSize> block{};
    if (key.size() > block.size()) {
        auto shorter = digest<Hash>(key);
        std::ranges::copy(shorter, block.begin());
        wipe(shorter);
    } else {
        std::ranges::copy(key, block.begin());
    }
    for (Byte& byte : block)
        byte ^= 0x36;
    inner_.add(block);
    // Takes the first mask off and puts the second on in one step, so no second copy of the key is
    // needed.
    for (Byte& byte : block)
        byte ^= 0x36 ^ 0x5c;
    outer_.add(block);
    wipe(block);
}

// What the key left in the hashes is as good as the key.
template <class Hash>
Hmac<Hash>::~Hmac()
{
    wipe({reinterpret_cast<Byte*>(&inner_), sizeof inner_});
    wipe({reinterpret_cast<Byte*>(&outer_), sizeof outer_});
}

template <class Hash>
Secret<Hmac<Hash>::size> Hmac<Hash>::finish() noexcept
{
    // The inner hash has the masked key and the message, the outer one the other masked key and
    // the inner result. Both are used up afterwards.
    auto inner = inner_.finish();
    outer_.add(inner);
    auto code = outer_.finish();
    Secret<size> secret(code);
    wipe(inner);
    wipe(code);
    return secret;
}

// The bodies are in this file alone, so another hash needs its own line here.
template class Hmac<Sha256>;
template class Hmac<Sha512>;

template <class Hash>
void hkdfExpand(Bytes key, Bytes purpose, MutableBytes into) noexcept
{
    assert(into.size() <= 255 * Hash::size);
    Secret<Hash::size> block;
    // `number` is one byte and starts at 1, hence the limit of 255 blocks. For 42 bytes with
    // SHA-256, the first block gives 32 and the second 10.
    for (Byte number = 1; !into.empty(); ++number) {
        // Only a view of `block`, which is overwritten after `hmac` has returned and so has read
        // it.
        const Bytes previous = number == 1 ? Bytes{} : block.bytes();
        block = hmac<Hash>(key, previous, purpose, Bytes(&number, 1));
        const std::size_t taken = std::min(into.size(), Hash::size);
        std::ranges::copy(block.bytes().first(taken), into.begin());
        into = into.subspan(taken);
    }
}

template void hkdfExpand<Sha256>(Bytes, Bytes, MutableBytes) noexcept;
template void hkdfExpand<Sha512>(Bytes, Bytes, MutableBytes) noexcept;

} // namespace korvo
