#pragma once

#include <functional>

namespace korvo::host::testing {

// Every `fsync` of the test program comes by here, SQLite's too.
struct Flushes {
    // Called in place of `fsync`, on the thread that flushes, until the object is gone. It returns 0, or -1 and an errno.
    explicit Flushes(std::function<int(int file)> instead);
    ~Flushes();

    static int reallyFlush(int file);
};

} // namespace korvo::host::testing
