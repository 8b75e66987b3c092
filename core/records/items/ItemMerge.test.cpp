/*
 * Checks merging and exporting by replaying short series of provider records. Helpers build the
 * records and fold a list of them into one item, each result being the base for the next, and the
 * tests then look at the final value or at the exported struct. Nothing here looks an item up by
 * its ids: the order in the list alone decides what is merged into what.
 */
#include "core/records/items/ItemMerge.h"

#include "core/records/items/ItemExport.h"

#include <gtest/gtest.h>

namespace korvo::core {
namespace {

using enum ProviderRecordKind;

// A test sets only what it cares about, and the rest keeps the defaults of ProviderRecord.
ProviderRecord record(ProviderRecordKind kind, auto set)
{
    ProviderRecord made;
    made.kind = kind;
    set(made);
    return made;
}

Result<ItemValue> merge(const ProviderRecord& record, const ItemValue* base = nullptr, const RecordDetail& detail = {})
{
    return mergeItem(record, detail, base, *std::pmr::new_delete_resource());
}

// Needs at least one record, as an empty list leaves no item to return. Conflicts are tested with
// merge instead, whose error can be looked at.
ItemValue merged(std::initializer_list<ProviderRecord> records)
{
    std::optional<ItemValue> item;
    for (const ProviderRecord& each : records)
        item = merge(each, item ? &*item : nullptr).value();
    return *item;
}

// A request in the Waiting phase, which its end has to clear again.
ProviderRecord approval(std::int64_t at = 100)
{
    return record(Approval,
                  [&](auto& r) { r.turnId = "turn", r.requestId = "r", r.at = at, r.phase = TurnPhase::Waiting; });
}

// Comes after the approval, at 200 against 100. It carries a person and an answer whatever its
// status, so tests can see when these are dropped.
ProviderRecord control(ControlStatus status, std::optional<ToolStatus> tool = {},
                       std::optional<RequestOutcome> outcome = {})
{
    return record(Control, [&](auto& r) {
        r.requestId = "r", r.controlStatus = status, r.toolStatus = tool, r.outcome = outcome, r.at = 200;
        r.decidedBy = "someone", r.answer = "yes";
    });
}

TEST(ItemMerge, LetsAToolEndOnce)
{
    using enum ToolStatus;
    // Each row holds the status before, the one told next and the one expected. In the last three
    // the tool has ended already: Running and Unknown do not undo Completed, while Failed settles
    // Unknown.
    const struct {
        std::optional<ToolStatus> before, now, after;
    } cases[] = {
        {std::nullopt, Running, Running}, {Running, std::nullopt, Running}, {Running, Completed, Completed},
        {Completed, Running, Completed},  {Completed, Unknown, Completed},  {Unknown, Failed, Failed},
    };
    const auto tool = [](std::optional<ToolStatus> status) {
        return record(ToolCall, [&](auto& r) { r.toolStatus = status; });
    };
    for (const auto& each : cases)
        EXPECT_EQ(merged({tool(each.before), tool(each.now)}).toolStatus, each.after);
    // Two known ends that differ are the one case that fails.
    const ItemValue completed = merged({tool(Completed)});
    EXPECT_EQ(merge(tool(Failed), &completed).error(), Error::ToolOutcomeConflict);
}

TEST(ItemMerge, MeasuresHowLongAToolRan)
{
    const auto tool = [](ToolStatus status, std::int64_t at) {
        return record(ToolCall, [&](auto& r) { r.toolStatus = status, r.at = at; });
    };
    // 350 - 100 is 250. In the next check the end at 50 lies before the start at 100, which gives
    // 0.
    EXPECT_EQ(merged({tool(ToolStatus::Running, 100), tool(ToolStatus::Completed, 350)}).duration, 250u);
    EXPECT_EQ(merged({tool(ToolStatus::Running, 100), tool(ToolStatus::Completed, 50)}).duration, 0u);
    EXPECT_EQ(merged({tool(ToolStatus::Running, 100)}).duration, std::nullopt);
    // Without a base the start equals the end and 0 is measured, which the 7 from the tool's
    // values then replaces.
    const ItemValue told = merge(tool(ToolStatus::Completed, 100), nullptr, {"{}", ToolValues{.duration = 7}}).value();
    EXPECT_EQ(told.duration, 7u);
}

TEST(ItemMerge, EndsAToolWithoutChangingAnythingElse)
{
    ItemValue edit = merged({record(FileEdit, [](auto& r) {
        r.toolStatus = ToolStatus::Running, r.serverSide = true, r.at = 100, r.name = "Edit", r.path = "file";
    })});
    // The duration of 130 - 100 shows that Unknown counts as an end as well.
    const ItemValue ended = endTool(edit, ToolStatus::Unknown, 130).value();
    EXPECT_EQ(ended.toolStatus, ToolStatus::Unknown);
    EXPECT_EQ(ended.duration, 30u);
    EXPECT_EQ(ended.kind, FileEdit);
    EXPECT_TRUE(ended.serverSide);
    EXPECT_EQ(ended.path.view(), "file");
}

TEST(ItemMerge, FollowsARequestToItsEnd)
{
    using enum ControlStatus;
    const auto outcomes = [](std::initializer_list<ProviderRecord> records) { return merged(records).outcome; };
    // It has no outcome and names another turn, so Withdrawn follows from its kind alone.
    const ProviderRecord withdrawn = record(ApprovalCancelled, [](auto& r) { r.requestId = "r", r.turnId = "other"; });
    EXPECT_EQ(outcomes({approval(), withdrawn}), RequestOutcome::Withdrawn);
    EXPECT_EQ(outcomes({approval(), control(Success)}), RequestOutcome::Closed);
    EXPECT_EQ(outcomes({approval(), control(Cancelled)}), RequestOutcome::Withdrawn);
    // A decision holds against a later withdrawal. The other way round, Withdrawn gives way to a
    // late approval but not to a mere Closed.
    EXPECT_EQ(outcomes({approval(), control(Success, {}, RequestOutcome::Denied), withdrawn}), RequestOutcome::Denied);
    EXPECT_EQ(outcomes({approval(), withdrawn, control(Success, {}, RequestOutcome::Approved)}),
              RequestOutcome::Approved);
    EXPECT_EQ(outcomes({approval(), withdrawn, control(Success, {}, RequestOutcome::Closed)}),
              RequestOutcome::Withdrawn);

    const ItemValue decided = merged({approval(), control(Success, {}, RequestOutcome::Approved)});
    // The control has another kind and neither turn nor phase: kind and turn stay those of the
    // request, while its Waiting phase goes.
    EXPECT_EQ(decided.kind, Approval);
    EXPECT_EQ(decided.turnId.view(), "turn");
    EXPECT_EQ(decided.phase, std::nullopt);
    EXPECT_EQ(decided.decidedAt, 200u);
    EXPECT_EQ(decided.decidedBy.view(), "someone");
    EXPECT_EQ(merged({approval(), withdrawn}).decidedBy.view(), "");
    // No request was open before this first record, so the outcome it carries is not taken over.
    EXPECT_EQ(
        merged({record(Question, [](auto& r) { r.requestId = "r", r.outcome = RequestOutcome::Answered; })}).outcome,
        std::nullopt);
}

TEST(ItemMerge, OpensARequestAgainWhenTheAgentRefusesTheAnswer)
{
    using enum ControlStatus;
    // An answer on its way has the control status Request and a running tool, and a refused one
    // has Failed for both.
    const ProviderRecord sent = control(Request, ToolStatus::Running);
    const ProviderRecord rejected = control(Failed, ToolStatus::Failed);
    EXPECT_EQ(merged({approval(), sent}).answerDelivery, AnswerDelivery::Sent);
    const ItemValue open = merged({approval(), control(Success, {}, RequestOutcome::Approved), rejected});
    EXPECT_EQ(open.outcome, std::nullopt);
    // The refusal names "someone" as well, yet the person is cleared along with the outcome.
    EXPECT_EQ(open.decidedBy.view(), "");
    EXPECT_EQ(open.answerDelivery, AnswerDelivery::Rejected);
}

TEST(ItemMerge, KeepsWhatARecordDoesNotSay)
{
    // The second record sets an empty name, which replaces the first, and leaves tool, path and
    // role unset, which keeps them. Neither brings any JSON, hence the detail "null".
    const ItemValue item = merged(
        {record(ToolCall, [](auto& r) { r.name = "first", r.toolId = "t", r.path = "p", r.role = MessageRole::User; }),
         record(Command, [](auto& r) { r.name = "", r.serverSide = true; })});
    EXPECT_EQ(item.kind, Command);
    EXPECT_EQ(item.name.view(), "");
    EXPECT_EQ(item.toolId.view(), "t");
    EXPECT_EQ(item.path.view(), "p");
    EXPECT_EQ(item.role, MessageRole::User);
    EXPECT_EQ(item.detail.view(), "null");
}

TEST(ItemExport, DerivesStatesFromEndsAndOutcomes)
{
    // The numbers as C callers see them. They have to keep the order of StepState, with -1 for no
    // state.
    enum { none = -1, running, succeeded, failed, stopped, denied, waiting };
    const auto step = [](ProviderRecordKind kind, std::optional<ToolStatus> status, std::optional<std::int32_t> code) {
        ItemValue item{.kind = kind, .toolStatus = status, .exitCode = code};
        return exportItem({}, item, {}).step_state;
    };
    EXPECT_EQ(step(ToolCall, std::nullopt, 0), none);
    // An exit code does not count before the tool has ended.
    EXPECT_EQ(step(ToolCall, ToolStatus::Pending, 1), running);
    EXPECT_EQ(step(Command, ToolStatus::Completed, std::nullopt), succeeded);
    EXPECT_EQ(step(Command, ToolStatus::Completed, 2), failed);
    // 143 is 128 + 15, a program ended by SIGTERM.
    EXPECT_EQ(step(Command, ToolStatus::Completed, 143), stopped);
    // A code of 0 does not turn Failed into success. Only a code for a signal changes it, such as
    // 130, which is 128 + 2.
    EXPECT_EQ(step(Command, ToolStatus::Failed, 0), failed);
    EXPECT_EQ(step(Command, ToolStatus::Failed, 130), stopped);
    EXPECT_EQ(step(FileEdit, ToolStatus::Denied, std::nullopt), denied);
    // A Status goes by its exit code alone, here 128 + 9, while a Message has no step even with a
    // tool status.
    EXPECT_EQ(step(Status, std::nullopt, 137), stopped);
    EXPECT_EQ(step(Message, ToolStatus::Completed, 0), none);

    const ItemValue open = merged({approval()});
    EXPECT_EQ(exportItem({}, open, {.pending = true}).step_state, waiting);
    // 0 is Waiting and 5 is Closed: a request without an outcome counts as over once it is no
    // longer pending.
    EXPECT_EQ(exportItem({}, open, {.pending = true}).request_state, 0);
    EXPECT_EQ(exportItem({}, open, {}).request_state, 5);
}

TEST(ItemExport, SaysThatAReviewReasonIsMissing)
{
    // Read by length, as the bytes need not end in a zero.
    const auto text = [](korvo_text text) { return std::string_view(text.bytes, text.length); };
    ItemValue item = merged({approval()});
    EXPECT_EQ(text(exportItem({}, item, {}).review_reason), "The original host review reason is unavailable.");
    // With a risk known, the review reason may stay empty, but the reason for the risk itself is
    // still reported as missing.
    item.risk = CommandRisk::Normal;
    EXPECT_EQ(text(exportItem({}, item, {}).risk_reason), "The original host review reason is unavailable.");
    EXPECT_EQ(text(exportItem({}, item, {}).review_reason), "");
}

TEST(ItemExport, LeavesOutWhatClientsCannotTell)
{
    ItemValue item{.phase = TurnPhase::Uncertain, .admittedAt = 1000};
    item.notice = ProviderNotice{ProviderLimitReason::Billing, NoticeRecovery::Stopped, 7, 500};
    EXPECT_EQ(exportItem({}, item, {}).phase, -1);
    // 7 seconds become 7000 milliseconds, and the delay of 500 is added to the admission at 1000.
    EXPECT_EQ(exportItem({}, item, {}).notice_resets_at, 7000);
    EXPECT_EQ(exportItem({}, item, {}).notice_retry_at, 1500);
    item.notice->resetsAt = INT64_MAX;
    item.admittedAt = INT64_MAX;
    // Neither the product nor the sum would fit into 64 bits, so both times are left out and
    // exported as 0.
    EXPECT_EQ(exportItem({}, item, {}).notice_resets_at, 0);
    EXPECT_EQ(exportItem({}, item, {}).notice_retry_at, 0);
}

} // namespace
} // namespace korvo::core
