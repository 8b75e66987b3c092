/*
 * Keeps confirmations in a fixed set of places and binds each to the first command presented in
 * time.
 */
#include "host/provider/programs/PermissionConfirmations.h"

#include "base/Secret.h"

#include <algorithm>

namespace korvo::host {

// A free place has expires 0 and so is taken before one with a later time.
void PermissionConfirmations::add(const Id& id, const std::optional<AgentIdentity>& requester, std::int64_t expires)
{
    *std::ranges::min_element(confirmations_, {}, &Confirmation::expires) = {
        .id = id, .requester = requester, .expires = expires, .command = {}};
}

Outcome PermissionConfirmations::present(Bytes id, const std::optional<AgentIdentity>& requester,
                                         std::string_view command, std::int64_t now)
{
    constexpr std::size_t longestCommand = 64;
    if (id.size() != Id().size())
        return Error::PermissionConfirmationExpired;
    if (command.empty() || command.size() > longestCommand)
        return Error::InvalidRequest;
    const auto found = std::ranges::find_if(confirmations_, [&](const Confirmation& each) {
        // Skips free places before their ids are compared.
        return each.expires != 0 && equalInConstantTime(each.id, id) && each.requester == requester;
    });
    if (found == confirmations_.end())
        return Error::PermissionConfirmationRequired;
    // At `expires` itself it's too late: the command stays empty and matches nothing. Once bound,
    // time no longer counts.
    if (found->command.empty() && now < found->expires)
        found->command = command;
    return found->command == command ? Outcome() : Outcome(Error::PermissionConfirmationExpired);
}

} // namespace korvo::host
