/*
 * Moves what an agent has written from its descriptor into the free end of its buffer, and marks
 * the pace as due when somebody is watching or much has piled up.
 */
#include "host/process/AgentOutput.h"

#include <algorithm>
#include <cerrno>
#include <unistd.h>

namespace korvo::host {
namespace {

constexpr std::int64_t watchedFor = 250'000'000; // after something was passed on
constexpr std::size_t much = 65'536;

} // namespace

bool drainAgentOutputPipe(AgentOutput& output, OutputPace& pace, std::int64_t now)
{
    bool anything = false;
    while (output.source && output.held < output.buffer.size()) {
        const MutableBytes room = MutableBytes(output.buffer).subspan(output.held);
        const ssize_t size = ::read(output.source.get(), room.data(), room.size());
        if (size < 0 && errno == EINTR)
            continue;
        if (size < 0 && errno == EAGAIN)
            break;
        if (size <= 0) { // a terminal ends with an error
            output.source.reset();
            break;
        }
        anything = true;
        output.held += static_cast<std::size_t>(size);
        pace.bytes += static_cast<std::uint64_t>(size);
        // With `passedOn` at 0 and `now` at 10 seconds, 6 bytes make nothing due. Passed on a
        // nanosecond ago, they do, and so do 65,536 held bytes at any time.
        if (now - output.passedOn < watchedFor || output.held >= much)
            pace.due = std::min(pace.due.value_or(now), now);
    }
    return anything;
}

} // namespace korvo::host
