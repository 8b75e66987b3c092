/*
 * Builds the reply about a session's activity from its stored rows, each of which holds a JSON
 * array of records or, for a terminal, a piece of output. Without a paged view, `listLatest`
 * gathers single records into a `ReplyList` until it is full. For the views "history" and "tools",
 * `pageBack` writes whole rows straight into the reply and ends with `next_before`, which the
 * client sends back as `before` to go on. Records are passed on as they are stored; only "tools"
 * looks into them, to choose some and to add decisions.
 */
#include "host/view/SessionActivityReply.h"

#include "core/protocol/HostRequest.h"
#include "core/records/provider/RecordWords.h"
#include "database/Store.h"
#include "host/session/SessionTargets.h"
#include "host/view/ReplyList.h"
#include "host/view/SessionTexts.h"

namespace korvo::host {
namespace {

constexpr Sql selectLatest =
    "SELECT data FROM provider_records WHERE session=? AND incarnation=? ORDER BY last_sequence DESC LIMIT 32";
// `before` itself is excluded, so a page that starts from the last one's `next_before` repeats no
// row.
constexpr Sql selectRecords =
    "SELECT last_sequence,data FROM provider_records WHERE session=? AND incarnation=? AND last_sequence<? ORDER BY "
    "last_sequence DESC LIMIT ?";
constexpr Sql selectOutput =
    "SELECT sequence,data FROM events WHERE session=? AND incarnation=? AND sequence<? AND kind='terminal' ORDER BY "
    "sequence DESC LIMIT ?";
constexpr Sql selectProvider = "SELECT provider FROM sessions WHERE id=?";
constexpr Sql selectDecision =
    "SELECT state,decision FROM provider_requests WHERE session=? AND incarnation=? AND id=?";

// In bytes of stored data: the largest row that the latest records are taken from, and how much of
// it a page reads before it ends.
constexpr std::size_t largestListed = 1'048'576;
constexpr std::size_t readForPage = 524'288;
constexpr std::uint16_t usualLimit = 32;
constexpr std::uint16_t highestLimit = 100;

struct Run {
    CurrentSession target;
    Store& store;
};

// The records of one stored row, each as it stands there.
Result<std::vector<std::string_view>> recordsIn(std::string_view data, Arena& arena)
{
    // Slices of `data`, not copies: they are good only as long as the row's text is. Numbers and
    // the order of members stay as they were written.
    std::vector<std::string_view> records;
    json::Reader reader(data, arena);
    TRY(reader.beginArray());
    while (TRY(reader.nextElement()))
        records.push_back(TRY(reader.skip()));
    TRY(reader.finish());
    return records;
}

Outcome addLatest(ReplyList& activity, const Run& run, Arena& arena)
{
    auto row = TRY(run.store.prepare(selectLatest, run.target.session, run.target.incarnation));
    // Rows come newest first, but the records within one stand oldest first, hence the reversal. A
    // row above the limit ends the list instead of being skipped, so the list has no gap.
    while (TRY(row.step()) && row.columnText(0).size() <= largestListed)
        for (const std::string_view record : TRY(recordsIn(row.columnText(0), arena)) | std::views::reverse)
            if (!TRY(activity.add(json::Raw{record})))
                return {};
    return {};
}

Result<Answer> listLatest(const Call& call, const Run& run)
{
    ReplyList activity(call.arena);
    TRY(addLatest(activity, run, call.arena));
    return Reply(call).member("target", run.target).member("activity", activity).finish();
}

// What of a record tells whether the view "tools" shows it, as it does every approval.
struct RecordHead {
    ProviderRecordKind kind{};
    std::optional<RequestOutcome> outcome;
    OptionalText request;
};

constexpr auto members(Record<RecordHead>)
{
    return record(required("kind", &RecordHead::kind), optional("outcome", &RecordHead::outcome),
                  optional("request_id", &RecordHead::request));
}

bool isOfTools(const RecordHead& head)
{
    switch (head.kind) {
    case ProviderRecordKind::ApprovalCancelled:
    case ProviderRecordKind::ToolCall:
    case ProviderRecordKind::ToolResult:
    case ProviderRecordKind::FileEdit:
    case ProviderRecordKind::Command: return true;
    case ProviderRecordKind::Control:
        // Other outcomes of a control record, and a missing one, decided nothing and stay out.
        return head.outcome == RequestOutcome::Approved || head.outcome == RequestOutcome::Denied;
    default: return false;
    }
}

// An approval is shown with what became of it: two members more at its end.
Result<std::string_view> withDecision(std::string_view record, const RecordHead& head, const Run& run, Arena& arena)
{
    const std::string_view request = head.request.value_or("");
    auto row = TRY(run.store.prepare(selectDecision, run.target.session, run.target.incarnation, request));
    // Without a stored request there is no decision to tell, and the approval is shown as it is.
    if (!TRY(row.step()))
        return record;
    std::string members;
    json::Writer writer(members);
    writer.beginObject().member("decision_state", row.columnText(0)).member("decision", row.columnText(1)).endObject();
    TRY(writer.finish());
    // Joins two objects as text: {"kind":"approval"} and
    // {"decision_state":"answered","decision":"approved"} lose the brace between them and get a
    // comma. That needs a record with at least one member, which the required `kind` ensures. The
    // copy in the arena outlives the formatted string.
    return arena.copy(fmt::format("{},{}", record.substr(0, record.rfind('}')), std::string_view(members).substr(1)));
}

Outcome writeRecords(json::Writer& writer, std::string_view data, bool onlyTools, const Run& run, Arena& arena)
{
    writer.beginArray();
    for (const std::string_view record : TRY(recordsIn(data, arena))) {
        if (!onlyTools) {
            writer.raw(record);
            continue;
        }
        // `RecordHead` names three members of many, so unknown ones must be accepted or nearly any
        // record would fail here.
        const auto head = TRY(json::read<RecordHead>(
            record, arena, {.accept = Accept::UnknownMembers | Accept::EnumerationNumbers | Accept::BytesAsText}));
        if (head.kind == ProviderRecordKind::Approval)
            writer.raw(TRY(withDecision(record, head, run, arena)));
        else if (isOfTools(head))
            writer.raw(record);
    }
    writer.endArray();
    return {};
}

Result<bool> isTerminal(const Run& run)
{
    auto row = TRY(run.store.prepare(selectProvider, run.target.session));
    // A session without a row counts as no terminal.
    return TRY(row.step()) && row.columnText(0) == nameOf(AgentKind::Terminal);
}

struct PageWish {
    std::int64_t before = 0;
    std::size_t limit = 0;
    bool onlyTools = false;
};

Result<PageWish> pageWish(const HostRequest& request)
{
    // Without `before` the page starts at the newest row, as every number but the very highest
    // lies below this one.
    const std::int64_t before = request.before.value_or(std::numeric_limits<std::int64_t>::max());
    const std::uint16_t limit = request.limit.value_or(usualLimit);
    if (before < 1 || limit < 1 || limit > highestLimit)
        return Error::InvalidCursor;
    return PageWish{before, limit, request.view == ReadView::Tools};
}

// What there is to page through, newest first: the number of each row and its data.
Result<StoreStatement> selectRows(const Run& run, const PageWish& wish, bool isOutput)
{
    // The extra row is never written. Its arrival tells that older ones follow: for a limit of 32,
    // 33 are asked for.
    const std::int64_t oneMore = static_cast<std::int64_t>(wish.limit) + 1;
    return run.store.prepare(isOutput ? selectOutput : selectRecords, run.target.session, run.target.incarnation,
                             wish.before, oneMore);
}

// The number of the last row on the page, when older ones follow. However large a row is, a page has room for one: else
// nobody would ever get past it.
Result<std::optional<std::int64_t>> writePage(json::Writer& writer, const Run& run, const PageWish& wish, bool isOutput,
                                              Arena& arena)
{
    auto row = TRY(selectRows(run, wish, isOutput));
    std::optional<std::int64_t> last;
    std::size_t size = 0;
    for (std::size_t count = 0; TRY(row.step()); ++count) {
        const std::string_view data = row.columnText(1);
        size += data.size();
        // `last` is empty for the first row, which is therefore written at any size. After a row
        // of 2,000,000 bytes the next one ends the page, and the first one's number is returned.
        if (count == wish.limit || (last && size > readForPage))
            return last;
        last = row.columnInteger(0);
        writer.beginObject().member("sequence", *last);
        if (isOutput)
            writer.member("kind", "terminal").member("data", data);
        else
            TRY(writeRecords(writer.key("events"), data, wish.onlyTools, run, arena));
        writer.endObject();
    }
    return std::nullopt;
}

Result<Answer> pageBack(const Call& call, const Run& run, const PageWish& wish)
{
    const bool isOutput = TRY(isTerminal(run));
    Reply reply(call);
    // The reply's own writer: the rows go directly into it, and `next_before` can only follow once
    // the array is closed, as it is known no sooner.
    json::Writer& writer = reply.member("target", run.target).writer();
    writer.key("page").beginArray();
    std::optional<std::int64_t> next;
    // A terminal has no tool records, so its page for "tools" stays empty and nothing follows.
    if (!isOutput || !wish.onlyTools)
        next = TRY(writePage(writer, run, wish, isOutput, call.arena));
    writer.endArray();
    if (next)
        reply.member("next_before", *next);
    return reply.finish();
}

} // namespace

Result<Answer> replySessionActivity(Call& call, Store& store, const HostId& host)
{
    const auto view = call.request.view;
    const bool isPaged = view == ReadView::History || view == ReadView::Tools;
    // Checked before the target is looked up, so a bad limit or cursor is reported first. The
    // other views ignore both.
    const PageWish wish = isPaged ? TRY(pageWish(call.request)) : PageWish();
    const core::SessionTarget target = TRY(checkSessionTarget(call, store, host));
    const Run run{textsOf(target), store};
    if (isPaged)
        return pageBack(call, run, wish);
    if (view == ReadView::Changes)
        return Error::WorkspaceBaseUnknown;
    return listLatest(call, run);
}

} // namespace korvo::host
