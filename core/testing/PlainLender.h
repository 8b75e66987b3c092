#pragma once

#include <cstdlib>

namespace korvo::core {

// Memory for states in programs without a test framework: what was lent, and whether it all came back.
struct PlainLender {
    std::size_t lent = 0;

    static void* allocate(void* lender, std::size_t size, std::size_t alignment)
    {
        static_cast<PlainLender*>(lender)->lent += size;
        return std::aligned_alloc(alignment, (size + alignment - 1) / alignment * alignment);
    }
    static void release(void* lender, void* memory, std::size_t size, std::size_t)
    {
        static_cast<PlainLender*>(lender)->lent -= size;
        std::free(memory);
    }
};

} // namespace korvo::core
