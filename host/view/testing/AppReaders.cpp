/*
 * Reads replies with the protocol's own records and checks, and puts what is wrong into words for
 * a test to show. An empty text means that the reply is good.
 */
#include "host/view/testing/AppReaders.h"

#include "core/protocol/ReplyHead.h"
#include "host/view/testing/Reading.h"

namespace korvo::host::testing {
namespace {

// Parses first and checks second: a text that can't be read as the record keeps the fault of the
// reading, and checkReply sees only whole records. That check holds the reply against what was
// asked, such as the session or the page.
template <class Record, class Asked>
std::string faultOf(std::string_view text, const Asked& asked)
{
    Reading reading(text);
    if (const auto record = reading.read<Record>())
        reading.expect(checkReply(*record, asked).has_value(), "it doesn't fit together, or not to what was asked");
    return reading.fault();
}

} // namespace

std::string faultOfReply(std::string_view text)
{
    Reading reading(text);
    reading.read<ReplyHead>();
    return reading.fault();
}

std::string faultOfStatus(std::string_view text, const core::SessionTarget& asked)
{
    // A first pass over the bare JSON, so that such a text is told apart from one whose members
    // are wrong.
    Arena arena;
    if (!readJsonObject(text, arena))
        return "too long, too deep, or a name twice";
    return faultOf<StatusView>(text, asked);
}

std::string faultOfSessionList(std::string_view text, const AskedPage& asked)
{
    return faultOf<SessionList<>>(text, asked);
}

std::string faultOfSessionOverview(std::string_view text, const AskedPage& asked)
{
    return faultOf<SessionOverview<>>(text, asked);
}

std::string faultOfAttentionOverview(std::string_view text, const AskedPage& asked)
{
    return faultOf<AttentionOverview<>>(text, asked);
}

std::string faultOfAttentionPage(std::string_view text, const AskedPage& asked)
{
    return faultOf<AttentionPage>(text, asked);
}

std::string faultOfClearedPage(std::string_view text, std::uint64_t since)
{
    return faultOf<ClearedList>(text, since);
}

std::string faultOfBootstrap(std::string_view text, const HostId& host)
{
    Reading reading(text);
    const auto reply = reading.read<AttentionFollowed<>>();
    if (!reply)
        return reading.fault();
    // The list may be missing from the record, but here that is a fault as well.
    const bool isGood = reply->bootstrap && checkReply(*reply->bootstrap, {.host = host});
    return isGood ? "" : "no list of sessions that the app takes";
}

} // namespace korvo::host::testing
