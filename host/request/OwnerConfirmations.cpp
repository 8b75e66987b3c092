/*
 * Keeps the questions put to the owner, from asking through the decision to their single use, and
 * holds back whoever asks too often. ask() stores a question or says when to try again; confirm(),
 * decline() and withdraw() settle it; check() compares it with the request at hand, and use() then
 * spends it. Processes that were declined, or withdrew, are remembered in a second list that ask()
 * consults first, while devices are bound only by the limits on open questions. Times are
 * nanoseconds that the caller passes in.
 */
#include "host/request/OwnerConfirmations.h"

#include "core/protocol/ErrorDetail.h"
#include "host/platform/Ancestry.h"
#include "host/request/Requester.h"

#include <algorithm>

namespace korvo::host {
namespace {

using State = OwnerConfirmation::State;

constexpr std::int64_t second = 1'000'000'000;
// Serves three ends: how long declines are remembered, how long the owner's own decline blocks a
// process, and the longest wait that ask() reports.
constexpr std::int64_t longMemory = 600 * second;
constexpr std::int64_t longestPause = 30 * second;
constexpr int freeDeclines = 3;

// How many open questions each group may have before one more is refused. A requester has to fit
// into every group it belongs to.
constexpr std::size_t mostOfADevice = 2;
constexpr std::size_t mostOfAProcess = 2;
constexpr std::size_t mostOfALoginSession = 4;
constexpr std::size_t mostBelowAnAncestor = 6;
constexpr std::size_t mostWithoutAncestor = 2;
constexpr std::size_t mostOfAllProcesses = 14;

// The first three declines cost nothing; the fourth costs 5 seconds, the fifth 10, the sixth 20,
// and from the seventh on it is 30. The shift is capped at 16 because the count can reach 255, far
// beyond what 64 bits can be shifted by.
std::int64_t pauseAfter(int declines)
{
    if (declines <= freeDeclines)
        return 0;
    return std::min(5 * second << std::min(declines - freeDeclines - 1, 16), longestPause);
}

// A process that starts anew for each question is the same requester all the same.
const ProcessIdentity& accountable(const ConfirmationRequester& requester)
{
    return requester.topAncestor.id != 0 ? requester.topAncestor : requester.process;
}

// A process id may be given out again, so a living process with another identity also means that
// the one asked about is gone.
bool isGone(const ProcessIdentity& process)
{
    const auto now = korvo_host_process_snapshot(process.id);
    return !now || now->hasEnded() || now->identity != process;
}

std::string readableName(pid_t process)
{
    std::string name = korvo_host_process_name(process);
    // Control characters become '?', so "a\nb" reads "a?b". Where char is signed, the bytes of
    // non-ASCII text are negative, and the test for >= 0 keeps them from being taken for control
    // characters.
    std::ranges::replace_if(
        name, [](char character) { return (character >= 0 && character < ' ') || character == 0x7f; }, '?');
    return name;
}

} // namespace

bool isConfirmationId(std::string_view text)
{
    return text.size() == 32 && text.find_first_not_of("0123456789abcdef") == std::string_view::npos;
}

// A device is known by its principal alone, and its process fields stay at their defaults. A
// process must still have the start time that the requester came with, or else its id now belongs
// to another and nothing is returned. A missing top ancestor is stored as an empty identity, whose
// id is 0.
std::optional<ConfirmationRequester> findConfirmationRequester(const Requester& requester)
{
    if (requester.device)
        return ConfirmationRequester{.device = principalOf(*requester.device)};
    const auto process = requester.process > 0 ? korvo_host_process_snapshot(requester.process) : std::nullopt;
    if (!process || process->identity.started != requester.processStart)
        return std::nullopt;
    return ConfirmationRequester{.process = process->identity,
                                 .name = readableName(process->identity.id),
                                 .session = process->session,
                                 .topAncestor = topAncestor(*process).value_or(ProcessIdentity())};
}

// The pointer is good only until the next ask(), which may put another question in the same place.
OwnerConfirmation* OwnerConfirmations::locate(std::string_view id)
{
    const auto place = std::ranges::find(confirmations_, id, &OwnerConfirmation::id);
    return place == confirmations_.end() ? nullptr : &*place;
}

const OwnerConfirmation* OwnerConfirmations::find(std::string_view id) const
{
    return const_cast<OwnerConfirmations*>(this)->locate(id);
}

std::vector<const OwnerConfirmation*> OwnerConfirmations::undecided(std::int64_t now) const
{
    std::vector<const OwnerConfirmation*> found;
    for (const OwnerConfirmation& confirmation : confirmations_)
        if (confirmation.isUndecided(now))
            found.push_back(&confirmation);
    return found;
}

Result<OwnerConfirmations::Standing> OwnerConfirmations::check(std::string_view id, const CommandDigest& request,
                                                               std::int64_t now) const
{
    const OwnerConfirmation* confirmation = find(id);
    if (!confirmation)
        return Standing::unknown;
    // Compared before anything else is told, so an id used with another request yields a mismatch
    // whatever its state.
    if (confirmation->request != request)
        return Error::OwnerConfirmationMismatch;
    // Used and Declined are answered ahead of the deadline, so a late caller still learns how it
    // ended. A question confirmed but not used in time counts as expired.
    if (confirmation->state == State::Used)
        return Standing::used;
    if (confirmation->state == State::Declined)
        return Error::OwnerConfirmationDeclined;
    if (!confirmation->isOpen(now))
        return Error::OwnerConfirmationExpired;
    if (confirmation->state == State::Pending)
        return Error::OwnerConfirmationRequired;
    return Standing::confirmed;
}

// To be called after check() has answered `confirmed`: the id must be in the list, and the state
// isn't looked at again.
void OwnerConfirmations::use(std::string_view id)
{
    locate(id)->state = State::Used;
    tellOfChange();
}

// Collects the open questions of every group that is already full; an empty result means there is
// room. One question may appear several times if several of its groups are full, which doesn't
// matter to ask(), as it only takes the earliest deadline.
std::vector<const OwnerConfirmation*> OwnerConfirmations::inTheWayOf(const ConfirmationRequester& requester,
                                                                    std::int64_t now) const
{
    std::vector<const OwnerConfirmation*> inTheWay;
    const auto addIfTooMany = [&](std::size_t limit, auto isAlike) {
        std::vector<const OwnerConfirmation*> alike;
        for (const OwnerConfirmation& other : confirmations_)
            if (other.isOpen(now) && isAlike(other.requester))
                alike.push_back(&other);
        if (alike.size() >= limit)
            inTheWay.insert(inTheWay.end(), alike.begin(), alike.end());
    };
    using Other = const ConfirmationRequester&;
    addIfTooMany(most, [](Other) { return true; });
    if (requester.isDevice()) {
        addIfTooMany(mostOfADevice, [&](Other other) { return other.device == requester.device; });
        return inTheWay;
    }
    const bool hasAncestor = requester.topAncestor.id != 0;
    addIfTooMany(mostOfAProcess, [&](Other other) { return other.process == requester.process; });
    // Devices are left out by name here and below, since their unset session and ancestor could
    // otherwise pass for those of a process.
    addIfTooMany(mostOfALoginSession,
                 [&](Other other) { return !other.isDevice() && other.session == requester.session; });
    // All processes without an ancestor share the empty identity, so together they form one group
    // with the smaller limit.
    addIfTooMany(hasAncestor ? mostBelowAnAncestor : mostWithoutAncestor,
                 [&](Other other) { return !other.isDevice() && other.topAncestor == requester.topAncestor; });
    addIfTooMany(mostOfAllProcesses, [](Other other) { return !other.isDevice(); });
    return inTheWay;
}

// What is over keeps its place until that is needed, so that whoever asked can still learn how it ended. One of them is
// over: nobody gets this far while all are open.
OwnerConfirmation& OwnerConfirmations::makeRoom(std::int64_t now)
{
    if (confirmations_.size() < most)
        return confirmations_.emplace_back();
    const auto expired = std::ranges::find_if(confirmations_, [=](const auto& old) { return old.deadline <= now; });
    if (expired != confirmations_.end())
        return *expired;
    // False sorts before true, so a settled question with a later deadline gives way before an
    // open one with an earlier deadline.
    return *std::ranges::min_element(confirmations_, {}, [=](const auto& old) {
        return std::pair(old.isOpen(now), old.deadline);
    });
}

Outcome OwnerConfirmations::ask(OwnerConfirmation confirmation, std::int64_t now, ErrorDetail& detail)
{
    // Zero stands for "not held back".
    std::int64_t retryAt = 0;
    if (const Patience* patience =
            confirmation.requester.isDevice() ? nullptr : patienceWith(confirmation.requester, now))
        retryAt = patience->blockedUntil > now ? patience->blockedUntil : 0;
    if (retryAt == 0) {
        const auto inTheWay = inTheWayOf(confirmation.requester, now);
        if (inTheWay.empty()) {
            // The time to decide starts here, whatever deadline the caller had filled in.
            confirmation.deadline = now + lifetime;
            makeRoom(now) = std::move(confirmation);
            tellOfChange();
            return {};
        }
        // The earliest deadline among those in the way is the first moment at which waiting alone
        // can change the answer.
        retryAt = now + lifetime;
        for (const OwnerConfirmation* other : inTheWay)
            retryAt = std::min(retryAt, other->deadline);
    }
    // Rounded up to whole seconds, so nobody is told to return too early: 1.2 seconds left gives
    // 2. It is never more than 600.
    detail.retryAfter = std::min((retryAt - now + second - 1) / second, longMemory / second);
    return Error::OwnerConfirmationBusy;
}

// States up to Confirmed need an open question; later ones are returned even past the deadline, so
// that callers can tell a repeated decision from one that comes too late. An unknown id counts as
// expired.
Result<OwnerConfirmation*> OwnerConfirmations::decidable(std::string_view id, std::int64_t now)
{
    OwnerConfirmation* confirmation = locate(id);
    if (!confirmation || (confirmation->state <= State::Confirmed && !confirmation->isOpen(now)))
        return Error::OwnerConfirmationExpired;
    return confirmation;
}

Outcome OwnerConfirmations::confirm(std::string_view id, std::string_view phrase, std::int64_t now)
{
    OwnerConfirmation* confirmation = locate(id);
    // The phrase is compared before state and deadline, so a wrong one is a mismatch even for a
    // question that is over.
    if (confirmation && confirmation->phrase != phrase)
        return Error::OwnerConfirmationMismatch;
    confirmation = TRY(decidable(id, now));
    if (confirmation->state == State::Declined)
        return Error::OwnerConfirmationDecided;
    // Confirming again succeeds without a change, also after use.
    if (confirmation->state == State::Pending) {
        confirmation->state = State::Confirmed;
        tellOfChange();
    }
    return {};
}

// Takes back a confirmation too, as long as it hasn't been used. Declining twice succeeds but
// doesn't lengthen the block.
Outcome OwnerConfirmations::decline(std::string_view id, std::int64_t now)
{
    OwnerConfirmation& declined = *TRY(decidable(id, now));
    if (declined.state == State::Used)
        return Error::OwnerConfirmationDecided;
    if (declined.state == State::Declined)
        return {};
    declined.state = State::Declined;
    if (!declined.requester.isDevice()) {
        const ProcessIdentity& requester = accountable(declined.requester);
        // One "no" settles all undecided questions of the same accountable process, yet counts as
        // a single decline. Other questions of a device stay as they are.
        for (OwnerConfirmation& other : confirmations_)
            if (other.isUndecided(now) && !other.requester.isDevice() && accountable(other.requester) == requester)
                other.state = State::Declined;
        losePatienceWith(declined.requester, now).blockedUntil = now + longMemory;
    }
    tellOfChange();
    return {};
}

// Ends a question without the owner's word, so the pause grows with the count instead of being the
// full 600 seconds. Telling of the change is left to the callers, which lets sweep() do it once
// for many.
void OwnerConfirmations::withdraw(OwnerConfirmation& confirmation, std::int64_t now)
{
    confirmation.state = State::Declined;
    if (confirmation.requester.isDevice())
        return;
    Patience& patience = losePatienceWith(confirmation.requester, now);
    // The later time wins, so withdrawing can't shorten a block that the owner's decline has set.
    patience.blockedUntil = std::max(patience.blockedUntil, now + pauseAfter(patience.declines));
}

Outcome OwnerConfirmations::withdraw(std::string_view id, std::int64_t now)
{
    OwnerConfirmation& confirmation = *TRY(decidable(id, now));
    if (confirmation.state == State::Used)
        return Error::OwnerConfirmationDecided;
    if (confirmation.state != State::Declined) {
        withdraw(confirmation, now);
        tellOfChange();
    }
    return {};
}

// Withdraws the open questions of processes that are gone, including those confirmed but not yet
// used. The system is asked about a process only after the cheaper tests have passed.
void OwnerConfirmations::sweep(std::int64_t now)
{
    bool isChanged = false;
    for (OwnerConfirmation& confirmation : confirmations_) {
        if (!confirmation.isOpen(now) || confirmation.requester.isDevice() || !isGone(confirmation.requester.process))
            continue;
        withdraw(confirmation, now);
        isChanged = true;
    }
    if (isChanged)
        tellOfChange();
}

// Null means no decline within the last 600 seconds. An older entry may still be in the list but
// no longer counts.
OwnerConfirmations::Patience* OwnerConfirmations::patienceWith(const ConfirmationRequester& requester, std::int64_t now)
{
    const auto place = std::ranges::find(patience_, accountable(requester), &Patience::requester);
    return place == patience_.end() || now - place->last >= longMemory ? nullptr : &*place;
}

OwnerConfirmations::Patience& OwnerConfirmations::losePatienceWith(const ConfirmationRequester& requester,
                                                                   std::int64_t now)
{
    Patience* patience = patienceWith(requester, now);
    if (!patience) {
        // Forgotten entries go first, so a requester who comes back after 600 seconds starts again
        // at one decline. If the list is still full, the one whose last decline is oldest makes
        // room.
        std::erase_if(patience_, [&](const Patience& old) {
            return old.requester == accountable(requester) || now - old.last >= longMemory;
        });
        if (patience_.size() == most)
            patience_.erase(std::ranges::min_element(patience_, {}, &Patience::last));
        patience = &patience_.emplace_back(Patience{.requester = accountable(requester)});
    }
    // Stops at 255; wrapping round to 0 would make the pauses vanish.
    patience->declines = static_cast<std::uint8_t>(std::min(patience->declines + 1, 255));
    patience->last = now;
    return *patience;
}

// Called once the lists are in their new state, so a listener that looks at them sees the outcome.
// Having no listener is fine.
void OwnerConfirmations::tellOfChange()
{
    if (changed)
        changed();
}

} // namespace korvo::host
