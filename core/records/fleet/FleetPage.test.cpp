/*
 * Builds head lists and pages, passes them to the exported C functions and checks the status and
 * what was read. heads(), binary() and answer() produce answers for the one target used
 * throughout, and the cases then change one detail or another. read() asks with the request "id-7"
 * for what follows 10 unless told otherwise, which is why good pages start at event 11.
 */
#include "core/testing/SessionEvents.h"
#include "core/records/EventExport.h"

#include <gtest/gtest.h>

#include "base/Text.h"

namespace korvo::core {
namespace {

const SessionTarget target = targetOf(1, 2, 3);

// The events carry no data, as the checks on a page look at target and sequence.
ByteVector batchOf(std::initializer_list<std::uint64_t> sequences, const SessionTarget& whose = target)
{
    std::vector<SessionEvent> events;
    for (const std::uint64_t sequence : sequences)
        events.push_back({whose, sequence, {}, 1, {}});
    return buildBatch(events);
}

// A header of 22 bytes, made of magic, version, count less one and host, and then 40 bytes for
// each head. Session i gets the cursor i + 100, so a head that is read from the wrong place shows.
ByteVector heads(std::uint32_t count)
{
    ByteVector list{'K', 'R', 'V', 'H', 1, static_cast<Byte>(count - 1)};
    append(list, target.host.bytes());
    for (std::uint32_t i = 0; i < count; ++i) {
        append(list, idOf<SessionId>(i).bytes());
        append(list, idOf<IncarnationId>(9).bytes());
        appendBigEndian<std::uint64_t>(list, i + 100);
    }
    return list;
}

TEST(FleetHeads, AreReadForTheHostThatWasAsked)
{
    korvo_fleet_head read[128];
    std::size_t count = 0;
    const auto status = [&](const ByteVector& list, std::size_t capacity = 128) {
        return korvo_fleet_heads_read(list.data(), list.size(), target.host.value.data(), read, capacity, &count);
    };
    ASSERT_EQ(status(heads(128)), KORVO_SUCCESS);
    EXPECT_EQ(count, 128u);
    EXPECT_EQ(importTarget(read[127].target),
              (SessionTarget{target.host, idOf<SessionId>(127), idOf<IncarnationId>(9)}));
    EXPECT_EQ(read[127].cursor, 227u);

    ByteVector list = heads(3);
    // Three heads don't fit in two places. A capacity of 129 is refused before the list is looked
    // at.
    EXPECT_EQ(status(list, 2), KORVO_TOO_SHORT);
    EXPECT_EQ(status(list, 129), KORVO_INVALID_ARGUMENT);
    // The second head starts at 22 + 40 = 62 with its session id.
    std::copy_n(list.begin() + 22, 16, list.begin() + 62); // the first session again
    EXPECT_EQ(status(list), KORVO_MALFORMED);
    // From here the faults add up in one list. 30 bytes leave 8 after the header, where three
    // heads need 120.
    list.resize(30);
    EXPECT_EQ(status(list), KORVO_MALFORMED);
    // Byte 6 is the first of the host id. The length is still wrong, but the host is compared
    // before it, so the status changes.
    list[6] ^= 1;
    EXPECT_EQ(status(list), KORVO_WRONG_TARGET);
    // One byte less than the header, so the host id can't be read in full and is never compared.
    list.resize(21);
    EXPECT_EQ(status(list), KORVO_MALFORMED);
}

struct PageAnswer {
    korvo_status status;
    korvo_fleet_page_result result{};
    ByteVector batch;
};

PageAnswer read(Bytes answer, std::uint64_t after = 10, std::size_t scratchSize = 131072, std::size_t capacity = 16384)
{
    ByteVector scratch(scratchSize), batch(capacity);
    const korvo_target exported = exportTarget(target);
    PageAnswer page{};
    page.status = korvo_fleet_page(answer.data(), answer.size(), reinterpret_cast<const uint8_t*>("id-7"), 4, &exported,
                                   after, scratch.data(), scratch.size(), batch.data(), batch.size(), &page.result);
    // A refused page leaves `result` as it was initialised, with length 0, so the batch comes back
    // empty.
    batch.resize(page.result.length);
    page.batch = batch;
    return page;
}

// The header takes 6 + 48 + 8 + 8 = 70 bytes, and the batch follows without a length of its own.
ByteVector binary(std::uint64_t after, std::uint64_t cursor, const ByteVector& batch, Byte pruned = 0)
{
    ByteVector page{'K', 'R', 'V', 'F', 1, pruned};
    append(page, target.bytes());
    appendBigEndian(page, after);
    appendBigEndian(page, cursor);
    append(page, batch);
    return page;
}

TEST(FleetPage, IsCheckedAgainstWhatWasAskedFor)
{
    const ByteVector batch = batchOf({11, 12});
    const PageAnswer page = read(binary(10, 12, batch));
    ASSERT_EQ(page.status, KORVO_SUCCESS);
    EXPECT_EQ(page.result.cursor, 12u);
    EXPECT_EQ(page.batch, batch);
    EXPECT_EQ(read(binary(10, 20, {}, 1)).result.pruned, 1u);

    // An empty page at the cursor that was asked for is a success, as there is nothing new.
    // Without its last byte the cursor can't be read.
    ByteVector shortPage = binary(10, 10, {});
    EXPECT_EQ(read(shortPage).status, KORVO_SUCCESS);
    shortPage.pop_back();
    // The long page is one byte over the limit of 32768.
    const struct {
        const char* fault;
        ByteVector page;
        korvo_status status;
    } cases[] = {
        {"one byte short", shortPage, KORVO_MALFORMED},
        {"another place", binary(9, 12, batch), KORVO_WRONG_TARGET},
        {"an event missing at the end", binary(10, 13, batch), KORVO_MALFORMED},
        {"an event missing inside", binary(10, 13, batchOf({11, 13})), KORVO_MALFORMED},
        {"another session's event", binary(10, 11, batchOf({11}, targetOf(1, 3, 3))), KORVO_MALFORMED},
        {"nothing, yet further", binary(10, 11, {}), KORVO_MALFORMED},
        {"pruned with events", binary(10, 12, batch, 1), KORVO_MALFORMED},
        {"pruned, yet no further", binary(10, 10, {}, 1), KORVO_MALFORMED},
        {"neither pruned nor not", binary(10, 12, batch, 2), KORVO_MALFORMED},
        {"too long", ByteVector(32769, ' '), KORVO_MALFORMED},
    };
    for (const auto& each : cases)
        EXPECT_EQ(read(each.page).status, each.status) << each.fault;
    // A binary page needs no scratch memory, so a size of 0 does no harm. The status comes from
    // the batch buffer, which is one byte too small.
    EXPECT_EQ(read(binary(10, 12, batch), 10, 0, batch.size() - 1).status, KORVO_TOO_SHORT);
}

// The member "more" is one the reader doesn't know and has to pass over. The default session is
// the text form of the target's own.
std::string answer(std::string_view members, std::string_view session = "00000002020202020202020202020202")
{
    return fmt::format(R"({{"id":"id-7","more":[1],"target":{{"host":"{}","session":"{}","incarnation":"{}"}},{}}})",
                       target.host.text(), session, target.incarnation.text(), members);
}

TEST(FleetPage, IsReadAsJsonToo)
{
    const ByteVector batch = batchOf({11, 12});
    const std::string encoded = base64Text(batch);
    // The cursor and `more` go in as raw JSON, so a case can put a number where a boolean belongs.
    const auto ok = [&](std::string_view cursor, std::string_view more, std::string_view content) {
        return answer(fmt::format(R"("ok":true,"cursor":{},"has_more":{},"batch_base64":"{}")", cursor, more, content));
    };
    const PageAnswer page = read(asBytes(ok("12", "true", encoded)));
    ASSERT_EQ(page.status, KORVO_SUCCESS);
    EXPECT_EQ(page.batch, batch);

    const PageAnswer pruned = read(asBytes(answer(R"("ok":false,"error":"HistoryPruned","reset_after":40)")));
    EXPECT_EQ(pruned.result.pruned, 1u);
    EXPECT_EQ(pruned.result.cursor, 40u);
    // No target is given here, and the cursor that comes back is the 10 that was asked with.
    const PageAnswer retired = read(asBytes(R"({"ok":false,"id":"id-7","error":"SessionNotFound"})"));
    EXPECT_EQ(retired.result.retired, 1u);
    EXPECT_EQ(retired.result.cursor, 10u);

    // 16385 bytes become 21848 characters, so the answer stays under the length limit and the
    // batch itself has to be refused.
    const std::string big = base64Text(ByteVector(16385));
    // A reply without a target is treated like one for another target, while a foreign request id
    // is malformed even if the session is reported as unknown.
    const struct {
        std::string answer;
        korvo_status status;
    } cases[] = {
        {ok("10", "false", ""), KORVO_SUCCESS},
        {ok("10", "true", ""), KORVO_MALFORMED},
        {ok("-1", "false", ""), KORVO_MALFORMED},
        {ok("12", "1", encoded), KORVO_MALFORMED},
        {ok("12", "true", big), KORVO_MALFORMED},
        {ok("12", "true", encoded.substr(1)), KORVO_MALFORMED},
        {answer(R"("ok":false,"error":"HistoryPruned","reset_after":10)"), KORVO_MALFORMED},
        {answer(R"("ok":false,"error":"StorageFailed")"), KORVO_MALFORMED},
        {answer(R"("ok":false,"error":"HistoryPruned","reset_after":40)", "00000003030303030303030303030303"),
         KORVO_WRONG_TARGET},
        {R"({"ok":false,"id":"id-8","error":"SessionNotFound"})", KORVO_MALFORMED},
        {R"({"ok":true,"id":"id-7"})", KORVO_WRONG_TARGET},
        {"KRV", KORVO_MALFORMED},
        {"", KORVO_MALFORMED},
    };
    // The text is cut to 200 characters, as the big answer would flood the log.
    for (const auto& each : cases)
        EXPECT_EQ(read(asBytes(each.answer)).status, each.status) << each.answer.substr(0, 200);
    // 64 bytes of scratch memory are too few for this reply, and that is reported as too short
    // rather than as malformed.
    EXPECT_EQ(read(asBytes(ok("12", "true", encoded)), 10, 64).status, KORVO_TOO_SHORT);
}

} // namespace
} // namespace korvo::core
