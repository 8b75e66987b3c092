/*
 * Tests the arena at its two limits: a lent range with nothing behind it, and one that grows from
 * a `Lender`, whose count of bytes shows what the arena holds and whether all of it came back.
 */
#include "base/Arena.h"

#include <gtest/gtest.h>

#include <string>

namespace korvo {
namespace {

// Counts what it has lent, and can run dry.
class Lender : public std::pmr::memory_resource {
public:
    std::size_t lent = 0;
    std::size_t limit = static_cast<std::size_t>(-1);

private:
    void* do_allocate(std::size_t bytes, std::size_t alignment) override
    {
        // Subtracting can't wrap as long as `limit` isn't set below `lent`, whereas a sum with a
        // huge request could.
        if (bytes > limit - lent)
            throw std::bad_alloc();
        lent += bytes;
        return std::pmr::new_delete_resource()->allocate(bytes, alignment);
    }
    void do_deallocate(void* place, std::size_t bytes, std::size_t alignment) override
    {
        lent -= bytes;
        std::pmr::new_delete_resource()->deallocate(place, bytes, alignment);
    }
    bool do_is_equal(const memory_resource& other) const noexcept override { return this == &other; }
};

TEST(Arena, EndsWithTheLentRange)
{
    alignas(16) std::array<Byte, 64> memory;
    Arena arena(memory);
    EXPECT_EQ(arena.tryAllocate(1, 1), memory.data());
    // The first byte leaves a gap of 15, so this piece ends at 24 and 40 bytes remain. The failed
    // requests for 41 take nothing, and the last 40 still fit.
    EXPECT_EQ(arena.tryAllocate(8, 16), memory.data() + 16);
    EXPECT_EQ(arena.tryAllocate(41, 1), nullptr);
    EXPECT_EQ(arena.copy(std::string(41, 'x')).error(), Error::OutOfMemory);
    EXPECT_NE(arena.tryAllocate(40, 1), nullptr);
    EXPECT_EQ(arena.used(), 64u);
    EXPECT_THROW((std::pmr::string(100, 'x', &arena)), std::bad_alloc);
    // Times 8 this count would wrap to a small size, so it must be refused before the product is
    // made.
    EXPECT_EQ(arena.tryArray<std::uint64_t>(static_cast<std::size_t>(-1) / 4), nullptr);

    arena.reset();
    EXPECT_EQ(arena.copy("kept").value(), "kept");
    EXPECT_EQ(arena.used(), 4u);
}

TEST(Arena, GrowsAndGivesBack)
{
    Lender lender;
    {
        std::array<Byte, 16> memory;
        Arena arena(memory, &lender);
        EXPECT_EQ(arena.tryAllocate(16, 1), memory.data());
        EXPECT_EQ(lender.lent, 0u);
        {
            // The inner scope ends the strings before `reset` takes away the memory they lie in.
            std::pmr::vector<std::pmr::string> texts(&arena);
            for (int i = 0; i < 1000; ++i)
                texts.emplace_back("a text that is too long to be kept inside the string").append(std::to_string(i));
            EXPECT_TRUE(texts[999].ends_with("string999"));
        }
        // Stricter than the alignment blocks are asked for, so the room added for the gap is
        // needed.
        EXPECT_NE(arena.tryAllocate(1 << 20, 4096), nullptr);
        EXPECT_GT(lender.lent, std::size_t{1} << 20);

        // From here the lender refuses any further byte.
        lender.limit = lender.lent;
        EXPECT_EQ(arena.tryAllocate(1 << 24, 1), nullptr);
        EXPECT_EQ(arena.tryAllocate(static_cast<std::size_t>(-1), 1), nullptr);
        arena.reset();
        EXPECT_EQ(lender.lent, 0u);
        EXPECT_EQ(arena.tryAllocate(16, 1), memory.data());
        // The limit still stands, but what `reset` gave back leaves room below it for a new block.
        EXPECT_NE(arena.tryAllocate(16, 1), nullptr);
    }
    // The block taken last came back through the destructor.
    EXPECT_EQ(lender.lent, 0u);
}

} // namespace
} // namespace korvo
