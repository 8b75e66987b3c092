#include "core/korvo_core.h"

#include <array>
#include <cstdlib>

// A host's reply to hello, with scratch memory that runs out now and then: the first byte tells how much there is.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    static std::array<std::uint8_t, 131'072> scratch;
    if (size == 0)
        return 0;
    const std::size_t scratchLength = data[0] == 0 ? scratch.size() : data[0] * std::size_t{16};
    const korvo_status status = korvo_hello_validate(data + 1, size - 1, scratch.data(), scratchLength);
    if (status != KORVO_SUCCESS && status != KORVO_INCOMPATIBLE && status != KORVO_MALFORMED &&
        (status != KORVO_INVALID_ARGUMENT || size <= 32'769))
        std::abort();
    return 0;
}
