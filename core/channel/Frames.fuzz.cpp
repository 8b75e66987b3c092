#include "core/testing/TestHost.h"

#include <cstdlib>

// A frame from the wire: for an open channel when its first byte says so, else behind a correct header, which leaves
// more to the rest.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    using namespace korvo;
    using namespace korvo::core;
    static TestHost host;
    static ByteVector output(maximumChannelFrame);
    host.channel.closed = false;
    if (size == 0)
        return 0;
    ByteVector frame(data + 1, data + size);
    if (data[0] & 1)
        frame.insert(frame.begin(), {1, 0, 0, 0, 0, 0, 0, 0, 0});
    const auto parsed = ChannelFrame::parse(frame);
    if (parsed && parsed->body.size() != frame.size() - channelHeaderLength)
        std::abort();
    if (host.channel.open(frame, std::span(output).first(std::min<std::size_t>(output.size(), data[0] * 128u))))
        std::abort(); // nobody guesses a tag
    return 0;
}
