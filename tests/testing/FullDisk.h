#pragma once

#include "base/testing/TemporaryFolder.h"
#include "tests/testing/RunningHost.h"

#include <filesystem>
#include <fstream>

namespace korvo::testing {

// The disk of a daemon, to be filled when the daemon has begun to serve.
class FullDisk {
public:
    std::vector<std::string> environment() const { return preloading("full-disk.so", "FULL_DISK=" + order_); }
    void fill(std::string_view order) { std::ofstream(order_) << order; }
    void empty() { std::filesystem::remove(order_); }

private:
    const TemporaryFolder place_;
    const std::string order_ = place_ / "order";
};

} // namespace korvo::testing
