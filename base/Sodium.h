#pragma once

#include <sodium/core.h>

namespace korvo {

// libsodium picks the fastest code for this processor when it is initialised; without that it still computes rightly,
// so there is no failure to report. Call this before anything of it that runs long.
inline void useSodium() noexcept
{
    [[maybe_unused]] static const int ready = sodium_init();
}

} // namespace korvo
