#pragma once

#include "base/FileDescriptor.h"
#include "base/testing/TemporaryFolder.h"
#include "tests/testing/RunningHost.h"

#include <fcntl.h>
#include <stdexcept>
#include <sys/file.h>

namespace korvo::testing {

// The disk of a daemon that is started in this environment: while it is held, no flush of a database's log begins.
class HeldFlushes {
public:
    std::vector<std::string> environment() const { return preloading("held-flushes.so", "FLUSH_GATE=" + gate_); }
    void hold() { lock(LOCK_EX); }
    void release() { lock(LOCK_UN); }

private:
    void lock(int operation)
    {
        if (::flock(file_.get(), operation) != 0)
            throw std::runtime_error("can't lock " + gate_);
    }

    const TemporaryFolder place_;
    const std::string gate_ = place_ / "gate";
    const FileDescriptor file_ = openEntry(AT_FDCWD, gate_, O_RDWR | O_CREAT, 0600);
};

} // namespace korvo::testing
