/*
 * Removes the credentials folder of one run, then has the guardian forgotten. While the guardian
 * hasn't let go, the folder stays but the guardian is forgotten all the same. If the removal
 * fails, `forget` isn't reached and the error is returned.
 */
#include "host/session/SessionGuardian.h"

#include "base/FileDescriptor.h"
#include "host/platform/StateEntries.h"
#include "host/state/EraseTree.h"

#include <fcntl.h>

namespace korvo::host {
namespace {

Outcome removeCredentials(const std::string& folder, const core::IncarnationId& incarnation)
{
    if (!folder.starts_with('/'))
        return Error::InvalidPath;
    constexpr int directory = O_RDONLY | O_DIRECTORY | O_NOFOLLOW;
    const auto all = openEntry(AT_FDCWD, folder, directory);
    if (!all)
        return errno == ENOENT ? Outcome() : Error::StorageFailed;
    const std::string name = "korvo-credential-" + incarnation.text();
    const auto own = openEntry(all.get(), name, directory);
    // A folder that is already gone counts as success, so a release can be repeated. A link in its
    // place fails with another error because of O_NOFOLLOW and is refused below.
    if (!own && errno == ENOENT)
        return {};
    if (!own || !korvo_broker_owned_dir(own.get()))
        return Error::UnsafeAccountProfile;
    return eraseTree(all.get(), name);
}

} // namespace

Outcome releaseSessionGuardian(Guardians& guardians, const std::string& credentials,
                               const core::IncarnationId& incarnation)
{
    if (guardians.hasLetGo(incarnation))
        TRY(removeCredentials(credentials, incarnation));
    return guardians.forget(incarnation);
}

} // namespace korvo::host
