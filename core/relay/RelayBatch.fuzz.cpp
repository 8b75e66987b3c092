#include "core/relay/RelayBatch.h"

#include <cstdlib>

// A batch from the relay. Every frame of a sound one can be taken, and together they are the whole batch.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    using namespace korvo;
    using namespace korvo::core;
    const Bytes batch(data, size);
    std::size_t total = 0;
    for (std::uint32_t index = 0;; ++index) {
        const auto frame = relayBatchFrame(batch, index);
        if (!frame)
            return index == 0 ? 0 : (std::abort(), 1);
        if (!*frame)
            break;
        total += lengthPrefix + (*frame)->size();
    }
    if (total != size)
        std::abort();
    return 0;
}
