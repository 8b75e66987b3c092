/*
 * Hands out memory by moving `next_` towards `end_` through one current range: first the lent one,
 * then blocks from `more_`, chained from the newest back. When a request doesn't fit,
 * `tryAllocate` lets `grow` put a new block in place and tries once more. Single pieces are never
 * given back; `reset` returns the blocks and starts over in the lent range.
 */
#include "base/Arena.h"

#include <algorithm>
#include <memory>

namespace korvo {

// The head of a piece of memory that the arena grew by; what it hands out follows.
struct alignas(std::max_align_t) Arena::Block {
    Block* previous;
    // Counts this head too, since `deallocate` must be given the size that was allocated.
    std::size_t size;
};

Arena::Arena(MutableBytes lent, std::pmr::memory_resource* more)
    : lent_(lent), more_(more), next_(lent.data()), end_(lent.data() + lent.size())
{
}

Arena::Arena(std::pmr::memory_resource* more) : Arena(MutableBytes{}, more) {}

Arena::~Arena()
{
    // Blocks go back to `more_` here, so it has to outlive the arena.
    reset();
}

void* Arena::tryAllocate(std::size_t bytes, std::size_t alignment) noexcept
{
    const auto take = [&]() -> void* {
        void* place = next_;
        std::size_t room = static_cast<std::size_t>(end_ - next_);
        if (place == nullptr || std::align(alignment, bytes, place, room) == nullptr)
            return nullptr;
        Byte* after = static_cast<Byte*>(place) + bytes;
        // Counts the gap left for alignment: 1 byte and then 8 aligned to 16 make 24.
        used_ += static_cast<std::size_t>(after - next_);
        next_ = after;
        return place;
    };
    if (void* place = take())
        return place;
    // The limit keeps the sum from wrapping. The alignment is added because a new block may lose
    // up to that much to a gap.
    if (bytes > static_cast<std::size_t>(-1) / 2 || !grow(bytes + alignment))
        return nullptr;
    return take();
}

bool Arena::grow(std::size_t bytes) noexcept
{
    if (more_ == nullptr)
        return false;
    // Each block is twice the one before, so that a large document takes few of them.
    constexpr std::size_t smallest = 4096;
    // Usually 4096, 8192 and so on; a request larger than that gets a block of its own size plus
    // the head.
    const std::size_t size = std::max({smallest, blocks_ ? 2 * blocks_->size : 0, bytes + sizeof(Block)});
    try {
        void* memory = more_->allocate(size, alignof(Block));
        blocks_ = new (memory) Block{blocks_, size};
    } catch (const std::bad_alloc&) {
        return false;
    }
    // What was left of the former range stays unused until `reset`.
    next_ = reinterpret_cast<Byte*>(blocks_ + 1);
    end_ = reinterpret_cast<Byte*>(blocks_) + size;
    return true;
}

Result<std::string_view> Arena::copy(std::string_view text) noexcept
{
    // Even an empty text needs a place, so an arena without any range takes its first block for
    // it.
    char* place = tryArray<char>(text.size());
    if (place == nullptr)
        return Error::OutOfMemory;
    std::ranges::copy(text, place);
    return std::string_view(place, text.size());
}

void Arena::reset() noexcept
{
    while (blocks_ != nullptr) {
        Block* const block = blocks_;
        // Read before the block goes back, as the link lies inside it.
        blocks_ = block->previous;
        more_->deallocate(block, block->size, alignof(Block));
    }
    next_ = lent_.data();
    end_ = lent_.data() + lent_.size();
    used_ = 0;
}

void* Arena::do_allocate(std::size_t bytes, std::size_t alignment)
{
    void* place = tryAllocate(bytes, alignment);
    if (place == nullptr)
        throw std::bad_alloc();
    return place;
}

} // namespace korvo
