/*
 * Keeps one row for each host and attention number, with the dismissal as JSON in it. `reserve`
 * claims the number for a command before the host has confirmed, and `confirm` later sets the flag
 * on that same row. Both look up and write within one transaction, so no other writer comes
 * between. What is read goes through `readDismissal`, which turns the stored form back and checks
 * it against the host that was asked for.
 */
#include "client/store/AttentionDismissals.h"

#include "client/store/StoredForms.h"

namespace korvo {
namespace {

constexpr std::size_t largestNotice = 64 * 1024;

constexpr Sql selectOne = "SELECT record FROM overview_dismissals WHERE host=? AND attention=?";
// Pages are counted in rows: offset 256 gives the second one. A dismissal added in between shifts
// them.
constexpr Sql selectSome = "SELECT record FROM overview_dismissals WHERE host=? ORDER BY attention DESC "
                           "LIMIT 256 OFFSET ?";
constexpr Sql countAll = "SELECT COUNT(*) FROM overview_dismissals WHERE host=?";
// The update is for `confirm`; `reserve` writes when there is no row yet.
constexpr Sql write = "INSERT INTO overview_dismissals(host,attention,record) VALUES(?,?,?) "
                      "ON CONFLICT(host,attention) DO UPDATE SET record=excluded.record";

struct StoredDismissal {
    StoredTarget target;
    std::uint64_t attention = 0;
    std::string command;
    std::optional<Base64Data> notice;
    bool confirmed = false;
};

// Rows already stored carry these names, so changing one makes them unreadable. Just the notice
// may be missing.
constexpr auto members(Record<StoredDismissal>)
{
    return record(required("target", &StoredDismissal::target), required("attentionID", &StoredDismissal::attention),
                  required("commandID", &StoredDismissal::command), optional("notice", &StoredDismissal::notice),
                  required("confirmed", &StoredDismissal::confirmed));
}

Result<AttentionDismissal> readDismissal(std::string_view text, const HostId& host)
{
    Arena arena;
    // Members that this code doesn't know are passed over instead of failing the row.
    StoredDismissal form = TRY(json::read<StoredDismissal>(text, arena, {.accept = Accept::UnknownMembers}));
    AttentionDismissal dismissal{.target = form.target.target(),
                                 .attention = form.attention,
                                 .command = TRY(Uuid::read(form.command)),
                                 .notice = std::nullopt,
                                 .confirmed = form.confirmed};
    if (form.notice)
        dismissal.notice = std::move(form.notice->bytes);
    // The host stands in the column and again in the record; a row where they differ is not given
    // out.
    return dismissal.target.host == host ? Result<AttentionDismissal>(std::move(dismissal)) : Error::InvalidStoredItem;
}

Result<std::optional<AttentionDismissal>> findOne(Store& store, const HostId& host, std::uint64_t attention)
{
    // The same cast as in `save`, so a number is looked up under the value it was stored as.
    auto row = TRY(store.prepare(selectOne, host.bytes(), static_cast<std::int64_t>(attention)));
    if (!TRY(row.step()))
        return std::nullopt;
    return TRY(readDismissal(asText(row.columnBlob(0)), host));
}

Outcome save(Store& store, const AttentionDismissal& dismissal)
{
    const StoredDismissal form{
        .target = StoredTarget::from(dismissal.target),
        .attention = dismissal.attention,
        .command = dismissal.command.upperText(),
        .notice = dismissal.notice ? std::optional(Base64Data{*dismissal.notice}) : std::nullopt,
        .confirmed = dismissal.confirmed,
    };
    const std::string record = TRY(json::toText(form));
    TRY(store.execute(write, dismissal.target.host.bytes(), static_cast<std::int64_t>(dismissal.attention),
                      asBytes(record)));
    return {};
}

} // namespace

// The first command for a number holds. If A reserved number 7 and B comes for the same session, B
// gets A's dismissal back and can tell by the command that it came second.
Task<AttentionDismissal> AttentionDismissals::reserve(AttentionDismissal dismissal)
{
    // Whatever the caller says, just `confirm` may set this.
    dismissal.confirmed = false;
    // Ends the task with the error before anything reaches the database. A notice of exactly
    // 65,536 bytes still passes.
    if (dismissal.attention == 0 || (dismissal.notice && dismissal.notice->size() > largestNotice))
        co_await Result<void>(Error::InvalidArgument);
    co_return co_await database_.write([dismissal = std::move(dismissal)](Store& store) -> Result<AttentionDismissal> {
        if (const auto earlier = TRY(findOne(store, dismissal.target.host, dismissal.attention)))
            return earlier->target == dismissal.target ? Result<AttentionDismissal>(*earlier) : Error::WrongHost;
        TRY(save(store, dismissal));
        return dismissal;
    });
}

Task<> AttentionDismissals::confirm(AttentionDismissal dismissal)
{
    return database_.write([dismissal = std::move(dismissal)](Store& store) -> Outcome {
        auto reserved = TRY(findOne(store, dismissal.target.host, dismissal.attention));
        // Number, command and session must all be those of the reservation, so a command that came
        // second can't confirm the first one's.
        if (!reserved || reserved->command != dismissal.command || reserved->target != dismissal.target)
            return Error::WrongHost;
        // The stored dismissal is written back with this one change; a notice in the argument is
        // ignored. Confirming twice does no harm.
        reserved->confirmed = true;
        return save(store, *reserved);
    });
}

Task<std::optional<AttentionDismissal>> AttentionDismissals::find(HostId host, std::uint64_t attention)
{
    return database_.read([=](Store& store) { return findOne(store, host, attention); });
}

Task<std::vector<AttentionDismissal>> AttentionDismissals::list(HostId host, std::uint64_t offset)
{
    return database_.read([=](Store& store) -> Result<std::vector<AttentionDismissal>> {
        // The cast below would make it negative, and SQLite takes a negative offset for 0: the
        // first page instead of an error.
        if (offset > INT64_MAX)
            return Error::InvalidArgument;
        std::vector<AttentionDismissal> dismissals;
        auto rows = TRY(store.prepare(selectSome, host.bytes(), static_cast<std::int64_t>(offset)));
        // One row that can't be read fails the whole page.
        while (TRY(rows.step()))
            dismissals.push_back(TRY(readDismissal(asText(rows.columnBlob(0)), host)));
        return dismissals;
    });
}

// Counts reserved ones too, not just those that were confirmed.
Task<std::uint64_t> AttentionDismissals::count(HostId host)
{
    return database_.read([=](Store& store) -> Result<std::uint64_t> {
        return static_cast<std::uint64_t>(TRY(store.queryInteger(countAll, host.bytes())));
    });
}

} // namespace korvo
