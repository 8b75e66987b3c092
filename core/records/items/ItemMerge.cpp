/*
 * Folds a provider record into the value of the item it belongs to. A merge starts from a copy of
 * the value before, settles the tool's status first, where a conflict ends it with an error, and
 * then goes on to duration, description, outcome and detail. The value before stays at hand as the
 * base, because whether a request was open or a tool had ended is judged by it and not by the
 * half-merged copy.
 */
#include "core/records/items/ItemMerge.h"

#include "core/records/items/RequestReply.h"

namespace korvo::core {
namespace {

template <class Value>
std::optional<Value> orElse(const std::optional<Value>& value, const std::optional<Value>& other)
{
    return value ? value : other;
}

// A tool ends once. What comes later may say less, and settle an unknown end, but not tell another one.
Result<std::optional<ToolStatus>> nextStatus(std::optional<ToolStatus> before, std::optional<ToolStatus> now)
{
    // An unfinished status takes whatever the record tells, and only silence keeps it.
    if (!before || before == now || !isFinal(*before))
        return orElse(now, before);
    if (!now || !isFinal(*now) || *now == ToolStatus::Unknown)
        return before;
    // Unknown followed by Failed becomes Failed, but Completed followed by Failed goes on to the
    // conflict.
    if (before == ToolStatus::Unknown)
        return now;
    return Error::ToolOutcomeConflict;
}

// Known already, or counted when the tool ends: from its first record to the one that ended it.
std::optional<std::uint64_t> nextDuration(const ItemValue* base, std::optional<ToolStatus> status,
                                          std::optional<std::int64_t> at)
{
    if (base != nullptr && base->duration)
        return base->duration;
    // A tool that ended without a known time stays without a measured duration, since the time of
    // a later record says nothing about the run.
    const bool endedBefore = base != nullptr && base->toolStatus && isFinal(*base->toolStatus);
    if (!at || !status || !isFinal(*status) || endedBefore)
        return std::nullopt;
    const auto end = static_cast<std::uint64_t>(*at);
    const std::uint64_t start = base != nullptr ? base->admittedAt.value_or(end) : end;
    // Times may run backwards: start 100 and end 50 give 0 instead of a wrapped unsigned number.
    return end - std::min(start, end);
}

std::optional<RequestOutcome> newOutcome(const ProviderRecord& record, RequestReply reply, const ItemValue* base)
{
    // A cancellation needs no earlier record, but leaves an outcome that is already there alone.
    if (record.kind == ProviderRecordKind::ApprovalCancelled)
        return base != nullptr && base->outcome ? std::nullopt : std::optional(RequestOutcome::Withdrawn);
    if (base == nullptr || !base->isRequest() || reply == RequestReply::Sent)
        return std::nullopt;
    // A decision stays. An outcome that is none, such as Withdrawn, still gives way to a record
    // that confirms a decision.
    if (base->outcome && (isDecision(*base->outcome) || !confirmsDecision(record)))
        return std::nullopt;
    if (record.kind != ProviderRecordKind::Control)
        return record.outcome;
    if (record.controlStatus == ControlStatus::Cancelled)
        return RequestOutcome::Withdrawn;
    // Success without an outcome tells only that the request is over, hence Closed.
    return record.controlStatus == ControlStatus::Success ? record.outcome.value_or(RequestOutcome::Closed)
                                                          : record.outcome;
}

// Good for one run, which moves the item out. The record, the base and the memory are only
// referred to and have to live until then.
class Merge {
public:
    Merge(const ProviderRecord& record, const ItemValue* base, std::pmr::memory_resource& memory)
        : record_(record), base_(base), memory_(memory), reply_(requestReply(record))
    {
        if (base != nullptr)
            item_ = *base;
    }

    Result<ItemValue> run(const RecordDetail& detail)
    {
        item_.toolStatus = TRY(nextStatus(item_.toolStatus, record_.toolStatus));
        // Measured before mergeDetail, where a duration told by the tool's values replaces it.
        item_.duration = nextDuration(base_, item_.toolStatus, record_.at);
        mergeDescription();
        mergeOutcome();
        mergeDetail(detail);
        return std::move(item_);
    }

private:
    void mergeDescription()
    {
        // A reply is merged into the request it belongs to, which keeps its own kind and turn.
        const bool keepsRequest = reply_ != RequestReply::None && base_ != nullptr;
        item_.provider = record_.provider;
        if (!keepsRequest) {
            item_.kind = record_.kind;
            // Unlike the texts replaced below, a missing turn clears the old one.
            item_.turnId = text(record_.turnId.value_or(std::string_view()), item_.turnId);
        }
        item_.role = orElse(record_.role, item_.role);
        // The end of a request clears its phase even when the record names none, or it would go on
        // as Waiting.
        item_.phase = reply_ == RequestReply::Ended ? record_.phase : orElse(record_.phase, item_.phase);
        item_.origin = orElse(record_.origin, item_.origin);
        item_.canApprove = orElse(record_.canApprove, item_.canApprove);
        item_.risk = orElse(record_.risk, item_.risk);
        item_.notice = orElse(record_.notice, item_.notice);
        item_.serverSide = record_.serverSide;
        // Follows the latest record alone, so a record without an exit status removes the old one.
        item_.exitStatus = record_.exitStatus;
        // The first known time stays, as nextDuration measures from it.
        if (!item_.admittedAt && record_.at)
            item_.admittedAt = static_cast<std::uint64_t>(*record_.at);
        replace(item_.name, record_.name);
        replace(item_.requestId, record_.requestId);
        replace(item_.toolId, record_.toolId);
        replace(item_.parentToolId, record_.parentToolId);
        replace(item_.reviewReason, record_.reviewReason);
        replace(item_.riskReason, record_.riskReason);
        replace(item_.riskAction, record_.riskAction);
        replace(item_.path, record_.path);
    }

    void mergeOutcome()
    {
        if (reply_ == RequestReply::Rejected) {
            // The request is open again, so person and answer go too, even if the record names
            // them.
            decide(std::nullopt, std::nullopt, false, {}, {});
            if (base_ != nullptr)
                item_.answerDelivery = AnswerDelivery::Rejected;
        } else if (const auto outcome = newOutcome(record_, reply_, base_)) {
            const auto at = record_.at ? std::optional(static_cast<std::uint64_t>(*record_.at)) : std::nullopt;
            const bool decided = isDecision(*outcome);
            // Without a decision no person or answer is kept, whatever the record carries.
            decide(outcome, at, record_.decidedLocally == true, decided ? record_.decidedBy : std::nullopt,
                   decided ? record_.answer : std::nullopt);
            item_.answerDelivery.reset();
        } else if (reply_ == RequestReply::Sent && base_ != nullptr) {
            item_.answerDelivery = AnswerDelivery::Sent;
        }
    }

    void decide(std::optional<RequestOutcome> outcome, std::optional<std::uint64_t> at, bool locally,
                ProviderRecord::Text by, ProviderRecord::Text answer)
    {
        // All five are set together, so nothing of an earlier outcome is left over. Here a missing
        // text clears the old one.
        item_.outcome = outcome;
        item_.decidedAt = at;
        item_.decidedLocally = locally;
        item_.decidedBy = text(by.value_or(std::string_view()), item_.decidedBy);
        item_.answer = text(answer.value_or(std::string_view()), item_.answer);
    }

    void mergeDetail(const RecordDetail& detail)
    {
        // Empty JSON keeps the old detail, and an item that has none yet gets the JSON value null.
        if (!detail.json.empty())
            item_.detail = text(detail.json, item_.detail);
        else if (item_.detail.empty())
            item_.detail = text("null", item_.detail);
        if (!detail.tools)
            return;
        const ToolValues& tools = *detail.tools;
        // The first pair gives the list its type. Empty texts are skipped, so a result that names
        // no command keeps the one known from the call.
        for (const auto& [found, into] : {std::pair(tools.command, &ItemValue::command), {tools.diff, &ItemValue::diff},
                                          {tools.output, &ItemValue::output}})
            if (!found.empty())
                item_.*into = text(found, item_.*into);
        item_.exitCode = orElse(tools.exitCode, item_.exitCode);
        item_.duration = orElse(tools.duration, item_.duration);
    }

    void replace(SharedText& old, const ProviderRecord::Text& now)
    {
        // A missing text keeps the old one, but one that is present and empty clears it.
        if (now)
            old = text(*now, old);
    }

    // Most records of an item repeat its texts, which then are shared and take no memory.
    SharedText text(std::string_view now, const SharedText& old) const
    {
        return now == old.view() ? old : SharedText(now, memory_);
    }

    const ProviderRecord& record_;
    const ItemValue* base_;
    std::pmr::memory_resource& memory_;
    RequestReply reply_;
    ItemValue item_;
};

} // namespace

Result<ItemValue> mergeItem(const ProviderRecord& record, const RecordDetail& detail, const ItemValue* base,
                            std::pmr::memory_resource& memory)
{
    return Merge(record, base, memory).run(detail);
}

Result<ItemValue> endTool(const ItemValue& tool, ToolStatus status, std::optional<std::int64_t> at)
{
    ItemValue ended = tool;
    // Ending a Completed tool as Unknown keeps Completed, and ending it as Failed is a conflict.
    ended.toolStatus = TRY(nextStatus(tool.toolStatus, status));
    ended.duration = nextDuration(&tool, ended.toolStatus, at);
    return ended;
}

} // namespace korvo::core
