#pragma once

#include <filesystem>
#include <fstream>
#include <string>
#include <sys/types.h>
#include <unistd.h>

namespace korvo::testing {

// A control group for processes of the test, where the system lets it make one. They must have ended before it.
class ControlGroup {
public:
    ControlGroup()
    {
        for (const std::string hierarchy : {"/sys/fs/cgroup", "/sys/fs/cgroup/unified"})
            if (std::filesystem::exists(hierarchy + "/cgroup.procs"))
                folder_ = hierarchy + "/korvo-test-" + std::to_string(::getpid());
        std::error_code failed;
        isThere_ = !folder_.empty() && std::filesystem::create_directory(folder_, failed);
    }
    ~ControlGroup()
    {
        std::error_code failed;
        if (isThere_)
            std::filesystem::remove(folder_, failed);
    }
    ControlGroup(const ControlGroup&) = delete;
    ControlGroup& operator=(const ControlGroup&) = delete;

    // With all that it starts from then on. False where there can be no group.
    bool take(pid_t process) const
    {
        return isThere_ && (std::ofstream(folder_ + "/cgroup.procs") << process << std::flush).good();
    }

private:
    std::string folder_;
    bool isThere_ = false;
};

} // namespace korvo::testing
