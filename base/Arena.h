#pragma once

#include "base/Bytes.h"

#include <memory_resource>
#include <new>
#include <type_traits>

namespace korvo {

// Memory that is taken piece by piece and given back whole. It lives in a range that the caller lends and, if one is
// named, grows from `more` when that is used up. Full means std::bad_alloc for standard containers (catch it where
// they are filled, never let it leave a module) and nullptr from `tryAllocate`.
class Arena final : public std::pmr::memory_resource {
public:
    explicit Arena(MutableBytes lent, std::pmr::memory_resource* more = nullptr);
    explicit Arena(std::pmr::memory_resource* more = std::pmr::new_delete_resource());
    ~Arena() override;
    Arena(const Arena&) = delete;
    Arena& operator=(const Arena&) = delete;

    void* tryAllocate(std::size_t bytes, std::size_t alignment) noexcept;

    template <class T>
    T* tryArray(std::size_t count) noexcept
    {
        static_assert(std::is_trivially_destructible_v<T>, "an arena destroys nothing");
        if (count > static_cast<std::size_t>(-1) / 2 / sizeof(T))
            return nullptr;
        return static_cast<T*>(tryAllocate(count * sizeof(T), alignof(T)));
    }

    // A copy of `text` in the arena, or `OutOfMemory`.
    Result<std::string_view> copy(std::string_view text) noexcept;

    // Everything taken so far is free again; what was grown goes back.
    void reset() noexcept;

    std::size_t used() const { return used_; }

private:
    struct Block;

    void* do_allocate(std::size_t bytes, std::size_t alignment) override;
    void do_deallocate(void*, std::size_t, std::size_t) override {}
    bool do_is_equal(const std::pmr::memory_resource& other) const noexcept override { return this == &other; }
    bool grow(std::size_t bytes) noexcept;

    MutableBytes lent_;
    std::pmr::memory_resource* more_;
    Block* blocks_ = nullptr;
    Byte* next_;
    Byte* end_;
    std::size_t used_ = 0;
};

} // namespace korvo
