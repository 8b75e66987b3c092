#pragma once

#include "host/process/ProcessControl.h"
#include "host/process/Spawn.h"

#include <functional>
#include <string>

namespace korvo::testing {

// A program that a test has started as the host starts agents. When the object goes, so does the program.
class Agent {
public:
    explicit Agent(Result<host::Spawned> spawned); // throws unless it was started
    ~Agent();
    Agent(const Agent&) = delete;
    Agent& operator=(const Agent&) = delete;

    pid_t process() const { return spawned_.process; }
    int connection() const { return spawned_.connection.get(); }

    host::SpawnStatus startStatus(); // once it's decided

    void write(std::string_view text);
    std::string readUntil(std::string_view part); // all up to there, or to its end; throws when it never comes
    std::string readToEnd();

    int wait(); // its exit status, as the host learns it

private:
    host::Spawned spawned_;
    bool ended_ = false;
};

// Returns when one of these events has come; throws after half a minute.
void waitFor(int descriptor, short events);
void waitUntil(const std::function<bool()>& holds); // for what tells nobody that it has changed

} // namespace korvo::testing
