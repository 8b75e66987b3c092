#pragma once

#include <functional>

namespace korvo::testing {

// While one lives, every `fsync` of the test program comes to it instead, libraries' too, on the thread that flushes.
// It returns 0, or sets errno and returns -1.
struct Flushes {
    explicit Flushes(std::function<int(int file)> instead);
    ~Flushes();
    Flushes(const Flushes&) = delete;
    Flushes& operator=(const Flushes&) = delete;

    static int reallyFlush(int file);
};

} // namespace korvo::testing
