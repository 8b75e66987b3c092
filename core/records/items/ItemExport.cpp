/*
 * Flattens an item's value and its place into one struct of fixed layout for the C interface.
 * Absent codes become -1, while absent numbers and times become 0, some with a flag beside them.
 * Texts cross as pointer and length without a copy, so the value has to outlive the struct and
 * stay unchanged while it is read. The states, the two reasons, the shown exit code and the notice
 * are worked out anew on each export.
 */
#include "core/records/items/ItemExport.h"

#include "core/records/items/ItemStates.h"

namespace korvo::core {
namespace {

using I = korvo_projection_item;
// C callers read the fields at these offsets, so a field that moves stops the build here instead
// of being misread by a caller built for the old layout. The sizes assume pointers of eight bytes.
// The id, for example, takes the 32 bytes from 4 up to turn at 36.
static_assert(sizeof(I) == 432 && sizeof(korvo_text) == 16);
static_assert(offsetof(I, position) == 0);
static_assert(offsetof(I, id) == 4);
static_assert(offsetof(I, turn) == 36);
static_assert(offsetof(I, sequence) == 40);
static_assert(offsetof(I, provider) == 48);
static_assert(offsetof(I, kind) == 52);
static_assert(offsetof(I, role) == 56);
static_assert(offsetof(I, phase) == 60);
static_assert(offsetof(I, tool_status) == 64);
static_assert(offsetof(I, origin) == 68);
static_assert(offsetof(I, server_side) == 72);
static_assert(offsetof(I, pending) == 76);
static_assert(offsetof(I, has_exit_status) == 80);
static_assert(offsetof(I, exit_status) == 84);
static_assert(offsetof(I, turn_id) == 88);
static_assert(offsetof(I, name) == 104);
static_assert(offsetof(I, detail) == 120);
static_assert(offsetof(I, request_id) == 136);
static_assert(offsetof(I, tool_id) == 152);
static_assert(offsetof(I, parent_tool_id) == 168);
static_assert(offsetof(I, text_length) == 184);
static_assert(offsetof(I, text_incomplete) == 192);
static_assert(offsetof(I, outcome) == 196);
static_assert(offsetof(I, admitted_at) == 200);
static_assert(offsetof(I, decided_at) == 208);
static_assert(offsetof(I, decided_by) == 216);
static_assert(offsetof(I, answer) == 232);
static_assert(offsetof(I, decided_locally) == 248);
static_assert(offsetof(I, can_approve) == 252);
static_assert(offsetof(I, risk) == 256);
static_assert(offsetof(I, review_reason) == 264);
static_assert(offsetof(I, risk_reason) == 280);
static_assert(offsetof(I, step_state) == 296);
static_assert(offsetof(I, exit_code) == 300);
static_assert(offsetof(I, has_exit_code) == 304);
static_assert(offsetof(I, has_duration) == 308);
static_assert(offsetof(I, duration) == 312);
static_assert(offsetof(I, risk_action) == 320);
static_assert(offsetof(I, path) == 336);
static_assert(offsetof(I, command) == 352);
static_assert(offsetof(I, diff) == 368);
static_assert(offsetof(I, output) == 384);
static_assert(offsetof(I, request_state) == 400);
static_assert(offsetof(I, notice_reason) == 404);
static_assert(offsetof(I, notice_recovery) == 408);
// The times start at a multiple of eight, which leaves four unused bytes after notice_recovery.
static_assert(offsetof(I, notice_resets_at) == 416);
static_assert(offsetof(I, notice_retry_at) == 424);

korvo_text exportText(std::string_view text)
{
    // An empty view may hold a null pointer, so callers get a pointer to an empty string instead.
    // Nothing promises a zero after the bytes: readers have to go by the length.
    return {text.empty() ? "" : text.data(), text.size()};
}

void exportNotice(const ItemValue& value, korvo_projection_item& item)
{
    const std::optional<ItemNotice> notice = shownNotice(value);
    // The initializer in exportItem leaves these two at 0, which could be taken for a real code,
    // so they are set before the early return.
    item.notice_reason = item.notice_recovery = -1;
    if (!notice)
        return;
    item.notice_reason = static_cast<std::int32_t>(notice->reason);
    item.notice_recovery = static_cast<std::int32_t>(notice->recovery);
    // These times have no flag of their own: 0 also stands for a time that was not given or that
    // shownNotice left out as too large.
    item.notice_resets_at = notice->resetsAt.value_or(0);
    item.notice_retry_at = notice->retryAt.value_or(0);
}

} // namespace

korvo_projection_item exportItem(const ItemId& id, const ItemValue& value, const ItemPlace& place)
{
    // This may come from the tool's values or from the exit status, while exit_status below is the
    // record's own. A code of 0 means something only together with has_exit_code.
    const std::optional<std::int32_t> exitCode = shownExitCode(value);
    // The names have to follow the order in which the struct declares them. The fields not named
    // here, id and those of the notice, start as zeros and are filled in afterwards.
    korvo_projection_item item{
        .position = place.position,
        .turn = place.turn,
        .sequence = place.sequence,
        .provider = static_cast<std::int32_t>(value.provider),
        .kind = static_cast<std::uint32_t>(value.kind),
        .role = exportCode(value.role),
        .phase = exportCode(shownPhase(value.phase)),
        .tool_status = exportCode(value.toolStatus),
        .origin = exportCode(value.origin),
        .server_side = value.serverSide,
        .pending = place.pending,
        .has_exit_status = value.exitStatus.has_value(),
        .exit_status = value.exitStatus.value_or(0),
        .turn_id = exportText(value.turnId.view()),
        .name = exportText(value.name.view()),
        .detail = exportText(value.detail.view()),
        .request_id = exportText(value.requestId.view()),
        .tool_id = exportText(value.toolId.view()),
        .parent_tool_id = exportText(value.parentToolId.view()),
        .text_length = place.textLength,
        .text_incomplete = place.textIncomplete,
        .outcome = exportCode(value.outcome),
        .admitted_at = value.admittedAt.value_or(0),
        .decided_at = value.decidedAt.value_or(0),
        .decided_by = exportText(value.decidedBy.view()),
        .answer = exportText(value.answer.view()),
        .decided_locally = value.decidedLocally,
        .can_approve = exportCode(value.canApprove),
        .risk = exportCode(value.risk),
        .review_reason = exportText(shownReviewReason(value)),
        .risk_reason = exportText(shownRiskReason(value)),
        .step_state = exportCode(stepState(value, place.pending)),
        .exit_code = exitCode.value_or(0),
        .has_exit_code = exitCode.has_value(),
        .has_duration = value.duration.has_value(),
        .duration = value.duration.value_or(0),
        .risk_action = exportText(value.riskAction.view()),
        .path = exportText(value.path.view()),
        .command = exportText(value.command.view()),
        .diff = exportText(value.diff.view()),
        .output = exportText(value.output.view()),
        .request_state = exportCode(requestState(value, place.pending)),
    };
    // An array cannot be set from another one in the initializer. The copy does not check for
    // room, so item.id has to hold all of id.value.
    std::ranges::copy(id.value, item.id);
    exportNotice(value, item);
    return item;
}

} // namespace korvo::core
