#pragma once

#include <algorithm>
#include <cstdint>
#include <memory_resource>
#include <string_view>
#include <utility>

namespace korvo::core {

// Text that never changes, held by as many as need it and released by the last. One thread at a time. So a new version
// of an item shares what stayed the same with the old one, and taking over or dropping a version can't fail.
class SharedText {
public:
    SharedText() = default;

    // Text of this size, which `write` puts where it is told. Empty text takes no memory.
    template <class Write>
    SharedText(std::size_t size, std::pmr::memory_resource& memory, Write write)
    {
        if (size == 0)
            return;
        void* const place = memory.allocate(sizeof(Block) + size, alignof(Block));
        block_ = new (place) Block{&memory, 1, static_cast<std::uint32_t>(size)};
        write(block_->text());
    }

    // A copy of both, one behind the other.
    SharedText(std::string_view text, std::pmr::memory_resource& memory, std::string_view more = {})
        : SharedText(text.size() + more.size(), memory,
                     [&](char* to) { std::ranges::copy(more, std::ranges::copy(text, to).out); })
    {
    }

    SharedText(const SharedText& other) : block_(other.block_)
    {
        if (block_ != nullptr)
            ++block_->holders;
    }
    SharedText(SharedText&& other) noexcept : block_(std::exchange(other.block_, nullptr)) {}
    SharedText& operator=(SharedText other) noexcept
    {
        std::swap(block_, other.block_);
        return *this;
    }
    ~SharedText()
    {
        if (block_ != nullptr && --block_->holders == 0)
            block_->memory->deallocate(block_, sizeof(Block) + block_->size, alignof(Block));
    }

    std::string_view view() const
    {
        return block_ == nullptr ? std::string_view() : std::string_view(block_->text(), block_->size);
    }
    std::size_t size() const { return block_ == nullptr ? 0 : block_->size; }
    bool empty() const { return block_ == nullptr; }

private:
    struct Block {
        std::pmr::memory_resource* memory;
        std::uint32_t holders;
        std::uint32_t size;

        char* text() { return reinterpret_cast<char*>(this + 1); }
    };

    Block* block_ = nullptr;
};

} // namespace korvo::core
