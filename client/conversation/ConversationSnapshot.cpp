/*
 * Turns a projection, which goes on changing, into a snapshot that doesn't. `takeSnapshot` first
 * lists the turns, then walks through the items once, and for each either takes over the object of
 * the snapshot before or has `makeItem` build a new one. `EarlierItems` finds the earlier object
 * and relies on both being in the same order.
 */
#include "client/conversation/ConversationSnapshot.h"

#include "core/records/projection/ShownTurns.h"

namespace korvo {
namespace {

using core::SharedText;

std::string textOf(const SharedText& text)
{
    return std::string(text.view());
}

// Times before 1970, and zero, which hosts write for "unknown", are none.
std::optional<std::int64_t> timeOf(std::optional<std::uint64_t> time)
{
    return time.value_or(0) > 0 ? std::optional(static_cast<std::int64_t>(*time)) : std::nullopt;
}

std::string textOf(const core::ChunkedText& text)
{
    std::string joined;
    // Spares filling the string with zeros first. The returned size is the length that the string
    // gets.
    joined.resize_and_overwrite(text.size(), [&](char* to, std::size_t) { // which may be more than was asked for
        text.copyTo(to);
        return text.size();
    });
    return joined;
}

// Copies all texts, so that the item doesn't depend on the projection. `item.pinned` means that an
// answer is awaited: it becomes `isPending` and also decides the states of step and request.
ConversationItemPointer makeItem(const core::Item& item, std::string id, bool isGrowing)
{
    const core::ItemValue& value = item.value;
    return std::make_shared<const ConversationItem>(ConversationItem{
        .id = std::move(id),
        .sequence = item.changedAt,
        .kind = value.kind,
        .provider = value.provider,
        .role = value.role,
        .origin = value.origin,
        .turnId = textOf(value.turnId),
        .name = textOf(value.name),
        .text = textOf(item.text),
        .isGrowing = isGrowing,
        .textIncomplete = item.textIncomplete,
        .detail = textOf(value.detail),
        .phase = core::shownPhase(value.phase),
        .toolStatus = value.toolStatus,
        .stepState = core::stepState(value, item.pinned),
        .serverSide = value.serverSide,
        .exitStatus = value.exitStatus,
        .exitCode = core::shownExitCode(value),
        .duration = value.duration,
        .toolId = textOf(value.toolId),
        .parentToolId = textOf(value.parentToolId),
        .path = textOf(value.path),
        .command = textOf(value.command),
        .diff = textOf(value.diff),
        .output = textOf(value.output),
        .requestId = textOf(value.requestId),
        .isPending = item.pinned,
        .requestState = core::requestState(value, item.pinned),
        .outcome = value.outcome,
        .admittedAt = timeOf(value.admittedAt),
        .decidedAt = timeOf(value.decidedAt),
        .decidedBy = textOf(value.decidedBy),
        .decidedLocally = value.decidedLocally,
        .answer = textOf(value.answer),
        .canApprove = value.canApprove,
        .reviewReason = std::string(core::shownReviewReason(value)),
        .risk = value.risk,
        .riskReason = std::string(core::shownRiskReason(value)),
        .riskAction = textOf(value.riskAction),
        .notice = core::shownNotice(value),
    });
}

// The items of the snapshot before. Items keep their order, so each is looked for behind the one found last.
class EarlierItems {
public:
    // Holds only a view, so the snapshot before must outlive it. Without one there is nothing to
    // find.
    explicit EarlierItems(const ConversationSnapshot* before)
    {
        if (before != nullptr)
            items_ = before->items;
    }

    ConversationItemPointer find(std::string_view id)
    {
        const auto rest = items_.subspan(next_);
        const auto found = std::ranges::find(rest, id, [](const auto& one) -> std::string_view { return one->id; });
        if (found == rest.end())
            return nullptr;
        // Continues behind the hit. With A, B, C before and A, C, D now, A sets this to 1 and C to
        // 3, so D has nothing left to search. A miss leaves it where it was, and the next item can
        // still be found.
        next_ += static_cast<std::size_t>(found - rest.begin()) + 1;
        return *found;
    }

private:
    std::span<const ConversationItemPointer> items_;
    std::size_t next_ = 0;
};

// The items stay empty here; `takeSnapshot` adds their places.
ConversationTurn makeTurn(const core::ShownTurn& turn)
{
    return {.id = std::string(turn.id),
            .phase = turn.phase,
            .origin = turn.origin,
            .startedAt = timeOf(turn.startedAt),
            .endedAt = timeOf(turn.endedAt),
            .isActive = turn.active,
            .items = {}};
}

} // namespace

std::vector<ConversationItemPointer> ConversationSnapshot::pending() const
{
    std::vector<ConversationItemPointer> open;
    std::ranges::copy_if(items, std::back_inserter(open), [](const auto& item) { return item->isPending; });
    return open;
}

// The pointer leads into `turns` and is good as long as the snapshot. It is null for an item whose
// turn isn't listed.
const ConversationTurn* ConversationSnapshot::turnOf(const ConversationItem& item) const
{
    const auto found = std::ranges::find(turns, item.turnId, &ConversationTurn::id);
    return found == turns.end() ? nullptr : &*found;
}

ConversationSnapshot takeSnapshot(const core::Projection& projection, const ConversationSnapshot* before,
                                  bool isContinued)
{
    ConversationSnapshot snapshot{
        .target = projection.target.value(),
        .cursor = projection.stream.cursor,
        .items = {},
        .turns = {},
        .truncated = projection.truncated,
        .hasPartialRecord = !projection.stream.partial.empty(),
        .terminal = {},
        .slashCommands = {},
    };
    const core::ShownTurns turns(projection);
    // Keeps the order of `turns.all()`, because the number from `turnOf` is used below as an index
    // into both.
    for (const core::ShownTurn& turn : turns.all())
        snapshot.turns.push_back(makeTurn(turn));

    EarlierItems earlier(before);
    snapshot.items.reserve(projection.items.size());
    for (std::uint32_t place = 0; place < projection.items.size(); ++place) {
        const core::Item& item = projection.items.at(place);
        const std::uint32_t turn = turns.turnOf(place);
        // Once its turn is over an item no longer grows, even if its last piece never came.
        const bool isGrowing = item.streaming && turn != core::ShownTurns::none && turns.all()[turn].active;
        std::string id = item.id.text();
        ConversationItemPointer shown = earlier.find(id);
        // `isGrowing` is compared separately, since it also depends on the turn, which can end
        // without a change to the item's own number.
        const bool seemsSame = shown && shown->sequence == item.changedAt && shown->isGrowing == isGrowing;
        // In a continued projection the same number means the same content, and the old object is
        // kept unseen. After a reset or a restore the number proves nothing, so the item is built
        // and compared in full.
        if (!seemsSame || !isContinued) {
            ConversationItemPointer made = makeItem(item, std::move(id), isGrowing);
            // If both are equal the new one is dropped, so the window sees the same pointer and
            // has nothing to redraw. `shown` may be null only when `seemsSame` is false, and then
            // it isn't read.
            if (!seemsSame || *made != *shown)
                shown = std::move(made);
        }
        snapshot.items.push_back(std::move(shown));
        if (turn != core::ShownTurns::none)
            snapshot.turns[turn].items.push_back(place);
    }
    return snapshot;
}

} // namespace korvo
