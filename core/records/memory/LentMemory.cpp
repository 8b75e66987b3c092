/*
 * Passes requests on to the lender, keeps count of what is out, and turns each refusal into
 * std::bad_alloc.
 */
#include "core/records/memory/LentMemory.h"

#include <algorithm>

namespace korvo::core {

void* LentMemory::do_allocate(std::size_t size, std::size_t alignment)
{
    // used_ never exceeds limit_, so this can't wrap, as used_ + size could.
    if (size > limit_ - used_)
        throw std::bad_alloc();
    void* const memory = lender_.allocate(lender_.context, size, alignment);
    if (memory == nullptr)
        throw std::bad_alloc();
    // An unusable block goes back before the throw, and was never counted.
    if (reinterpret_cast<std::uintptr_t>(memory) % alignment != 0 || !areSeparate({state_}, {{memory, size}})) {
        lender_.release(lender_.context, memory, size, alignment);
        throw std::bad_alloc();
    }
    used_ += size;
    peak_ = std::max(peak_, used_);
    return memory;
}

void LentMemory::do_deallocate(void* memory, std::size_t size, std::size_t alignment)
{
    used_ -= size;
    lender_.release(lender_.context, memory, size, alignment);
}

} // namespace korvo::core
