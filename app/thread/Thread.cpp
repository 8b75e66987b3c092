/*
 * Folds the items of a conversation into the rows of a thread, again from the first place that
 * changed. show() hands each item of a snapshot to take(), which stores it and tells the earliest
 * place it affects, and fold() rebuilds the rows from there; addEarlier() puts older items in
 * front and folds everything. Within fold(), Folding collects steps and rows, and its finish()
 * settles what depends on neighbours. places_, tools_ and starts_ hold indexes into items_, so
 * they have to change together with it.
 */
#include "app/thread/Thread.h"

#include "app/thread/Days.h"
#include "localization/texts/session.h"

#include <algorithm>

namespace korvo {
namespace {

using Kind = ThreadRow::Kind;
using Item = ConversationItem;

bool isStep(const Item& item)
{
    using enum Item::Kind;
    return item.kind == Reasoning || item.kind == ToolCall || item.kind == ToolResult || item.kind == FileEdit ||
           item.kind == Command;
}

// What a sub-agent says, and notes that the agent's program writes to its own model.
bool isBetweenAgents(const Item& item)
{
    return item.kind == Item::Kind::Message &&
           (!item.parentToolId.empty() || (item.role == MessageRole::User && item.origin == RecordOrigin::Background));
}

bool isWorthTelling(const Item& item)
{
    // These are told whatever their step state is. Otherwise a step state decides alone, and a
    // turn's own record counts only when it failed.
    if (item.isAgentNotification() || item.isAccountSwitch() || item.notice)
        return true;
    if (item.stepState)
        return item.stepState == core::StepState::Failed || item.stepState == core::StepState::Stopped;
    return item.kind == Item::Kind::Turn && item.phase == TurnPhase::Failed;
}

bool isAgents(Kind kind)
{
    return kind == Kind::Agent || kind == Kind::Work || kind == Kind::Request;
}

ThreadRow::Gap gapBetween(Kind above, Kind below)
{
    // Agent, Work and Request count as one speaker. Two status rows in succession get the wide
    // gap, as they are neither the agent's nor yours.
    const bool isSame = isAgents(above) ? isAgents(below) : above == Kind::You && below == Kind::You;
    return isSame ? ThreadRow::Gap::Run : ThreadRow::Gap::Speaker;
}

// Puts rows together from items, one after the other.
class Folding {
public:
    // `rows` begins with those of `before` that stay.
    Folding(const std::unordered_map<std::string, ConversationTurn>& turns, const Thread::Rows& before, Thread::Rows& rows,
            std::vector<std::size_t>& starts)
        : turns_(turns), rows_(rows), starts_(starts)
    {
        // `rows` holds just the kept ones here, so its size is where the old rows that may be used
        // again begin.
        for (std::size_t place = rows.size(); place < before.size(); ++place)
            known_.emplace(before[place]->id, before[place]);
    }

    void addStep(const ConversationItemPointer& item, std::size_t place)
    {
        if (steps_.empty())
            firstStep_ = place;
        steps_.push_back(item);
    }

    void closeSteps(bool isLast)
    {
        // Without steps this does nothing, so it can be called ahead of any row that ends a run of
        // steps.
        if (steps_.empty())
            return;
        // The id comes from the first step, so it stays the same while steps are added behind, and
        // stepsBefore() finds the earlier state.
        ThreadRow row{.id = "work-" + steps_.front()->id, .kind = Kind::Work, .item = steps_.front()};
        row.isLive = isLast && (steps_.back()->stepState == core::StepState::Running || isInActiveTurn(*steps_.back()));
        row.steps = content::stepsOf(steps_, stepsBefore(row.id));
        add(std::move(row), firstStep_);
        steps_.clear();
    }

    void add(ThreadRow row, std::size_t place)
    {
        if (const auto turn = turns_.find(row.item->turnId); turn != turns_.end()) {
            row.startedAt = turn->second.startedAt;
            row.endedAt = turn->second.endedAt;
        }
        // Both grow together: once finish() has run, starts_ has one place for each row.
        made_.push_back(std::move(row));
        starts_.push_back(place);
    }

    // An agent's words, of which only the new ones are read again.
    content::Reply replyOf(const Item& item, bool isGrowing) const
    {
        const auto row = known_.find(item.id);
        const content::Reply before = row != known_.end() ? row->second->reply : content::Reply();
        // While the words grow, unchanged text gives back the reply as it was and new text
        // continues from it.
        if (isGrowing)
            return before.markdown() == item.text ? before : before.grown(item.text);
        if (before.isBeingWritten()) // its end may change what stood before, but most of it stays as it is shown
            return before.grown(item.text).finished();
        // A settled reply whose text changed is read from the beginning.
        return before.markdown() == item.text ? before : content::Reply::read(item.text);
    }

    content::Steps stepsBefore(const std::string& id) const
    {
        const auto row = known_.find(id);
        return row != known_.end() ? row->second->steps : content::Steps();
    }

    // Gaps, days and ends, then the rows themselves; those that are as before stay the same objects.
    void finish(std::int64_t now)
    {
        std::optional<std::int64_t> lastTime;
        // Goes back over the kept rows to the latest that has a time, as the first new row may
        // need a day or a pause measured from it.
        for (auto row = rows_.rbegin(); row != rows_.rend() && !lastTime; ++row)
            lastTime = (*row)->item->admittedAt;
        std::optional<Kind> above = rows_.empty() ? std::nullopt : std::optional(rows_.back()->kind);
        // Points into made_, which mustn't grow during the loop below.
        ThreadRow* lastOfRun = nullptr;
        for (ThreadRow& row : made_) {
            row.gap = above ? gapBetween(*above, row.kind) : ThreadRow::Gap::None;
            above = row.kind;
            if (row.item->admittedAt) {
                row.day = days::divider(lastTime, *row.item->admittedAt, now);
                lastTime = row.item->admittedAt;
            }
            // A Work row neither takes the mark nor ends the run: in Agent, Work, You it falls on
            // the Agent row.
            if (row.kind == Kind::Agent || row.kind == Kind::Request)
                lastOfRun = &row;
            else if (!isAgents(row.kind) && lastOfRun)
                std::exchange(lastOfRun, nullptr)->endsRun = true;
        }
        if (lastOfRun)
            lastOfRun->endsRun = true;

        for (ThreadRow& row : made_) {
            // Compared only now that gap, day and end are set; earlier, a row whose neighbour
            // changed could pass for the same.
            const auto old = known_.find(row.id);
            if (old != known_.end() && *old->second == row)
                rows_.push_back(old->second);
            else
                rows_.push_back(std::make_shared<const ThreadRow>(std::move(row)));
        }
    }

private:
    bool isInActiveTurn(const Item& item) const
    {
        const auto turn = turns_.find(item.turnId);
        return turn != turns_.end() && turn->second.isActive;
    }

    const std::unordered_map<std::string, ConversationTurn>& turns_;
    Thread::Rows& rows_;
    std::vector<std::size_t>& starts_;
    std::unordered_map<std::string, ThreadRowPointer> known_;
    std::vector<ThreadRow> made_;
    std::vector<ConversationItemPointer> steps_;
    std::size_t firstStep_ = 0;
};

// The largest index, so std::min passes over it whenever there is a real place.
constexpr std::size_t nothing = std::numeric_limits<std::size_t>::max();

} // namespace

std::string ThreadRow::time() const
{
    return item->admittedAt ? days::time(*item->admittedAt) : "";
}

RequestContent ThreadRow::asks() const
{
    return RequestContent::read(*item);
}

RequestEnding ThreadRow::became() const
{
    return RequestEnding::of(*item);
}

std::string ThreadRow::decidedTime() const
{
    return item->decidedAt ? days::time(*item->decidedAt) : "";
}

void Thread::show(const ConversationSnapshot& snapshot, std::int64_t now)
{
    std::size_t changed = nothing;
    for (const ConversationTurn& turn : snapshot.turns) {
        ConversationTurn& known = turns_[turn.id];
        // Only what the rows show of a turn is compared.
        const bool isSame = known.isActive == turn.isActive && known.startedAt == turn.startedAt && known.endedAt == turn.endedAt;
        known = turn;
        // If the turn's first item has no place yet, it is new, and take() reports it below.
        if (!isSame && !turn.items.empty()) // its rows tell how long it took
            if (const auto place = places_.find(snapshot.items[turn.items.front()]->id); place != places_.end())
                changed = std::min(changed, place->second);
    }
    // Items that the snapshot no longer has stay in the thread, since take() adds or replaces but
    // doesn't remove.
    for (const ConversationItemPointer& item : snapshot.items)
        changed = std::min(changed, take(item));
    if (changed != nothing)
        fold(changed, now);
    // Once earlier items have been added, addEarlier() tells whether there are more, and the
    // snapshot's own start no longer matters.
    if (earlierItems_ == 0)
        hasEarlier = snapshot.truncated;

    // Read after fold(), from the new rows: a turn is active, but your words are still the last
    // thing shown.
    const bool isYours = !rows().empty() && rows().back()->kind == Kind::You;
    isThinking = isYours && std::ranges::any_of(snapshot.turns, [](const auto& turn) { return turn.isActive; });
}

// Tells the first place whose row changes by it.
std::size_t Thread::take(const ConversationItemPointer& item)
{
    if (const auto known = places_.find(item->id); known != places_.end()) {
        // Pointers are compared, not contents: an item that changed must arrive as a new object to
        // be noticed.
        if (items_[known->second] == item)
            return nothing;
        items_[known->second] = item;
        const auto tool = tools_.find(item->toolId);
        const auto request = tool != tools_.end() ? tool->second.request : std::nullopt;
        // A tool's steps are shown in the row of its request, which may stand earlier: a change to
        // step 7 of a request at 5 folds from 5.
        return std::min(known->second, request.value_or(nothing));
    }
    const std::size_t place = items_.size();
    add(item);
    if (item->toolId.empty())
        return place;
    const Tool& tool = tools_[item->toolId];
    // A new request takes over steps that stood in a Work row: if it arrives at 9 and its first
    // step is at 6, folding begins at 6 so that the step leaves that row.
    return std::min({place, tool.request.value_or(nothing), tool.steps.empty() ? nothing : tool.steps.front()});
}

void Thread::add(ConversationItemPointer item)
{
    const std::size_t place = items_.size();
    places_.emplace(item->id, place);
    if (!item->toolId.empty()) {
        if (item->isRequest())
            tools_[item->toolId].request = place;
        else if (isStep(*item))
            tools_[item->toolId].steps.push_back(place);
    }
    items_.push_back(std::move(item));
}

void Thread::addEarlier(std::vector<ConversationItemPointer> earlier, bool hasMore, std::int64_t now)
{
    // Items that are already here are dropped, so that an overlap doesn't show them twice.
    std::erase_if(earlier, [this](const ConversationItemPointer& item) { return places_.contains(item->id); });
    earlierItems_ += earlier.size();
    // With three items put in front, place 0 becomes 3, so all the indexes are made anew.
    const auto later = std::exchange(items_, {});
    places_.clear();
    tools_.clear();
    for (auto& item : earlier)
        add(std::move(item));
    for (const ConversationItemPointer& item : later)
        add(item);
    hasEarlier = hasMore;
    // From 0 no row is kept and the old starts_ are dropped, but unchanged rows are still found by
    // id and used again.
    fold(0, now);
}

void Thread::clear()
{
    items_.clear();
    places_.clear();
    tools_.clear();
    // Emptied together with rows, because fold() reads both by the same index.
    starts_.clear();
    turns_.clear();
    earlierItems_ = 0;
    rows = Rows();
    isThinking = false;
    hasEarlier = false;
}

void Thread::fold(std::size_t from, std::int64_t now)
{
    // A run of steps, its gaps and its end depend on all since somebody else spoke.
    const Rows before = rows();
    std::size_t keep = starts_.size();
    const auto mayMove = [](const ThreadRow& row) { return isAgents(row.kind) || row.item->kind == Item::Kind::Turn; };
    // Goes back past the rows from the change on, then past the agent's rows and failed turns.
    // With You at 0, Work at 1, Agent at 3 and a change at 4, only You is kept and folding begins
    // at 1.
    while (keep > 0 && (starts_[keep - 1] >= from || mayMove(*before[keep - 1])))
        --keep;
    // The last kept row stands for a single item, so the next item is where folding goes on.
    const std::size_t first = keep == 0 ? 0 : starts_[keep - 1] + 1;
    Rows folded(before.begin(), before.begin() + static_cast<std::ptrdiff_t>(keep));
    starts_.resize(keep);

    Folding folding(turns_, before, folded, starts_);
    // A turn's own record comes first and says in the end that it failed: that is told behind it, unless something else has
    // said so. A kept row may stand in the middle of its turn.
    ConversationItemPointer failed;
    // Looks for the turn's record among the items before `first`. With `first` at 0 the loop
    // doesn't run, and items_[first - 1] isn't read.
    for (std::size_t place = first; place > 0 && !failed && items_[place - 1]->turnId == items_[first - 1]->turnId; --place)
        if (items_[place - 1]->kind == Item::Kind::Turn)
            failed = items_[place - 1];
    const auto endTurn = [&](std::size_t place) {
        // Taken out at once, so that a turn is ended a single time.
        const ConversationItemPointer turn = std::exchange(failed, nullptr);
        if (!turn || !isWorthTelling(*turn))
            return;
        folding.closeSteps(false);
        const auto tells = [&](const ConversationItemPointer& item) {
            return item->turnId == turn->turnId && item->kind == Item::Kind::Status && isWorthTelling(*item);
        };
        // The row is placed at the turn's last item, which keeps starts_ in ascending order.
        if (std::none_of(items_.begin() + places_.at(turn->id), items_.begin() + place, tells))
            folding.add({.id = turn->id, .kind = Kind::Status, .item = turn}, place - 1);
    };
    const auto isAgentsOwn = [](const ConversationItemPointer& item) {
        return item->parentToolId.empty() && (isStep(*item) || item->isRequest() || item->kind == Item::Kind::Message);
    };
    // The last item that isn't a sub-agent's. A reply is live only while it is this one, so your
    // next message ends that too.
    const auto newest = std::ranges::find_if(items_.rbegin(), items_.rend(), isAgentsOwn);
    for (std::size_t place = first; place < items_.size(); ++place) {
        const ConversationItemPointer& item = items_[place];
        // Comes before the item is handled, so that the failure stands ahead of the next turn's
        // rows.
        if (failed && item->turnId != failed->turnId)
            endTurn(place);
        if (isStep(*item)) {
            const auto tool = tools_.find(item->toolId);
            if (tool == tools_.end() || !tool->second.request) // else it's the request's
                folding.addStep(item, place);
            continue;
        }
        if (item->isRequest()) {
            folding.closeSteps(false);
            ThreadRow row{.id = item->id, .kind = Kind::Request, .item = item};
            std::vector<ConversationItemPointer> asked;
            const auto tool = tools_.find(item->toolId);
            if (tool != tools_.end() && tool->second.request == place) // of several for one step, the last has it
                for (const std::size_t step : tool->second.steps)
                    asked.push_back(items_[step]);
            row.steps = content::stepsOf(asked, folding.stepsBefore(row.id));
            folding.add(std::move(row), place);
        } else if (item->kind == Item::Kind::Message) {
            // Passed over without closing the steps, so those on either side stay in one Work row.
            if (isBetweenAgents(*item))
                continue;
            folding.closeSteps(false);
            const bool isYours = item->role == MessageRole::User;
            ThreadRow row{.id = item->id, .kind = isYours ? Kind::You : Kind::Agent, .item = item};
            // `newest` refers to an item here, since this message itself fits isAgentsOwn.
            row.isLive = !isYours && item->isGrowing && item == *newest;
            if (!isYours)
                row.reply = folding.replyOf(*item, row.isLive);
            folding.add(std::move(row), place);
        } else if (item->kind == Item::Kind::Turn) {
            folding.closeSteps(false);
            // Any turn is remembered here, as endTurn() decides whether it failed and has to be
            // told.
            failed = item;
        } else if (item->kind == Item::Kind::Status) {
            // A status that gets no row still parts the steps before it from those after.
            folding.closeSteps(false);
            if (isWorthTelling(*item))
                folding.add({.id = item->id, .kind = Kind::Status, .item = item}, place);
        }
    }
    // Comes before the last closeSteps(): if a failure is told, the steps ahead of it are closed
    // as not live; otherwise they are left for the next line.
    endTurn(items_.size());
    folding.closeSteps(true);
    // Fills `folded` through the reference that Folding holds, so it has to run before the rows
    // are moved out.
    folding.finish(now);
    rows = std::move(folded);
}

} // namespace korvo
