#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <unordered_map>

namespace korvo::core {

// Memory for the states under test: it sees that everything comes back as it was lent, and fails when told to.
class TestLender {
public:
    TestLender() = default;
    TestLender(const TestLender&) = delete;
    ~TestLender() { EXPECT_EQ(lent.size(), 0u) << "memory didn't come back"; }

    static void* allocate(void* context, std::size_t size, std::size_t alignment)
    {
        auto& self = *static_cast<TestLender*>(context);
        if (self.failAt != 0 && --self.failAt == 0) {
            self.failed = true;
            return nullptr;
        }
        void* const memory = std::aligned_alloc(std::max<std::size_t>(alignment, 8), (size + 15) / 16 * 16);
        self.lent[memory] = size;
        return memory;
    }

    static void release(void* context, void* memory, std::size_t size, std::size_t)
    {
        auto& self = *static_cast<TestLender*>(context);
        EXPECT_EQ(self.lent.at(memory), size);
        self.lent.erase(memory);
        std::free(memory);
    }

    std::unordered_map<void*, std::size_t> lent;
    std::size_t failAt = 0; // the allocation to fail from now on, once; 0: none
    bool failed = false;
};

} // namespace korvo::core
