/*
 * Turns the labels and entries of history items into the JSON text that their rows keep, and back.
 * The Stored structs are the written forms, and their members() functions fix the names in the
 * text. Writing copies a value into its form and prints it; reading parses the form, checks it and
 * builds the value from it. Reads skip members they do not know, but numbers outside an enum's
 * range and an entry of another session are refused.
 */
#include "client/store/history/HistoryRecords.h"

#include "client/store/StoredForms.h"

namespace korvo {
namespace {

struct StoredEntry {
    StoredTarget target;
    Base64<core::ItemId> id;
    StoredPosition first;
    StoredPosition revision;
    StoredPosition epoch;
    std::uint64_t textBytes = 0;
    bool pending = false;
    bool incomplete = false;
};

// The quoted names are what saved rows hold. A renamed required member would make existing rows
// unreadable, because the old name is then skipped as unknown and the new one is missing.
constexpr auto members(Record<StoredEntry>)
{
    return record(required("target", &StoredEntry::target), required("id", &StoredEntry::id),
                  required("first", &StoredEntry::first), required("revision", &StoredEntry::revision),
                  required("epoch", &StoredEntry::epoch), required("textBytes", &StoredEntry::textBytes),
                  required("pending", &StoredEntry::pending), required("incomplete", &StoredEntry::incomplete));
}

struct StoredNotice {
    std::uint32_t reason = 0;
    std::uint32_t recovery = 0;
    std::optional<double> resetsAt; // seconds since 2001
    std::optional<double> retryAt;
};

constexpr auto members(Record<StoredNotice>)
{
    return record(required("reason", &StoredNotice::reason), required("recovery", &StoredNotice::recovery),
                  optional("resetsAt", &StoredNotice::resetsAt), optional("retryAt", &StoredNotice::retryAt));
}

struct StoredLabels {
    AgentKind provider{};
    // Kept as a plain number, so readLabels() has to check its range before it becomes a
    // ProviderRecordKind again.
    std::uint32_t kind = 0;
    std::optional<MessageRole> role;
    std::optional<TurnPhase> phase;
    std::optional<ToolStatus> toolStatus;
    std::optional<StoredNotice> notice;
};

// The notice goes by the name providerNotice in the text. A renamed optional member would not fail
// the read; it would just come back absent.
constexpr auto members(Record<StoredLabels>)
{
    return record(required("provider", &StoredLabels::provider), required("kind", &StoredLabels::kind),
                  optional("role", &StoredLabels::role), optional("phase", &StoredLabels::phase),
                  optional("toolStatus", &StoredLabels::toolStatus), optional("providerNotice", &StoredLabels::notice));
}

constexpr double secondsTo2001 = 978'307'200;

// Moves a time from milliseconds since 1970 to seconds since 2001: 978307201500 becomes
// 978307201.5 - 978307200 = 1.5. No time stays no time.
std::optional<double> storedTime(std::optional<std::int64_t> milliseconds)
{
    return milliseconds ? std::optional(static_cast<double>(*milliseconds) / 1000 - secondsTo2001) : std::nullopt;
}

std::optional<std::int64_t> timeOf(std::optional<double> stored)
{
    constexpr double furthest = 1e12;
    // Written as a negated less-than so that NaN, which fails such a comparison, is dropped too.
    // The bound keeps the result near 1e15 at the utmost, well within what llround can return.
    if (!stored || !(std::abs(*stored) < furthest))
        return std::nullopt;
    return std::llround((*stored + secondsTo2001) * 1000);
}

constexpr json::ReadOptions lenient{.accept = Accept::UnknownMembers};

} // namespace

HistoryLabels labelsOf(const core::ItemValue& value)
{
    return {.provider = value.provider,
            .kind = value.kind,
            .role = value.role,
            .phase = core::shownPhase(value.phase),
            .toolStatus = value.toolStatus,
            .notice = core::shownNotice(value)};
}

std::string labelsText(const HistoryLabels& labels)
{
    StoredLabels form{.provider = labels.provider,
                      .kind = static_cast<std::uint32_t>(labels.kind),
                      .role = labels.role,
                      .phase = labels.phase,
                      .toolStatus = labels.toolStatus,
                      .notice = std::nullopt};
    if (const auto& notice = labels.notice)
        form.notice = StoredNotice{.reason = static_cast<std::uint32_t>(notice->reason),
                                   .recovery = static_cast<std::uint32_t>(notice->recovery),
                                   .resetsAt = storedTime(notice->resetsAt),
                                   .retryAt = storedTime(notice->retryAt)};
    return json::toText(form).value();
}

Result<HistoryLabels> readLabels(std::string_view text)
{
    Arena arena;
    const StoredLabels form = TRY(json::read<StoredLabels>(text, arena, lenient));
    // Checked before the cast below, with Control as the highest kind that is taken; a kind
    // numbered above it is refused until this bound moves.
    if (form.kind > static_cast<std::uint32_t>(ProviderRecordKind::Control))
        return Error::InvalidStoredItem;
    HistoryLabels labels{.provider = form.provider,
                         .kind = static_cast<ProviderRecordKind>(form.kind),
                         .role = form.role,
                         .phase = form.phase,
                         .toolStatus = form.toolStatus,
                         .notice = std::nullopt};
    if (const auto& notice = form.notice) {
        // An unknown reason or recovery fails the whole read, while a time out of range is merely
        // left out by timeOf().
        if (notice->reason > static_cast<std::uint32_t>(ProviderLimitReason::ProviderError) ||
            notice->recovery > static_cast<std::uint32_t>(NoticeRecovery::Warning))
            return Error::InvalidStoredItem;
        labels.notice = core::ItemNotice{.reason = static_cast<ProviderLimitReason>(notice->reason),
                                         .recovery = static_cast<NoticeRecovery>(notice->recovery),
                                         .resetsAt = timeOf(notice->resetsAt),
                                         .retryAt = timeOf(notice->retryAt)};
    }
    return labels;
}

std::string entryText(const core::HistoryEntry& entry)
{
    const StoredEntry form{
        .target = StoredTarget::from(entry.target),
        .id = {entry.id},
        .first = StoredPosition::from(entry.first),
        .revision = StoredPosition::from(entry.revision),
        .epoch = StoredPosition::from(entry.epoch),
        .textBytes = entry.textBytes,
        .pending = entry.pending,
        .incomplete = entry.incomplete,
    };
    return json::toText(form).value();
}

Result<core::HistoryEntry> readEntry(std::string_view text, const core::SessionTarget& target)
{
    Arena arena;
    // Whatever goes wrong in the parse becomes InvalidStoredItem, unlike in readLabels(), which
    // hands on the parser's own error.
    const auto form = json::read<StoredEntry>(text, arena, lenient);
    if (!form)
        return Error::InvalidStoredItem;
    const core::HistoryEntry entry{
        .target = form->target.target(),
        .id = form->id.id,
        .first = form->first.position(),
        .revision = form->revision.position(),
        .epoch = form->epoch.position(),
        .textBytes = form->textBytes,
        .pending = form->pending,
        .incomplete = form->incomplete,
    };
    // The text names its own session, so a row that ended up under another target is refused here
    // instead of being shown there.
    return entry.target == target ? Result<core::HistoryEntry>(entry) : Error::InvalidStoredItem;
}

} // namespace korvo
