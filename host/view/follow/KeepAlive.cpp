/*
 * Gives a sign of life when asked at or after the due time, in milliseconds made from nanoseconds.
 * The next one counts from that moment, so missed ones aren't made up for.
 */
#include "host/view/follow/KeepAlive.h"

#include "base/JsonRecord.h"
#include "core/protocol/AttentionPages.h"

namespace korvo::host {

std::optional<std::string> KeepAlive::sign(std::int64_t now)
{
    if (now < due())
        return std::nullopt;
    last_ = now;
    const AliveSign alive{.alive = now / 1'000'000,
                          .everyMilliseconds = static_cast<std::uint32_t>(interval_ / 1'000'000)};
    return json::toText(alive).value();
}

} // namespace korvo::host
