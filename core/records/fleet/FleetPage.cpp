/*
 * Decodes the answers of hosts and holds them against what was asked. A list of heads has one
 * binary form; a page is either binary, known by its first four bytes, or a JSON reply that
 * reports success or failure. Pages with events, empty pages and pruned ones all pass through
 * checked() before they are returned, while a retired session skips it. TRY returns at the first
 * error, so the order of the steps decides which error an answer with several faults gets.
 */
#include "core/records/fleet/FleetPage.h"

#include "base/JsonValue.h"
#include "base/Text.h"
#include "core/MemberReaders.h"

#include <algorithm>

namespace korvo::core {
namespace {

constexpr std::size_t maximumAnswer = 32768;
constexpr std::string_view pageMagic = "KRVF";

template <class Id>
Result<Id> readId(ByteReader& reader)
{
    return Id::from(TRY(reader.bytes(sizeof(Id))));
}

// The page's events are the ones that were asked for, without a hole, up to its cursor.
Result<FleetPage> checked(const FleetPage& page, const SessionTarget& target, std::uint64_t after)
{
    // A pruned page has to move the reader on: after 10 a cursor of 20 is accepted, a cursor of 10
    // is not.
    if (page.pruned)
        return page.batch.empty() && after < page.cursor ? Result<FleetPage>(page) : Error::Malformed;

    // After 10, the events 11 and 12 bring `reached` to 12, which has to be the cursor. With 11
    // and 13 the second comparison is 13 against 12 and fails. An empty page passes if its cursor
    // equals `after`.
    std::uint64_t reached = after;
    if (!page.batch.empty()) {
        std::array<SessionEvent, maximumBatchEvents> room;
        const auto events = readEventBatch(page.batch, room);
        if (!events)
            return Error::Malformed;
        for (const SessionEvent& event : *events)
            if (event.target != target || event.sequence != ++reached)
                return Error::Malformed;
    }
    return reached == page.cursor ? Result<FleetPage>(page) : Error::Malformed;
}

Result<FleetPage> readBinaryPage(Bytes answer, const SessionTarget& target, std::uint64_t after)
{
    ByteReader reader(answer);
    // The caller has already compared these bytes, so they are just skipped.
    TRY(reader.bytes(pageMagic.size()));
    const Byte version = TRY(reader.bigEndian<Byte>());
    const Byte pruned = TRY(reader.bigEndian<Byte>());
    const SessionTarget described = TRY(SessionTarget::read(reader));
    const auto from = TRY(reader.bigEndian<std::uint64_t>());
    const auto cursor = TRY(reader.bigEndian<std::uint64_t>());
    if (version != 1 || pruned > 1)
        return Error::Malformed;
    // A page that starts from another cursor answers another question, so it counts as a wrong
    // target too.
    if (described != target || from != after)
        return Error::WrongTarget;
    // The batch is a view into the answer, which has to outlive the page. No scratch memory is
    // used.
    return checked({.batch = reader.rest(), .cursor = cursor, .pruned = pruned == 1}, target, after);
}

bool namesTarget(const json::Value& answer, const SessionTarget& target)
{
    const json::Value* const member = answer.find("target");
    return member != nullptr && readTargetMember(*member) == target;
}

Result<std::uint64_t> readCursor(const json::Value& answer, std::string_view name)
{
    const json::Value* const member = answer.find(name);
    const auto cursor = member != nullptr ? member->integer() : std::nullopt;
    // Refused before the cast, which would turn -1 into the largest number.
    if (!cursor || *cursor < 0)
        return Error::Malformed;
    return static_cast<std::uint64_t>(*cursor);
}

Result<FleetPage> readSuccess(const json::Value& answer, const SessionTarget& target, std::uint64_t after, Arena& arena)
{
    if (!namesTarget(answer, target))
        return Error::WrongTarget;
    FleetPage page;
    page.cursor = TRY(readCursor(answer, "cursor"));
    const auto hasMore = TRY(requiredMember(answer, "has_more")).boolean();
    const std::string_view encoded = TRY(requiredStringMember(answer, "batch_base64"));
    // Four characters give at most three bytes, so 8 characters need room for 6, or for fewer when
    // they end in padding.
    const std::size_t room = encoded.size() / 4 * 3;
    Byte* const batch = arena.tryArray<Byte>(room);
    if (batch == nullptr)
        return Error::OutOfMemory;
    page.batch = TRY(readBase64(encoded, {batch, room}));
    // More events with none in this page would have the client ask for the same place again.
    if (!hasMore || (*hasMore && page.batch.empty()))
        return Error::Malformed;
    return checked(page, target, after);
}

Result<FleetPage> readFailure(const json::Value& answer, const SessionTarget& target, std::uint64_t after)
{
    const std::string_view error = TRY(requiredStringMember(answer, "error"));
    // This reply is accepted without a target. Its cursor stays at `after`, so it moves nothing
    // on.
    if (error == errorName(Error::WrongTarget) || error == errorName(Error::SessionNotFound))
        return FleetPage{.cursor = after, .retired = true};
    if (!namesTarget(answer, target))
        return Error::WrongTarget;
    if (error != errorName(Error::HistoryPruned))
        return Error::Malformed;
    return checked({.cursor = TRY(readCursor(answer, "reset_after")), .pruned = true}, target, after);
}

} // namespace

Result<std::size_t> readFleetHeads(Bytes list, const HostId& host, std::span<FleetHead> into)
{
    constexpr std::size_t headSize = sizeof(SessionId) + sizeof(IncarnationId) + sizeof(std::uint64_t);
    ByteReader reader(list);
    const Bytes magic = TRY(reader.bytes(4));
    const Byte version = TRY(reader.bigEndian<Byte>());
    // The byte holds the count less one: 0 means one head, 127 means 128, and 255 gives 256, which
    // is too many. An empty list can't be expressed.
    const std::size_t count = TRY(reader.bigEndian<Byte>()) + std::size_t{1};
    const auto listed = TRY(readId<HostId>(reader));
    if (asText(magic) != "KRVH" || version != 1 || count > maximumFleetHeads)
        return Error::Malformed;
    if (listed != host)
        return Error::WrongHost;
    // With 40 bytes for each head the rest has to match exactly, so bytes at the end are refused
    // as well.
    if (reader.rest().size() != count * headSize)
        return Error::Malformed;

    std::array<FleetHead, maximumFleetHeads> room;
    const std::span heads = std::span(room).first(count);
    for (FleetHead& head : heads) {
        head.target = {host, TRY(readId<SessionId>(reader)), TRY(readId<IncarnationId>(reader))};
        head.cursor = TRY(reader.bigEndian<std::uint64_t>());
        // A session may appear once, even under another incarnation. Comparing each head with
        // those before it takes at most 8128 steps for 128 heads.
        const auto isSame = [&](const FleetHead& other) { return other.target.session == head.target.session; };
        if (std::any_of(heads.data(), &head, isSame))
            return Error::Malformed;
    }
    // Checked last, so a faulty list is `Malformed` even where the room is too small. Until here
    // `into` is untouched.
    if (count > into.size())
        return Error::BufferTooSmall;
    std::ranges::copy(heads, into.begin());
    return count;
}

Result<FleetPage> readFleetPage(Bytes answer, std::string_view request, const SessionTarget& target,
                                std::uint64_t after, MutableBytes scratch)
{
    if (answer.size() > maximumAnswer)
        return Error::Malformed;
    if (asText(answer).starts_with(pageMagic))
        return readBinaryPage(answer, target, after);

    // The parsed values and the decoded batch share the scratch memory, so the page is valid as
    // long as the caller keeps that.
    Arena arena(scratch);
    const json::Value reply = TRY(json::parse(asText(answer), arena));
    const auto ok = TRY(requiredMember(reply, "ok")).boolean();
    if (TRY(requiredStringMember(reply, "id")) != request || !ok)
        return Error::Malformed;
    return *ok ? readSuccess(reply, target, after, arena) : readFailure(reply, target, after);
}

} // namespace korvo::core
