#pragma once

#include "core/CallFrame.h"

#include <memory_resource>

namespace korvo::core {

// The caller's memory, lent through two functions and never beyond a limit. Everything that a projection or a history
// keeps or needs for a moment comes from here, and goes back; a refusal is std::bad_alloc, as for every container.
class LentMemory final : public std::pmr::memory_resource {
public:
    struct Lender {
        void* context;
        void* (*allocate)(void* context, std::size_t size, std::size_t alignment);
        void (*release)(void* context, void* memory, std::size_t size, std::size_t alignment);
    };

    // `state` is where the borrower itself lives: a lender that hands out that is refused too.
    LentMemory(const Lender& lender, std::uint64_t limit, Memory state) : lender_(lender), limit_(limit), state_(state)
    {
    }

    std::uint64_t used() const { return used_; }
    std::uint64_t peak() const { return peak_; }

private:
    void* do_allocate(std::size_t size, std::size_t alignment) override;
    void do_deallocate(void* memory, std::size_t size, std::size_t alignment) override;
    bool do_is_equal(const std::pmr::memory_resource& other) const noexcept override { return this == &other; }

    Lender lender_;
    std::uint64_t limit_;
    Memory state_;
    std::uint64_t used_ = 0;
    std::uint64_t peak_ = 0;
};

} // namespace korvo::core
