/*
 * Answers the requests about confirmations that wait for the owner's word, from both sides. The
 * owner's side lists, confirms and declines by `confirmation_id`, each after a check with
 * `Access`; the requester's side waits or withdraws by `owner_confirmation`, and is closed to
 * devices. The state itself is kept in `OwnerConfirmations`; the functions here check who asks,
 * pass the current monotonic time along and build the reply.
 */
#include "host/view/OwnerConfirmationRequests.h"

#include "core/protocol/HostRequest.h"
#include "host/request/OwnerConfirmations.h"
#include "host/request/Reply.h"
#include "host/request/Requester.h"
#include "host/session/Access.h"
#include "host/view/SessionTexts.h"

namespace korvo::host {
namespace {

std::uint32_t secondsLeft(const OwnerConfirmation& confirmation, std::int64_t now)
{
    // Rounded down: 1.9 seconds left are told as 1. The clamp comes before the cast, as a deadline
    // that has passed would otherwise become a huge unsigned number.
    return static_cast<std::uint32_t>(std::max<std::int64_t>(confirmation.deadline - now, 0) / 1'000'000'000);
}

RequesterView viewOf(const ConfirmationRequester& requester)
{
    return {requester.process.id, requester.name};
}

Result<std::string_view> idOf(const OptionalText& id)
{
    if (!id || !isConfirmationId(*id))
        return Error::InvalidRequest;
    return *id;
}

// Who may come from an agent learns nothing of what others asked.
Result<const OwnerConfirmation*> findOwn(const Call& call, const OwnerConfirmations& confirmations, std::string_view id)
{
    const OwnerConfirmation* found = confirmations.find(id);
    const Requester& by = call.requester;
    const ProcessIdentity process{by.process, by.processStart};
    // An unknown id and somebody else's give the same error, so a limited requester can't find out
    // which ids exist. The process start is compared too, because the system reuses process ids.
    if (!found || (by.limited && found->requester.process != process))
        return Error::OwnerConfirmationExpired;
    return found;
}

Result<Answer> replyDecided(const Call& call, std::string_view id, OwnerConfirmation::State state)
{
    return Reply(call).member("confirmation_id", id).member("state", state).finish();
}

} // namespace

Result<Answer> listOwnerConfirmations(const Call& call, OwnerConfirmations& confirmations, const Access& access)
{
    if (!access.isOwner(call.requester))
        return Error::PermissionDenied;
    confirmations.sweep(call.now.monotonic);
    return Reply(call).member("owner_confirmations", viewsOf(confirmations, call.now.monotonic)).finish();
}

std::vector<ConfirmationView> viewsOf(const OwnerConfirmations& confirmations, std::int64_t now)
{
    std::vector<ConfirmationView> views;
    // The views borrow their texts from the confirmations, so they have to be written out before
    // those change.
    for (const OwnerConfirmation* each : confirmations.undecided(now))
        views.push_back({.id = each->id,
                         .operation = methodName(each->operation),
                         .phrase = each->phrase,
                         .requester = viewOf(each->requester),
                         .expiresIn = secondsLeft(*each, now),
                         .target = each->target.transform(textsOf),
                         .device = each->namedDevice.empty() ? OptionalText() : each->namedDevice,
                         .permission = each->permission});
    return views;
}

Result<Answer> confirmForOwner(const Call& call, OwnerConfirmations& confirmations, const Access& access)
{
    if (!access.mayDecide(call.requester))
        return Error::OwnerProofRequired;
    const std::string_view id = TRY(idOf(call.request.confirmationId));
    const OwnerConfirmation* asked = confirmations.find(id);
    // Compared by principal. An unknown id skips this test and goes on to `confirm`, as does a
    // request that was not made by a device.
    if (asked && call.requester.device && asked->requester.device == principalOf(*call.requester.device))
        return Error::OwnerProofRequired; // one device alone can't remove another
    TRY(confirmations.confirm(id, call.request.confirm.value_or(""), call.now.monotonic));
    return replyDecided(call, id, OwnerConfirmation::State::Confirmed);
}

Result<Answer> declineOwnerConfirmation(const Call& call, OwnerConfirmations& confirmations, const Access& access)
{
    const std::int64_t now = call.now.monotonic;
    // With both ids in the request, `confirmation_id` wins and the requester's way below is not
    // taken.
    if (call.request.confirmationId) {
        if (!access.mayDecide(call.requester))
            return Error::OwnerProofRequired;
        const std::string_view id = TRY(idOf(call.request.confirmationId));
        TRY(confirmations.decline(id, now));
        return replyDecided(call, id, OwnerConfirmation::State::Declined);
    }
    if (call.requester.device)
        return Error::LocalAdminRequired;
    const std::string_view id = TRY(idOf(call.request.ownerConfirmation));
    // Called for its error alone: a limited requester must not withdraw what another process asked
    // for.
    TRY(findOwn(call, confirmations, id));
    TRY(confirmations.withdraw(id, now));
    return replyDecided(call, id, OwnerConfirmation::State::Declined);
}

Result<Answer> awaitOwnerConfirmation(const Call& call, OwnerConfirmations& confirmations)
{
    if (call.requester.device)
        return Error::LocalAdminRequired;
    const std::string_view id = TRY(idOf(call.request.ownerConfirmation));
    const std::int64_t now = call.now.monotonic;
    // Before the lookup, because `asked` refers into the confirmations and is used down to the
    // end.
    confirmations.sweep(now);
    const OwnerConfirmation& asked = *TRY(findOwn(call, confirmations, id));
    if (asked.state == OwnerConfirmation::State::Declined)
        return Error::OwnerConfirmationDeclined;
    // A confirmation that was used is still reported as such when it is no longer open, so a
    // requester who asks late learns that it went through.
    if (asked.state != OwnerConfirmation::State::Used && !asked.isOpen(now))
        return Error::OwnerConfirmationExpired;
    // Whichever comes first: with a wait of 3 seconds and a deadline in 2, the request waits for
    // 2.
    const std::int64_t until = std::min(call.waitsUntil(call.request.waitMilliseconds), asked.deadline);
    if (asked.isUndecided(now) && now < until)
        return Answer::wait(until);
    // Reached when the owner has decided or the wait is over; the state in the reply may therefore
    // still be an undecided one.
    const std::uint32_t left = secondsLeft(asked, now);
    return Reply(call)
        .members(ConfirmationStateView{asked.state, asked.id, asked.phrase, left, viewOf(asked.requester)})
        .finish();
}

} // namespace korvo::host
