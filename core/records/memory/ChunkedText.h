#pragma once

#include "core/records/memory/SharedText.h"

#include <vector>

namespace korvo::core {

// Text that grows at its end, as a list of chunks: what is there is not copied again, however long it gets.
class ChunkedText {
public:
    explicit ChunkedText(std::pmr::memory_resource& memory) : chunks_(&memory) {}

    // A copy shares the chunks. All that meet take their memory from one place.
    ChunkedText(const ChunkedText& other)
        : chunks_(other.chunks_, other.chunks_.get_allocator()), skipped_(other.skipped_), size_(other.size_)
    {
    }
    ChunkedText(ChunkedText&& other) noexcept = default;
    ChunkedText& operator=(const ChunkedText& other) = delete;
    ChunkedText& operator=(ChunkedText&& other) noexcept = default;

    std::size_t size() const { return size_; }
    bool empty() const { return size_ == 0; }

    // Text and list as one counts them against a budget.
    std::size_t footprint() const;

    // Throws std::bad_alloc and changes nothing when there is no memory.
    void append(std::string_view text);

    // Appending in two steps: the first may run out of memory, but changes nothing that shows; the second can't fail.
    void makeRoomFor(ChunkedText& more);
    void take(ChunkedText&& more) noexcept;

    // Drops text from the front, and with it the rest of a character that would be cut.
    void keepLast(std::size_t size) noexcept;

    void clear() noexcept;

    template <class Function>
    void forEachChunk(Function&& function) const
    {
        std::size_t skipped = skipped_;
        for (const SharedText& chunk : chunks_)
            function(chunk.view().substr(std::exchange(skipped, 0)));
    }

    // All of it in a row, into room of its size.
    void copyTo(char* to) const;

    // All of it and more in a row.
    SharedText joinedWith(std::string_view more) const;

    std::pmr::memory_resource& memory() const { return *chunks_.get_allocator().resource(); }

private:
    bool canJoin(std::size_t more) const;

    std::pmr::vector<SharedText> chunks_;
    std::size_t skipped_ = 0;  // at the front of the first chunk
    std::size_t size_ = 0;
    std::size_t borrowed_ = 0; // what the first chunk repeats of the text that this one is going to continue
};

} // namespace korvo::core
