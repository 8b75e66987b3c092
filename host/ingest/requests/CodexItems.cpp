/*
 * Completes Codex approvals, which name an item by its ids, with the content of that item, so that
 * a person can see what is to be approved. `keepCodexItem` stores items as they come;
 * `reviewCodexApproval` later finds the matching one and adds it to the approval as `korvoReview`,
 * with a verdict on whether it's complete. The two meet through the key that `codexItemKey` makes
 * of session, run, item and turn. When a file edit comes again with other content, pending
 * approvals that showed the earlier one lose their verdict.
 */
#include "host/ingest/requests/CodexItems.h"

#include "base/Hash.h"
#include "base/JsonRecord.h"
#include "core/records/provider/ItemIdentity.h"
#include "host/ingest/requests/RecordDigests.h"
#include "host/ingest/requests/RequestInput.h"
#include "host/ingest/requests/RequestRecords.h"
#include "host/provider/AgentRequests.h"
#include "host/store/Meta.h"

#include <ranges>

namespace korvo::host {

// What is kept of one item. With `truncated` set the data is cut or null, and `findKept` won't use
// it.
struct KeptItem {
    bool truncated = false;
    json::Raw data;
};

constexpr auto members(Record<KeptItem>)
{
    return record(required("truncated", &KeptItem::truncated), required("data", &KeptItem::data));
}

namespace {

constexpr std::size_t longestItem = 524'288;
constexpr std::size_t longestRecords = 1'048'576;
constexpr std::string_view reviewMember = "korvoReview";

constexpr std::string_view complete = "Review the complete action before approving it once.";
constexpr std::string_view incomplete =
    "The provider did not supply enough matching action details to approve safely. Deny this request or inspect it on "
    "the host.";
constexpr std::string_view outdated =
    "The proposed file changes updated after this approval was requested. Deny this request or inspect it on the host.";

constexpr Sql selectApprovals =
    "SELECT id,input FROM provider_requests INDEXED BY tool_denials WHERE session=? AND incarnation=? AND "
    "state='pending' AND kind='approval' ORDER BY rowid LIMIT 16";
// Input and `approvable` change together, so that the row doesn't contradict its own review. The
// state is asked for again, so a request that is no longer pending isn't touched.
constexpr Sql withdrawReview = "UPDATE provider_requests SET input=?,approvable=0 WHERE session=? AND incarnation=? "
                               "AND id=? AND state='pending'";
constexpr Sql selectRecords = "SELECT data FROM provider_records WHERE session=? AND incarnation=? ORDER BY "
                              "last_sequence DESC LIMIT 32";

bool isFileChange(const ProviderRecord& approval)
{
    // Here anything with another name is treated as the approval of a command.
    return approval.name == "fileChange";
}

// `reason` is only a view, so the constant or arena behind it must outlive the review.
struct Review {
    bool complete;
    std::optional<json::Value> item;
    std::string_view reason;
};

// The approval's data with this review in place of any earlier one.
Result<std::string> withReview(const json::Value& data, const Review& review)
{
    std::string text;
    json::Writer writer(text);
    writer.beginObject();
    // A `korvoReview` already in the data is left out, whoever wrote it, so the result has exactly
    // the one added below. `data` must be an object.
    for (const json::Member& member : data.members())
        if (member.name != reviewMember)
            writer.key(member.name).value(member.value);
    writer.key(reviewMember).beginObject().member("complete", review.complete);
    if (review.item)
        writer.member("item", *review.item);
    writer.member("reason", review.reason).endObject().endObject();
    TRY(writer.finish());
    return text;
}

// ---- An item that comes again ---------------------------------------------------------------------------------------

bool says(const json::Value& approval, std::string_view member, const ProviderRecord::Text& id)
{
    // An id that the item lacks rules nothing out; one that it has must be in the approval as the
    // same text.
    const json::Value* const named = approval.find(member);
    return !id || (named && named->string() == id);
}

// The item that a complete review showed, when it is another version of this edit.
const json::Value* findOutdated(const json::Value& approval, const ProviderRecord& item, const json::Value& edit)
{
    // A Codex approval without a complete review doesn't pass `hasReviewableInput`, and the next
    // line relies on that when it follows `korvoReview` without a check.
    const bool isReviewed = hasReviewableInput(item.provider, approval) && says(approval, "itemId", item.toolId) &&
                            says(approval, "threadId", item.nativeThread) && says(approval, "turnId", item.nativeTurn);
    const json::Value* const reviewed = isReviewed ? approval.find(reviewMember)->find("item") : nullptr;
    // The same edit sent again has the same digest and withdraws nothing.
    return reviewed && jsonDigest(*reviewed) != jsonDigest(edit) ? reviewed : nullptr;
}

Outcome withdrawOutdatedReviews(Store& store, const core::SessionTarget& session, const ProviderRecord& item)
{
    const std::string sessionId = session.session.text();
    const std::string run = session.incarnation.text();
    Arena arena;
    const json::Value edit = TRY(json::parse(item.data.text, arena));
    // Collected as owned strings, since the column texts and the arena of each row are gone by the
    // time of the updates. The inner block ends the query first, so that no row changes while the
    // query is still walking over them.
    std::vector<std::pair<std::string, std::string>> changed;
    {
        auto approvals = TRY(store.prepare(selectApprovals, sessionId, run));
        while (TRY(approvals.step())) {
            Arena row;
            const auto approval = json::parse(approvals.columnText(1), row);
            const json::Value* const reviewed = approval ? findOutdated(*approval, item, edit) : nullptr;
            // The person keeps seeing the item that was reviewed, now marked as incomplete. That
            // mark also keeps the next version of the edit from withdrawing it again.
            if (reviewed)
                changed.emplace_back(approvals.columnText(0), TRY(withReview(*approval, {false, *reviewed, outdated})));
        }
    }
    for (const auto& [id, input] : changed)
        TRY(store.execute(withdrawReview, input, sessionId, run, id));
    return {};
}

// ---- The item that an approval names --------------------------------------------------------------------------------

struct FoundItem {
    json::Value data;
    bool isWhole = true;
};

std::optional<FoundItem> findAmong(std::span<const ProviderRecord> records, const ProviderRecord& approval,
                                   Arena& arena)
{
    // From the back, so the latest version of an item wins. One whose data can't be parsed is
    // passed over for an earlier one.
    for (const ProviderRecord& record : records | std::views::reverse) {
        if (!sameCodexItem(record, approval))
            continue;
        if (const auto data = json::parse(record.data.text, arena))
            return FoundItem{*data, !record.truncatedValues};
    }
    return std::nullopt;
}

Result<std::optional<FoundItem>> findKept(Store& store, const core::SessionTarget& session,
                                          const ProviderRecord& approval, std::string_view turn, Arena& arena)
{
    // The key belongs to an item, so the approval lends its ids, and the kind is changed to that
    // of the item it names.
    ProviderRecord item = approval;
    item.kind = isFileChange(approval) ? ProviderRecordKind::FileEdit : ProviderRecordKind::Command;
    const auto value = TRY(readMetaText(store, core::codexItemKey(session.session, session.incarnation, item, turn)));
    if (!value)
        return std::nullopt;
    const auto kept = json::read<KeptItem>(TRY(arena.copy(*value)), arena);
    // No failure: `findItem` goes on to the stored records.
    if (!kept || kept->truncated)
        return std::nullopt;
    return FoundItem{TRY(json::parse(kept->data.text, arena))};
}

// An item too long to be kept by itself may still stand among the latest records.
Result<std::optional<FoundItem>> findStored(Store& store, const core::SessionTarget& session,
                                            const ProviderRecord& approval, Arena& arena)
{
    const std::string sessionId = session.session.text();
    const std::string run = session.incarnation.text();
    auto rows = TRY(store.prepare(selectRecords, sessionId, run));
    while (TRY(rows.step())) {
        const std::string_view stored = rows.columnText(0);
        // A cheap look at the text before it's copied and parsed. An approval without a tool id
        // passes over no row by it, since every text contains the empty one.
        if (stored.size() > longestRecords || !stored.contains(approval.toolId.value_or("")))
            continue; // most rows are about something else
        // The column's text doesn't outlast the next step, but the item that is found must.
        const std::string_view text = TRY(arena.copy(stored));
        const auto records = json::read<std::span<const ProviderRecord>>(
            text, arena, {.accept = Accept::EnumerationNumbers | Accept::UnknownMembers | Accept::BytesAsText});
        // A row that can't be read is skipped like one without the item.
        if (auto found = records ? findAmong(*records, approval, arena) : std::nullopt)
            return found;
    }
    return std::nullopt;
}

Result<std::optional<FoundItem>> findItem(Store& store, const core::SessionTarget& session,
                                          const ProviderRecord& approval, std::string_view turn,
                                          std::span<const ProviderRecord> accepted, Arena& arena)
{
    // The records at hand come first, then the kept item, then the latest rows. The first hit ends
    // the search even when its values were cut, and the review is then incomplete; a whole version
    // further on isn't looked for.
    if (auto found = findAmong(accepted, approval, arena))
        return found;
    if (auto found = TRY(findKept(store, session, approval, turn, arena)))
        return found;
    return findStored(store, session, approval, arena);
}

bool isComplete(const ProviderRecord& approval, const json::Value& data, const std::optional<FoundItem>& item)
{
    // An item that was cut spoils the review even if the approval itself has command and folder.
    if (!offersAccept(data) || (item && !item->isWhole))
        return false;
    // A file change can't be judged without its item. A command can: its own data may suffice, as
    // may the item's, or a network target.
    if (isFileChange(approval))
        return item && validCodexChanges(item->data);
    return hasCommandAndCwd(data) || (item && hasCommandAndCwd(item->data)) || hasNetworkTarget(data);
}

// An approval that comes again keeps the review that it was stored with, or it would pass for another request.
Result<std::optional<Review>> storedReview(Store& store, const core::SessionTarget& session,
                                           const ProviderRecord& approval, Arena& arena)
{
    const auto stored = TRY(readProviderRequest(store, session, approval.requestId.value_or("")));
    if (!stored)
        return std::nullopt;
    const json::Value input = TRY(json::parse(TRY(arena.copy(stored->input)), arena));
    const json::Value* const review = input.find(reviewMember);
    if (!review)
        return std::nullopt;
    const json::Value* const item = review->find("item");
    // Worked out anew from the stored input, so a review that was withdrawn stays incomplete when
    // the approval comes again.
    return Review{.complete = hasReviewableInput(approval.provider, input),
                  .item = item ? std::optional(*item) : std::nullopt,
                  .reason = TRY(requiredStringMember(*review, "reason"))};
}

} // namespace

Outcome keepCodexItem(Store& store, const core::SessionTarget& session, const ProviderRecord& item,
                      std::string_view turn)
{
    // Without an id no approval could name it.
    if (!item.toolId)
        return {};
    const auto value =
        json::toText(KeptItem{item.truncatedValues.has_value(), item.data}, {.limit = longestItem});
    // Too long is no error here: a marker without data is written instead, and `findStored` may
    // still find the item among the latest records.
    if (!value && value.error() != Error::ResponseTooLarge)
        return value.error();
    TRY(writeMetaText(store, core::codexItemKey(session.session, session.incarnation, item, turn),
                      value ? *value : R"({"truncated":true,"data":null})"));
    // Only after the new version is written, and only for file edits; commands don't withdraw
    // anything.
    return item.kind == ProviderRecordKind::FileEdit ? withdrawOutdatedReviews(store, session, item) : Outcome();
}

Result<json::Raw> reviewCodexApproval(Store& store, const core::SessionTarget& session, const ProviderRecord& approval,
                                      std::string_view turn, std::span<const ProviderRecord> accepted, Arena& arena)
{
    const json::Value data = TRY(json::parse(approval.data.text, arena));
    if (!data.isObject())
        return Error::InvalidProviderMessage;
    // Must come before the search, which could find a newer item and so change an approval that is
    // already stored.
    auto review = TRY(storedReview(store, session, approval, arena));
    if (!review) {
        const auto item = TRY(findItem(store, session, approval, turn, accepted, arena));
        const bool isWhole = isComplete(approval, data, item);
        review = Review{isWhole, item ? std::optional(item->data) : std::nullopt, isWhole ? complete : incomplete};
    }
    // `withReview` returns a temporary string, while the raw JSON only refers to its text, so that
    // is copied into the caller's arena.
    return json::Raw{TRY(arena.copy(TRY(withReview(data, *review))))};
}

bool sameCodexItem(const ProviderRecord& item, const ProviderRecord& approval)
{
    const auto same = [&](ProviderRecord::Text ProviderRecord::*member) {
        // An absent id equals an empty one, so a thread or turn that neither side names is no
        // obstacle. The item's own `toolId` must be there all the same.
        return (item.*member).value_or("") == (approval.*member).value_or("");
    };
    const auto kind = isFileChange(approval) ? ProviderRecordKind::FileEdit : ProviderRecordKind::Command;
    return item.provider == approval.provider && item.kind == kind && item.toolId && same(&ProviderRecord::toolId) &&
           same(&ProviderRecord::nativeThread) && same(&ProviderRecord::nativeTurn);
}

std::string followupQuestionId(const core::IncarnationId& run, std::string_view request)
{
    // Made of the run and the request alone, so the same request in the same run gets the same id
    // again.
    return asyncQuestionId({digest<Sha256>(run.text(), request)});
}

} // namespace korvo::host
