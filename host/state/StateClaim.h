#pragma once

#include "base/FileDescriptor.h"

namespace korvo::host {

// The place of a state directory, held by a lock file beside it. So it is held also while there is no directory yet, or
// while it is being replaced or erased. Whoever opens, makes or erases a state directory begins here.
class StateClaim {
public:
    // `InvalidStateDirectory` for a path that can't be one; `UnsafeStateDirectory` or `UnsafeStateFile` where others
    // could put something else in the directory's place; `StorageFull`; `whenHeld` when somebody holds it already.
    static Result<StateClaim> take(const std::string& path, Error whenHeld = Error::HostAlreadyRunning);

    ~StateClaim();
    StateClaim(StateClaim&&) noexcept = default;
    StateClaim& operator=(StateClaim&&) = delete;

    const std::string& path() const { return path_; } // with all links before the last part resolved
    std::string name() const { return path_.substr(path_.rfind('/') + 1); }
    int parent() const { return parent_.get(); }

    // So begin the names of the records about this directory that lie beside it.
    const std::string& recordName() const { return recordName_; }
    std::string unfinishedPrefix() const { return recordName_ + ".tmp-"; } // while one of them is being written

private:
    StateClaim(std::string path, FileDescriptor parent);
    Outcome lock();

    std::string path_;
    std::string recordName_;
    FileDescriptor parent_;
    FileDescriptor lock_;
    bool created_ = false;
};

} // namespace korvo::host
