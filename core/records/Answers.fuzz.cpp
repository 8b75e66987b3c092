/*
 * Runs arbitrary bytes through the C functions that read a host's answers. The batch branch
 * compares two functions with each other; the other two ignore the status and serve to bring out
 * crashes and bad memory accesses.
 */
#include "core/records/EventExport.h"
#include "core/testing/SessionEvents.h"

#include <cstdlib>

// What a host sends of its sessions: batches, heads and pages. The first byte chooses.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    using namespace korvo;
    using namespace korvo::core;
    if (size == 0)
        return 0;
    // Takes the choosing byte off the front, so `size` has to shrink with it. A first byte of 4
    // gives 1, the heads.
    const Byte kind = *data++ % 3;
    --size;
    const korvo_target target = exportTarget(targetOf(1, 1));
    if (kind == 0) {
        alignas(8) static std::array<Byte, 4192> replica;
        std::array<korvo_event, 32> events;
        std::size_t count = 0;
        std::uint32_t mask = 0;
        korvo_plan_token token;
        const korvo_status decoded = korvo_stream_decode(data, size, events.data(), events.size(), &count);
        korvo_replica_init(replica.data(), replica.size());
        korvo_replica_bind(replica.data(), &target, 0);
        // A replica may refuse more than the decoder does, but it must not accept a batch that the
        // decoder has refused.
        if (korvo_replica_prepare(replica.data(), target.host, data, size, &mask, &token) == KORVO_SUCCESS &&
            decoded != KORVO_SUCCESS)
            std::abort();
    } else if (kind == 1) {
        std::array<korvo_fleet_head, 128> heads;
        std::size_t count = 0;
        korvo_fleet_heads_read(data, size, target.host, heads.data(), heads.size(), &count);
    } else {
        static std::array<Byte, 131'072> scratch;
        static std::array<Byte, 16'384> batch;
        // An odd size, such as 101, lends only that many bytes of scratch, so that tight room is
        // tried too.
        const std::size_t room = size % 2 == 0 ? scratch.size() : size;
        korvo_fleet_page_result result;
        const auto* const request = reinterpret_cast<const std::uint8_t*>("id");
        korvo_fleet_page(data, size, request, 2, &target, 0, scratch.data(), room, batch.data(), batch.size(), &result);
    }
    return 0;
}
