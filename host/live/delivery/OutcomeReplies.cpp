/*
 * Keeps the reply addresses of waiting clients by command, several for one command if it was sent
 * repeatedly. An entry leaves in one of three ways: the command is settled, it is refused, or its
 * time is up. In the first and the last case the answer is read from the command journal at that
 * moment. One timer serves all entries, and `tellLate` moves it on to the nearest deadline that is
 * left.
 */
#include "host/live/delivery/OutcomeReplies.h"

#include "core/protocol/HostRequest.h"
#include "host/request/CommandJournal.h"
#include "host/request/Requester.h"

namespace korvo::host {
namespace {

constexpr std::int64_t patience = milliseconds(Call::longestWait);

} // namespace

OutcomeReplies::OutcomeReplies(EventLoop& loop, Clock& clock, CommandJournal& commands, Answers& answers)
    : clock_(clock), commands_(commands), answers_(answers), late_(loop.timer([this] { tellLate(); }))
{
}

Answer OutcomeReplies::wait(const Call& call, std::string_view command)
{
    const std::int64_t until = call.now.monotonic + patience;
    // All waits are equally long, so a timer that is already set belongs to an earlier one and
    // mustn't be pushed back. `tellLate` will come to this entry in its turn.
    if (!late_.isSet())
        late_.at(until);
    return add(call, command, until);
}

Answer OutcomeReplies::waitForPreparation(const Call& call, std::string_view command)
{
    // Without a deadline `tellLate` passes over the entry, and no timer is set for it.
    return add(call, command, std::nullopt);
}

Answer OutcomeReplies::add(const Call& call, std::string_view command, std::optional<std::int64_t> until)
{
    const ReplyAddress address{call.requester.connection, call.correlation, std::string(call.request.id)};
    waiting_.emplace(command, Waiting{address, until});
    return Answer::later();
}

void OutcomeReplies::prepared(std::string_view command)
{
    // The time counts from now, not from the call: a client that has already waited 20 seconds for
    // the preparation still waits up to 3 more.
    const std::int64_t until = clock_.monotonicNanoseconds() + patience;
    const auto [first, last] = waiting_.equal_range(std::string(command));
    for (auto place = first; place != last; ++place)
        place->second.until = until;
    if (first != last && !late_.isSet())
        late_.at(until);
}

void OutcomeReplies::settled(std::string_view command)
{
    const auto [first, last] = waiting_.equal_range(std::string(command));
    for (auto place = first; place != last; ++place)
        tellReceipt(place->second.address, command);
    // Erased only after everybody has been told, since the loop walks these very entries.
    waiting_.erase(first, last);
}

void OutcomeReplies::refused(std::string_view command, Error error, bool notDispatched, const ErrorDetail& detail)
{
    const auto [first, last] = waiting_.equal_range(std::string(command));
    for (auto place = first; place != last; ++place)
        answers_.refuse(place->second.address, error, notDispatched, detail);
    waiting_.erase(first, last);
}

void OutcomeReplies::tellReceipt(const ReplyAddress& address, std::string_view command)
{
    // The original call is long over, so a bare one is made up for the journal from the parts of
    // the address that were kept.
    Arena arena;
    const HostRequest request{.id = address.request};
    const Requester requester{};
    const Call call{.request = request, .requester = requester, .correlation = address.correlation, .now = {}, .arena = arena};
    const auto receipt = commands_.receipt(call, command);
    // There are three cases: a row gives its receipt, a failed read gives its own error, and a
    // successful read without a row gives `StorageBusy`.
    if (receipt && *receipt)
        answers_.answer(address, (*receipt)->reply());
    else // without a row nobody knows yet whether its commit happened
        answers_.refuse(address, receipt ? Error::StorageBusy : receipt.error(), false);
}

void OutcomeReplies::tellLate()
{
    const std::int64_t now = clock_.monotonicNanoseconds();
    std::optional<std::int64_t> next;
    std::erase_if(waiting_, [&](const auto& entry) {
        const auto& [command, waiting] = entry;
        if (!waiting.until)
            return false;
        if (*waiting.until <= now) {
            tellReceipt(waiting.address, command);
            return true;
        }
        // With deadlines at 5, 7 and 6 seconds and now at 5, the first is told and `next` goes
        // from 7 to 6, where the timer is set. If only entries without a deadline remain, it stays
        // unset.
        next = std::min(next.value_or(*waiting.until), *waiting.until);
        return false;
    });
    if (next)
        late_.at(*next);
}

} // namespace korvo::host
