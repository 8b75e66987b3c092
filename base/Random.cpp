/*
 * Fills buffers from the kernel's generator, through one object that the whole process shares and
 * that keeps no state.
 */
#include "base/Random.h"

#include <cerrno>

#include <sys/random.h>

namespace korvo {
namespace {

class SystemRandom final : public RandomSource {
public:
    Outcome fill(MutableBytes into) override
    {
        while (!into.empty()) {
            const ssize_t drawn = getrandom(into.data(), into.size(), 0);
            if (drawn < 0 && errno == EINTR)
                continue;
            if (drawn <= 0)
                return Error::EntropyUnavailable;
            // getrandom may give less than asked, so the next round requests only the rest.
            into = into.subspan(static_cast<std::size_t>(drawn));
        }
        return {};
    }
};

} // namespace

RandomSource& systemRandom()
{
    static SystemRandom source;
    return source;
}

} // namespace korvo
