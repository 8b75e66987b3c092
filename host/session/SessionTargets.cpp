/*
 * Checks the session that a request names in three steps, cheapest first: the shape of the names,
 * then the host, then the session's row in the store. The short overload hands the request's own
 * target to the long one, which does all the checking. The target is returned only if the named
 * incarnation equals the stored one.
 */
#include "host/session/SessionTargets.h"

#include "core/protocol/HostRequest.h"
#include "database/Store.h"

namespace korvo::host {
namespace {

constexpr Sql selectIncarnation = "SELECT incarnation FROM sessions WHERE id=?";

} // namespace

Result<core::SessionTarget> checkSessionTarget(Call& call, Store& store, const HostId& host)
{
    return checkSessionTarget(call, call.request.target, store, host);
}

Result<core::SessionTarget> checkSessionTarget(Call& call, const std::optional<SessionReference>& named, Store& store,
                                               const HostId& host)
{
    if (!named || !isSafeName(named->host) || !isSafeName(named->session) || !isSafeName(named->incarnation))
        return Error::InvalidTarget;
    if (named->host != host.text())
        return Error::WrongHost;
    auto row = TRY(store.prepare(selectIncarnation, named->session));
    if (!TRY(row.step()))
        return Error::SessionNotFound;
    const std::string_view current = row.columnText(0);
    // Built from the stored incarnation, so a row that yields no target is `CorruptStorage` before
    // it is compared with the named one.
    const auto target = SessionReference{named->host, named->session, current}.target();
    if (!target)
        return Error::CorruptStorage;
    if (current == named->incarnation)
        return *target;
    call.detail = {};
    call.detail.current = {host.text(), std::string(named->session), std::string(current)};
    return Error::WrongTarget;
}

} // namespace korvo::host
