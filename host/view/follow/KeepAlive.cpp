#include "host/view/follow/KeepAlive.h"

namespace korvo::host {

std::optional<std::string> KeepAlive::sign(std::int64_t now)
{
    if (now < due())
        return std::nullopt;
    last_ = now;
    return fmt::format(R"({{"alive":{},"every_ms":{}}})", now / 1'000'000, interval_ / 1'000'000);
}

} // namespace korvo::host
