/*
 * Holds a decision for a while, then sends it to the host and finds out what became of it. show
 * collects the requests; allow, deny, answer and choose end in decide, which sets the clock, and
 * wait calls send when it runs out. send hands over to settle, which ends in Sent, Unconfirmed or
 * an open request. requests_ has what can be decided, decisions_ what was decided and isn't known
 * to have arrived, and states what views see; the phase there guards each step against being done
 * twice.
 */
#include "app/requests/Decisions.h"

#include "base/Uuid.h"
#include "client/host/ReceiptWord.h"
#include "client/host/Subscription.h"
#include "core/protocol/Receipt.h"
#include "localization/texts/requests.h"

#include <algorithm>

namespace korvo {
namespace {

using namespace std::chrono_literals;
using protocol::Method;
using Phase = Decisions::Phase;
using Kind = Decisions::Kind;

// How long to leave a host alone that is still busy with something else, or doesn't know yet what became of a command.
constexpr auto patience = 250ms;
// What linger gives from the moment it is called, in place of the rest of undoTime.
constexpr auto longUndoTime = 20s;

// Whether somebody who has looked at the one has seen the other.
bool isSame(const ConversationItem& one, const ConversationItem& other)
{
    // If one of these differs, send opens the request again instead of sending the decision.
    return one.requestId == other.requestId && one.name == other.name && one.text == other.text && one.detail == other.detail &&
           one.command == other.command && one.path == other.path && one.risk == other.risk && one.riskAction == other.riskAction;
}

// Null without a snapshot as well as without such an item; send takes both to mean that the
// request is gone.
ConversationItemPointer findItem(const OpenConversation& conversation, const std::string& id)
{
    const auto snapshot = conversation.snapshot();
    if (!snapshot)
        return nullptr;
    const auto found = std::ranges::find(snapshot->items, id, [](const auto& item) -> const std::string& { return item->id; });
    return found == snapshot->items.end() ? nullptr : *found;
}

// None when it never left.
bool hasNeverLeft(Error error)
{
    return error == Error::HostUnavailable || error == Error::HostOfAnotherUser;
}

} // namespace

void Decisions::show(const OpenConversations::Handle& conversation, std::shared_ptr<HostClient> host)
{
    const auto snapshot = conversation->snapshot();
    if (!snapshot)
        return;
    // Replaces the item by the present one. A decision already made has its own copy of the
    // request, so send can still compare what was seen with what is there.
    for (ConversationItemPointer& item : snapshot->pending())
        requests_[item->id] = {conversation->target, conversation, host, item};

    // What has been settled meanwhile has nothing to be decided any more.
    std::vector<std::string> settled;
    // Collected first, because erasing from requests_ inside this loop would break it. Requests of
    // other conversations stay.
    for (const auto& [id, request] : requests_)
        if (request.target == conversation->target)
            if (const auto item = findItem(*conversation, id); !item || !item->isPending)
                settled.push_back(id);
    for (const std::string& id : settled) {
        requests_.erase(id);
        // While one is being sent, send and settle still look up its decision, so it stays. For a
        // held one, erasing is enough to stop it: its wait finds nothing when it wakes.
        if (stateOf(id).phase != Phase::Sending) {
            decisions_.erase(id);
            if (states().contains(id))
                states.edit([&](auto& all) { all.erase(id); });
        }
    }
}

void Decisions::allow(std::string request)
{
    const auto found = requests_.find(request);
    // When it isn't known whether it can be approved, it can't. deny has no such condition.
    if (found != requests_.end() && found->second.item->canApprove.value_or(false))
        decide(request, Kind::Allowed, subjectOf(*found->second.item));
}

void Decisions::deny(std::string request)
{
    if (const auto found = requests_.find(request); found != requests_.end())
        decide(request, Kind::Denied, subjectOf(*found->second.item));
}

void Decisions::pick(std::string request, int question, int option)
{
    const auto found = requests_.find(request);
    if (found == requests_.end() || question < 0)
        return;
    // Read from the item on show now, so that the places are checked against the present questions
    // and options.
    const RequestContent asked = RequestContent::read(*found->second.item);
    change(request, [&](State& state) {
        state.draft.pick(asked, static_cast<std::size_t>(question), option);
        state.isAnswered = state.draft.isComplete(asked);
    });
}

void Decisions::write(std::string request, int question, std::string text)
{
    const auto found = requests_.find(request);
    if (found == requests_.end() || question < 0)
        return;
    const RequestContent asked = RequestContent::read(*found->second.item);
    change(request, [&](State& state) {
        state.draft.write(asked, static_cast<std::size_t>(question), std::move(text));
        state.isAnswered = state.draft.isComplete(asked);
        state.isTooLong = state.draft.isTooLong();
    });
}

void Decisions::answer(std::string request)
{
    const auto found = requests_.find(request);
    if (found == requests_.end())
        return;
    const RequestContent asked = RequestContent::read(*found->second.item);
    // A copy of the draft; the one in states stays, so the answer is still there if the request
    // opens again.
    const AnswerDraft draft = stateOf(request).draft;
    if (!draft.isComplete(asked))
        return;
    auto answers = draft.answers(asked);
    decide(request, Kind::Answered, withMarks(wordsOf(answers)), std::move(answers));
}

void Decisions::choose(std::string request, int option)
{
    const auto found = requests_.find(request);
    if (found == requests_.end())
        return;
    const RequestContent asked = RequestContent::read(*found->second.item);
    // A fresh draft, so nothing picked or typed earlier gets into this answer. An option out of
    // range leaves it empty, and isComplete then stops it.
    AnswerDraft draft;
    draft.pick(asked, 0, option);
    if (!asked.isSimple() || !draft.isComplete(asked))
        return;
    auto answers = draft.answers(asked);
    decide(request, Kind::Answered, withMarks(wordsOf(answers)), std::move(answers));
}

// The caller must have found the request in requests_. A request that isn't open is left alone, so
// a second press changes nothing.
void Decisions::decide(const std::string& request, Kind kind, std::string subject, std::vector<AnswerDraft::Answer> answers)
{
    const Request& shown = requests_.at(request);
    const auto conversation = shown.conversation.lock();
    if (!conversation || stateOf(request).phase != Phase::Open)
        return;
    const std::chrono::milliseconds time(undoTime());
    // The decision and its phase must be there before the clock is set: setClock looks the
    // decision up, and send goes on only from Held.
    decisions_[request] = {
        .conversation = conversation, .request = shown, .kind = kind, .answers = std::move(answers)};
    change(request, [&](State& state) {
        state.phase = Phase::Held;
        state.kind = kind;
        state.subject = std::move(subject);
        state.problem.clear();
        state.time = static_cast<int>(time.count());
    });
    setClock(request, time, false);
}

// Each call gives the decision a new order, which makes earlier waits void. If a wait sleeps with
// order 7 and the clock is set again, the decision has 8; the old wait wakes, finds 7 isn't 8, and
// ends. A resting decision gets no new wait, so it stays held.
void Decisions::setClock(const std::string& request, std::chrono::milliseconds left, bool rests)
{
    Decision& decision = decisions_.at(request);
    decision.order = ++orders_;
    // Two clocks: the steady one measures what is left even if the computer's time is changed, and
    // the system's gives views a time since 1970.
    decision.due = std::chrono::steady_clock::now() + left;
    const auto until = std::chrono::system_clock::now() + left;
    change(request, [&](State& state) {
        state.rests = rests;
        state.left = static_cast<int>(left.count());
        state.until = std::chrono::duration<double, std::milli>(until.time_since_epoch()).count();
    });
    if (!rests)
        tasks_.start(wait(request, decision.order, left));
}

void Decisions::undo(std::string request)
{
    if (stateOf(request).phase != Phase::Held)
        return;
    // Its wait may still be asleep; it finds no decision later, or one with another order.
    decisions_.erase(request);
    reopen(request, "");
}

// The latest is the one whose clock was set last, so resting or lingering puts an older decision
// in front.
void Decisions::undoLatest()
{
    const auto isOlder = [](const auto& one, const auto& other) { return one.second.order < other.second.order; };
    std::vector<std::pair<std::string, Decision>> held;
    for (const auto& [id, decision] : decisions_)
        if (stateOf(id).phase == Phase::Held)
            held.emplace_back(id, decision);
    if (!held.empty())
        undo(std::ranges::max_element(held, isOlder)->first);
}

void Decisions::rest(std::string request, bool rests)
{
    const State state = stateOf(request);
    if (state.phase != Phase::Held || state.rests == rests)
        return;
    // With 4000 ms given and a rest after 1500, left becomes 2500, and the clock later goes on
    // with those 2500. The time may be up before the wait has run, hence the 0.
    auto left = std::chrono::milliseconds(state.left);
    if (rests)
        left = std::max(0ms, std::chrono::duration_cast<std::chrono::milliseconds>(decisions_.at(request).due -
                                                                                  std::chrono::steady_clock::now()));
    setClock(request, left, rests);
}

void Decisions::linger(std::string request)
{
    if (stateOf(request).phase != Phase::Held)
        return;
    // time grows with it, so that left isn't more than the whole. Setting the clock also ends a
    // rest.
    change(request, [](State& state) { state.time = static_cast<int>(std::chrono::milliseconds(longUndoTime).count()); });
    setClock(request, longUndoTime, false);
}

// Takes the id by value, as it sleeps longer than its caller's string may live.
Task<> Decisions::wait(std::string request, std::uint64_t order, std::chrono::milliseconds time)
{
    co_await pause(time);
    if (const auto found = decisions_.find(request); found != decisions_.end() && found->second.order == order)
        co_await send(request);
}

// Sends the resting ones too. The ids are collected first, because send changes decisions_.
Task<> Decisions::sendAll()
{
    std::vector<std::string> held;
    for (const auto& [id, decision] : decisions_)
        if (stateOf(id).phase == Phase::Held)
            held.push_back(id);
    for (const std::string& id : held)
        tasks_.start(send(id));
    // Waits also for those that were under way before. One that ends unconfirmed counts as
    // finished.
    const auto isUnderWay = [](const auto& one) { return one.second.phase == Phase::Sending; };
    while (std::ranges::any_of(states(), isUnderWay))
        co_await pause(10ms);
}

Task<> Decisions::send(std::string request)
{
    if (stateOf(request).phase != Phase::Held)
        co_return;
    // A copy, since the entry may be erased while this waits for the host; it also keeps the item
    // alive that seen refers to.
    const Decision decision = decisions_.at(request);
    const ConversationItem& seen = *decision.request.item;
    const auto now = findItem(*decision.conversation, request);
    // Decided on something that has changed meanwhile: the person is asked again, with a word
    // about it. If the request is gone or settled, there is nothing to say.
    if (!now || !now->isPending || !isSame(seen, *now)) {
        decisions_.erase(request);
        reopen(request, now && now->isPending ? texts::requestChanged() : "");
        co_return;
    }
    // Drawn once, before the loop, so that each repetition carries the same id. settle asks for
    // the receipt by it, and finds it in decisions_.
    const std::string command = Uuid::draw(systemRandom()).value().lowerText();
    decisions_.at(request).command = command;
    change(request, [](State& state) { state.phase = Phase::Sending; });

    const core::SessionTarget& target = decision.request.target;
    const std::string host = target.host.text(), run = target.incarnation.text(), session = target.session.text();
    protocol::HostRequest asking{.op = decision.kind == Kind::Denied     ? Method::SessionDeny
                                       : decision.kind == Kind::Answered ? Method::SessionAnswer
                                                                         : Method::SessionApprove,
                                 .commandId = command,
                                 .target = protocol::SessionReference{host, session, run}};
    asking.providerRequestId = seen.requestId;
    // Only an approval of something destructive carries a confirmation: the action's own name, or
    // "approve" if it has none.
    if (decision.kind == Kind::Allowed && seen.risk == CommandRisk::Destructive)
        asking.confirm = seen.riskAction.empty() ? std::string_view("approve") : seen.riskAction;
    // These are views into decision, which lives until this coroutine ends.
    std::vector<std::vector<std::string_view>> selections;
    std::vector<protocol::QuestionAnswer> answers;
    for (const AnswerDraft::Answer& answer : decision.answers)
        selections.emplace_back(answer.selections.begin(), answer.selections.end());
    for (std::size_t place = 0; place < selections.size(); ++place) {
        protocol::QuestionAnswer answer{.question = decision.answers[place].question, .text = decision.answers[place].text};
        if (!selections[place].empty())
            answer.selections = selections[place];
        answers.push_back(answer);
    }
    if (decision.kind == Kind::Answered)
        asking.answers = answers;

    // Goes round again only when the host refuses because it is busy, with a pause of 250 ms
    // between. A command that never left, or was refused for another reason, opens the request
    // again. After any other error it may have arrived, so settle finds out instead of sending it
    // twice.
    while (true) {
        Subscription line = decision.request.host->follow(); // of its own, so that nothing waits for another reply
        const auto receipt = co_await outcome(line.ask<protocol::Receipt>(asking));
        if (!receipt && hasNeverLeft(receipt.error())) {
            reopen(request, wordsOf(receipt.error()));
            co_return;
        }
        if (!receipt)
            break; // perhaps it did arrive
        if (*receipt)
            break;
        if ((*receipt).refusal().code != "InputBusy") {
            reopen(request, (*receipt).refusal().words());
            co_return;
        }
        co_await pause(patience);
    }
    co_await settle(request, false);
}

// Reads what became of it, until that is known. What the host doesn't know may still be on its way, but not any more when the
// person has it checked.
Task<> Decisions::settle(std::string request, bool isChecked)
{
    // send must have stored the command's id before this.
    const Decision decision = decisions_.at(request);
    while (true) {
        const auto receipt = co_await outcome(
            decision.request.host->ask<ReceiptWord>({.op = Method::CommandReceipt, .commandId = decision.command}));
        // No reply, or a refusal, says nothing about the command, so it ends as unconfirmed below.
        if (!receipt || !*receipt)
            break;
        const std::string_view state = (*receipt)->state;
        if (state == nameOf(protocol::CommandState::Pending)) {
            co_await pause(patience);
            continue;
        }
        // Not found opens the request again only after check; the first time it falls through to
        // unconfirmed.
        if (state == nameOf(protocol::CommandState::Failed) || (isChecked && state == ReceiptWord::notFound)) {
            reopen(request, texts::decisionFailed());
            co_return;
        }
        if (state != nameOf(protocol::CommandState::Dispatched))
            break;
        decisions_.erase(request);
        change(request, [](State& sent) { sent.phase = Phase::Sent; });
        co_return;
    }
    // The decision stays in decisions_, because check needs its command's id.
    change(request, [](State& lost) { lost.phase = Phase::Unconfirmed; });
}

void Decisions::check(std::string request)
{
    if (stateOf(request).phase != Phase::Unconfirmed)
        return;
    // Set at once, so that a second check does nothing and sendAll waits for this one.
    change(request, [](State& state) { state.phase = Phase::Sending; });
    tasks_.start(settle(std::move(request), true));
}

// Leaves the draft as it is, so the person can go on from what was picked and typed.
void Decisions::reopen(const std::string& request, std::string problem)
{
    decisions_.erase(request);
    change(request, [&](State& state) {
        state.phase = Phase::Open;
        state.problem = std::move(problem);
    });
}

// An id without an entry gives the default state, which is open with an empty draft.
Decisions::State Decisions::stateOf(const std::string& request) const
{
    const auto found = states().find(request);
    return found == states().end() ? State() : found->second;
}

// Makes the state if there is none yet, so a request nobody has touched can be changed too.
template <class Change>
void Decisions::change(const std::string& request, Change&& change)
{
    states.edit([&](auto& all) { change(all[request]); });
}

} // namespace korvo
