// Written here because the libraries' own sponges allocate their state and can fail.

#include "base/Hash.h"

#include <algorithm>

namespace korvo {
namespace {

// One for each round, so the length of this list sets the number of rounds.
constexpr std::array<std::uint64_t, 24> roundConstants = {
    0x0000000000000001, 0x0000000000008082, 0x800000000000808a, 0x8000000080008000, 0x000000000000808b,
    0x0000000080000001, 0x8000000080008081, 0x8000000000008009, 0x000000000000008a, 0x0000000000000088,
    0x0000000080008009, 0x000000008000000a, 0x000000008000808b, 0x800000000000008b, 0x8000000000008089,
    0x8000000000008003, 0x8000000000008002, 0x8000000000000080, 0x000000000000800a, 0x800000008000000a,
    0x8000000080008081, 0x8000000000008080, 0x0000000080000001, 0x8000000080008008,
};

// The walk through the lanes that turns and moves them: where each one goes, and by how many bits it turns.
constexpr std::array<Byte, 24> destinations = {10, 7,  11, 17, 18, 3, 5,  16, 8,  21, 24, 4,
                                               15, 23, 19, 13, 12, 2, 20, 14, 22, 9,  6,  1};
// Belongs step by step to `destinations`: lane 1 turns by 1 and goes to lane 10, whose old value
// turns by 3 and goes to lane 7. Neither list may be reordered alone.
constexpr std::array<Byte, 24> rotations = {1,  3,  6,  10, 15, 21, 28, 36, 45, 55, 2,  14,
                                            27, 41, 56, 8,  25, 43, 62, 18, 39, 61, 20, 44};

} // namespace

void KeccakSponge::permute() noexcept
{
    // Unrolled, all places and rotations are constants, which makes this several times as fast.
    auto lanes = lanes_;
    for (const std::uint64_t constant : roundConstants) {
        // Every lane is mixed with the sums of two neighbouring columns. All five sums have to be
        // ready before the first lane changes.
        std::array<std::uint64_t, 5> columns;
#pragma GCC unroll 5
        for (std::size_t x = 0; x < 5; ++x)
            columns[x] = lanes[x] ^ lanes[x + 5] ^ lanes[x + 10] ^ lanes[x + 15] ^ lanes[x + 20];
#pragma GCC unroll 25
        for (std::size_t place = 0; place < 25; ++place)
            lanes[place] ^= columns[(place + 4) % 5] ^ std::rotl(columns[(place + 1) % 5], 1);

        // One value is in hand at a time: each step drops it in its new place and picks up what
        // was there. The walk ends at lane 1, where it began, and lane 0 stays where it is.
        std::uint64_t moving = lanes[1];
#pragma GCC unroll 24
        for (std::size_t step = 0; step < 24; ++step)
            moving = std::exchange(lanes[destinations[step]], std::rotl(moving, rotations[step]));

#pragma GCC unroll 5
        for (std::size_t y = 0; y < 25; y += 5) {
            // A copy, because the row is overwritten while old values are still needed: the last
            // lane uses the first two.
            const std::array row = {lanes[y], lanes[y + 1], lanes[y + 2], lanes[y + 3], lanes[y + 4]};
#pragma GCC unroll 5
            for (std::size_t x = 0; x < 5; ++x)
                lanes[y + x] = row[x] ^ (~row[(x + 1) % 5] & row[(x + 2) % 5]);
        }
        lanes[0] ^= constant;
    }
    lanes_ = lanes;
}

// Input may come in pieces of any size with the same outcome, as `place_` remembers the byte to go
// on at. Ten bytes from place 0 fill lane 0 at once and then go singly into lane 1, at shifts 0
// and 8. Nothing may be added after `end`.
void KeccakSponge::add(Bytes bytes) noexcept
{
    while (!bytes.empty()) {
        if (place_ % 8 == 0 && bytes.size() >= 8) {
            lanes_[place_ / 8] ^= loadLittleEndian<std::uint64_t>(bytes.data());
            place_ += 8;
            bytes = bytes.subspan(8);
        } else {
            lanes_[place_ / 8] ^= std::uint64_t{bytes.front()} << (place_ % 8 * 8);
            ++place_;
            bytes = bytes.subspan(1);
        }
        // Permuting as soon as the block is full leaves `place_` below `rate`, so `end` finds room
        // for its padding.
        if (place_ == rate) {
            permute();
            place_ = 0;
        }
    }
}

void KeccakSponge::end(Byte padding) noexcept
{
    lanes_[place_ / 8] ^= std::uint64_t{padding} << (place_ % 8 * 8);
    // Marks the last byte of the block. If the padding falls on the same byte, both combine: 0x06
    // and 0x80 give 0x86.
    lanes_[rate / 8 - 1] ^= std::uint64_t{0x80} << 56;
    // Makes the next `take` permute before it gives out a byte.
    place_ = rate;
}

// Permutes only when a further byte is wanted, and `place_` carries over, so several calls
// continue one stream.
void KeccakSponge::take(MutableBytes into) noexcept
{
    for (Byte& byte : into) {
        if (place_ == rate) {
            permute();
            place_ = 0;
        }
        byte = static_cast<Byte>(lanes_[place_ / 8] >> (place_ % 8 * 8));
        ++place_;
    }
}

// To be called once, since a second call would pad the finished state again and give other bytes.
// The padding differs from that of `Shake256`, which keeps their results apart for equal input.
std::array<Byte, Sha3_256::size> Sha3_256::finish() noexcept
{
    std::array<Byte, size> digest;
    end(0x06);
    take(digest);
    return digest;
}

void Shake256::read(MutableBytes into) noexcept
{
    // Only the first read ends the input, even if it asks for no bytes. Two reads of 16 bytes give
    // the same as one of 32.
    if (!reading_)
        end(0x1f);
    reading_ = true;
    take(into);
}

} // namespace korvo
