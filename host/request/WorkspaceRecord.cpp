/*
 * Makes a session's folder and then stores its record, in that order, so that the inode in the
 * record is that of a folder that exists.
 */
#include "host/request/WorkspaceRecord.h"

#include "base/FileDescriptor.h"
#include "base/JsonRecord.h"
#include "host/store/Meta.h"

#include <cassert>
#include <sys/stat.h>

namespace korvo::host {
namespace {

constexpr Sql forgetRecord = "DELETE FROM meta WHERE key=?";

} // namespace

Outcome createWorkspaceFolder(Store& store, std::string_view key, WorkspaceRecord record)
{
    assert(record.path.starts_with('/'));
    if (::mkdir(record.path.c_str(), 0700) != 0) {
        // Taken before the store is used, which could change errno.
        const Error reason = errno == EEXIST ? Error::WorkspaceExists : storageError(errno, Error::StorageFailed);
        TRY(store.execute(forgetRecord, key));
        return reason;
    }
    struct stat status {};
    // Doesn't follow a symbolic link, so a link in the folder's place counts as moved.
    if (::lstat(record.path.c_str(), &status) != 0)
        return Error::StorageFailed;
    if (!S_ISDIR(status.st_mode))
        return Error::WorkspaceMoved;
    record.inode = status.st_ino;
    return writeMetaText(store, key, TRY(json::toText(record)));
}

} // namespace korvo::host
