#pragma once

#include <algorithm>
#include <cstdint>
#include <memory_resource>
#include <new>

namespace korvo {

// What the reducer of a history may take at most. A step that needs more ends before the batch that did.
class HistoryMemory final : public std::pmr::memory_resource {
public:
    std::uint64_t peak() const { return peak_; }

private:
    static constexpr std::uint64_t limit = 32 * 1024 * 1024;

    void* do_allocate(std::size_t size, std::size_t alignment) override
    {
        if (size > limit - used_)
            throw std::bad_alloc();
        void* const memory = std::pmr::new_delete_resource()->allocate(size, alignment);
        used_ += size;
        peak_ = std::max(peak_, used_);
        return memory;
    }
    void do_deallocate(void* memory, std::size_t size, std::size_t alignment) override
    {
        used_ -= size;
        std::pmr::new_delete_resource()->deallocate(memory, size, alignment);
    }
    bool do_is_equal(const std::pmr::memory_resource& other) const noexcept override { return this == &other; }

    std::uint64_t used_ = 0;
    std::uint64_t peak_ = 0;
};

} // namespace korvo
