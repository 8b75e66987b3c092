/*
 * Appends two kinds of message to a buffer, heads and pages, field by field in a fixed order. The
 * checks come before the first append, so a refused call leaves the buffer as it was.
 */
#include "core/records/fleet/FleetWriter.h"

namespace korvo::core {

Outcome writeFleetHeads(ByteVector& into, const HostId& host, std::span<const FleetHead> heads)
{
    if (heads.empty() || heads.size() > maximumFleetHeads)
        return Error::BatchLimit;
    for (const FleetHead& head : heads)
        if (head.target.host != host)
            return Error::WrongHost;

    append(into, asBytes("KRVH"));
    into.push_back(1);
    // One byte holds the count less one: 1 to 128 heads become 0 to 127.
    into.push_back(static_cast<Byte>(heads.size() - 1));
    append(into, host.bytes());
    for (const FleetHead& head : heads) {
        append(into, head.target.session.bytes());
        append(into, head.target.incarnation.bytes());
        appendBigEndian(into, head.cursor);
    }
    return {};
}

Outcome writeFleetPage(ByteVector& into, const SessionTarget& target, std::uint64_t after, const FleetPage& page)
{
    if (page.batch.size() > maximumBatchSize)
        return Error::BufferTooSmall;
    append(into, asBytes("KRVF"));
    into.push_back(1);
    into.push_back(page.pruned);
    append(into, target.bytes());
    appendBigEndian(into, after);
    appendBigEndian(into, page.cursor);
    // No length goes before the batch; it takes up the rest of the message.
    append(into, page.batch);
    return {};
}

} // namespace korvo::core
