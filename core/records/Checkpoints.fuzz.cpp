/*
 * Picks one of three readers by the first byte of the input and hands it the rest. What a reader
 * refuses ends the run quietly; what it accepts is written again and compared, and any difference
 * aborts through `check`. A restored projection is also fed new events, and the history has to
 * give back all the memory that it borrowed.
 */
#include "core/records/EventExport.h"
#include "core/records/history/ItemMetadata.h"
#include "core/records/projection/ProjectionCheckpoint.h"
#include "core/testing/PlainLender.h"
#include "core/testing/SessionEvents.h"

#include <cstdlib>

// What a client has on its disk: a projection's checkpoint, behind a header that suits it, a history's, and an item's
// metadata. What is taken must be written again as it was read, and go on working.
namespace korvo::core {
namespace {

const SessionTarget session = targetOf(1, 1);

void check(bool holds)
{
    // Unlike `assert`, this also works in builds with `NDEBUG`, and the fuzzer reports the abort
    // as a crash.
    if (!holds)
        std::abort();
}

ByteVector write(const Projection& projection)
{
    ByteVector bytes(checkpointSize(projection));
    check(writeCheckpoint(projection, bytes).has_value());
    return bytes;
}

void restoreProjection(Bytes body)
{
    // Made once, from an empty projection. Its first 96 bytes are kept, and the size and SHA-256
    // digest are then computed for the given body. Arbitrary bytes would hardly ever match a
    // digest, so without this the fuzzer would rarely get as far as the body.
    static const ByteVector header = [] {
        Projection empty(*std::pmr::new_delete_resource());
        empty.reset(session, 100);
        return write(empty);
    }();
    ByteVector checkpoint(header.begin(), header.begin() + 96);
    appendBigEndian(checkpoint, static_cast<std::uint32_t>(body.size()));
    append(checkpoint, digest<Sha256>(body));
    append(checkpoint, body);
    auto& memory = *std::pmr::new_delete_resource();
    auto projection = readCheckpoint(checkpoint, session, 100, 16, memory);
    if (!projection)
        return;
    const ByteVector written = write(*projection);
    const auto again = readCheckpoint(written, session, 100, 16, memory);
    // Compares the second writing with the first and not with the input, so a body may differ from
    // the form that the writer gives it.
    check(again && write(*again) == written);
    const std::string line = "\n"
                             R"({"version":1,"provider":"claude","kind":"turn","phase":"finished","turn_id":"t"})"
                             "\n";
    // Goes on at 101, just after the 100 used above. Whether the event is accepted doesn't matter,
    // only that the restored state survives it. The second call names the message that the stream
    // then holds, if it has one.
    static_cast<void>(projection->feed({session, 101, {}, 5, asBytes(line)}, 16));
    static_cast<void>(
        projection->feed({session, 101, projection->stream.message.value_or(MessageId()), 5, asBytes(line)}, 16));
}

void restoreHistory(Bytes checkpoint)
{
    alignas(8) static std::array<Byte, 1072> state;
    PlainLender lender;
    const korvo_history_config config{1, 0, &lender, PlainLender::allocate, PlainLender::release, 33'554'432};
    const korvo_target target = exportTarget(session);
    if (korvo_history_init(state.data(), state.size(), &config, &target, checkpoint.data(), checkpoint.size()) ==
            KORVO_SUCCESS &&
        !checkpoint.empty()) {
        // As long as the input, because the history must come back byte for byte.
        ByteVector written(checkpoint.size());
        std::size_t size = 0;
        check(korvo_history_checkpoint(state.data(), 0, written.data(), written.size(), &size) == KORVO_SUCCESS);
        check(std::ranges::equal(written, checkpoint));
        korvo_history_deinit(state.data());
    }
    // Holds after a refusal as well, so a failed init has to return what it borrowed. An empty
    // input skips the deinit, so there the init may keep nothing.
    check(lender.lent == 0);
}

void restoreItem(Bytes metadata)
{
    Arena arena;
    // Compared with the input itself: metadata that can be read has just one spelling.
    if (const auto item = readMetadata(metadata, arena, *std::pmr::new_delete_resource()))
        check(std::ranges::equal(writeMetadata(*item, arena).value(), metadata));
}

} // namespace
} // namespace korvo::core

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    using namespace korvo::core;
    if (size == 0)
        return 0;
    // The order gives the first byte its meaning: 0 is a projection, 1 a history, 2 an item.
    // Reordering would turn saved inputs over to other readers.
    constexpr void (*restore[])(korvo::Bytes) = {restoreProjection, restoreHistory, restoreItem};
    restore[data[0] % 3]({data + 1, size - 1});
    return 0;
}
