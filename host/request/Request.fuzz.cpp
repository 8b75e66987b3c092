#include "base/JsonRecord.h"
#include "base/Text.h"
#include "core/protocol/HostRequest.h"
#include "host/request/RequestReader.h"

#include <cstdlib>

// What is read as a request must come out as a text that reads as the same request. What isn't read gets an answer that
// is well-formed. A small arena only ever means `OutOfMemory`.
namespace korvo::host {
namespace {

void check(bool holds)
{
    if (!holds)
        std::abort();
}

void survivesTheRoundTrip(const HostRequest& request, Arena& arena)
{
    const std::string written = json::toText(request).value();
    const auto again = readHostRequest(written, arena);
    check(again && json::toText(**again) == written);
    check(canonicalText(request, arena).value() == canonicalText(**again, arena).value());
}

} // namespace
} // namespace korvo::host

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    using namespace korvo;
    using namespace korvo::host;
    const std::string_view payload = asText({data, size});
    Arena arena;
    const auto request = parseHostRequest(payload, arena);
    if (request)
        survivesTheRoundTrip(**request, arena);
    else
        check(json::parse(answerUnreadable(payload, request.error(), arena).value().reply, arena).has_value());

    alignas(16) std::array<Byte, 4096> memory;
    Arena small(memory, nullptr);
    const auto cramped = parseHostRequest(payload, small);
    check(cramped ? request.has_value() : cramped.error() == Error::OutOfMemory || !request);
    return 0;
}
