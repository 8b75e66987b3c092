/*
 * Answers requests for sessions, either page by page or for the one whose id begins with a given
 * text. listSessions refuses what it doesn't serve, checks the cursor and picks one of three ways.
 * Both page readers collect row numbers first and let readPage build the rows; if the projects'
 * files are worth waiting for, the answer is a wait instead of the page. Cursors are row numbers
 * in either direction.
 */
#include "host/view/SessionList.h"

#include "base/Text.h"
#include "core/protocol/HostRequest.h"
#include "core/protocol/SessionPages.h"
#include "database/Store.h"
#include "host/request/HostSettings.h"
#include "host/request/Requester.h"
#include "host/view/OverviewRevision.h"
#include "host/view/ReplyList.h"
#include "host/view/SessionRow.h"

namespace korvo::host {
namespace {

constexpr std::size_t longestId = 32;
constexpr std::int64_t lastNumber = std::numeric_limits<std::int64_t>::max();

// One more than a page has, to know whether it is the last.
constexpr Sql selectOldestFirst = "SELECT rowid FROM sessions WHERE rowid>? ORDER BY rowid LIMIT 129";
// The bound is inclusive, so that the first page can start at the largest number there is;
// listNewestFirst subtracts 1 for later ones.
constexpr Sql selectNewestFirst = "SELECT rowid FROM sessions WHERE rowid<=? ORDER BY rowid DESC LIMIT 129";
// Two rows are enough to tell one match from several.
constexpr Sql selectByPrefix = "SELECT id,incarnation FROM sessions WHERE id>=? AND id<? ORDER BY id LIMIT 2";

struct SessionPage {
    explicit SessionPage(const Call& call) : rows(call.arena), wait(call) {}

    ReplyList rows;
    std::optional<std::uint64_t> next; // where to go on, when others follow
    AnswerWait wait;                  // for what files of the projects say
};

// Runs the statement to its end, so that it isn't still open while the rows are built.
Result<std::vector<std::int64_t>> numbersOf(StoreStatement rows)
{
    std::vector<std::int64_t> numbers;
    while (TRY(rows.step()))
        numbers.push_back(rows.columnInteger(0));
    return numbers;
}

Result<SessionPage> readPage(const Call& call, const SessionSources& sources, const std::vector<std::int64_t>& numbers)
{
    SessionPage page(call);
    // `next` comes from what was really put in, as a page can end before the numbers run out when
    // its rows are large.
    page.next = TRY(page.rows.fill(
        numbers, [&](std::int64_t number) { return buildSessionRow(sources, number, page.wait, call.arena); }));
    return page;
}

Result<Answer> listOldestFirst(Call& call, const SessionSources& sources, std::int64_t after)
{
    const std::int64_t revision = TRY(readOverviewRevision(sources.store));
    // Has a value here, since listSessions comes this way only with a revision. 0 is accepted
    // whatever the current revision is.
    const std::uint64_t held = *call.request.overviewRevision;
    if (held != 0 && held != static_cast<std::uint64_t>(revision))
        return Error::OverviewChanged;
    const auto numbers = TRY(numbersOf(TRY(sources.store.prepare(selectOldestFirst, after))));
    SessionPage page = TRY(readPage(call, sources, numbers));
    if (page.wait.isWorthwhile())
        return Answer::wait(page.wait.until());

    const std::string host = sources.host.text();
    const std::string name = TRY(readComputerName(sources.store));
    return Reply(call)
        .members(SessionOverview<ReplyList>{.host = host,
                                            .hostName = name,
                                            .sessions = std::move(page.rows),
                                            .after = static_cast<std::uint64_t>(after),
                                            .next = page.next,
                                            .revision = static_cast<std::uint64_t>(revision)})
        .finish();
}

Result<Answer> listNewestFirst(Call& call, const SessionSources& sources, std::int64_t after)
{
    // Going on after 3 means rowid <= 2. 0 is the start, where subtracting would give -1 and find
    // nothing.
    const std::int64_t from = after == 0 ? lastNumber : after - 1;
    const auto numbers = TRY(numbersOf(TRY(sources.store.prepare(selectNewestFirst, from))));
    SessionPage page = TRY(readPage(call, sources, numbers));
    if (page.wait.isWorthwhile())
        return Answer::wait(page.wait.until());

    return Reply(call)
        .members(SessionList<ReplyList>{
            .after = static_cast<std::uint64_t>(after), .next = page.next, .sessions = std::move(page.rows)})
        .finish();
}

Result<Answer> findByPrefix(const Call& call, const SessionSources& sources, std::string_view name)
{
    std::string prefix(name);
    std::ranges::transform(prefix, prefix.begin(), lowered);
    const bool isHexadecimal = prefix.find_first_not_of("0123456789abcdef") == prefix.npos;
    if (prefix.empty() || prefix.size() > longestId || !isHexadecimal)
        return Error::InvalidTarget;

    // 'g' follows 'f' directly, so for "ab" the range from "ab" to below "abg" holds just the ids
    // that begin with it. This rests on the lower case and the check for hexadecimal digits above.
    const std::string behind = prefix + 'g';
    auto found = TRY(sources.store.prepare(selectByPrefix, prefix, behind));
    if (!TRY(found.step()))
        return Error::SessionNotFound;
    // Copied before the next step, which may invalidate the column texts.
    const CurrentSession target{sources.host.text(), std::string(found.columnText(0)),
                                std::string(found.columnText(1))};
    if (TRY(found.step()))
        return Error::AmbiguousSession;
    return Reply(call).member("target", target).finish();
}

} // namespace

Result<Answer> listSessions(Call& call, const SessionSources& sources)
{
    const HostRequest& request = call.request;
    if (call.requester.agent || request.fleetOrigin)
        return refuseUnbuilt(call);
    // Checked before the cast, which would turn larger values negative.
    if (request.after > std::uint64_t{lastNumber})
        return Error::InvalidCursor;
    const auto after = static_cast<std::int64_t>(request.after);
    // A revision takes precedence: a name given along with it isn't looked at.
    if (request.overviewRevision)
        return listOldestFirst(call, sources, after);
    if (!request.name)
        return listNewestFirst(call, sources, after);
    if (after != 0)
        return Error::InvalidCursor;
    return findByPrefix(call, sources, *request.name);
}

Error refuseUnbuilt(Call& call)
{
    call.detail.method = methodName(call.request.op);
    return Error::UnknownOperation;
}

} // namespace korvo::host
