#pragma once

#include "base/Bytes.h"

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <vector>

// Short helper programs whose output the host needs. Each runs in a session of its own, reads nothing, and is killed
// with all that it started when it takes too long or says too much, and when the host stops.
namespace korvo::host {

enum class Captured {
    done = 0,           // ended with status 0
    failed = -1,        // bad arguments or a refused system call
    timedOut = -2,
    tooMuchOutput = -3,
    exitedBadly = -4,   // ended with another status, or by a signal
    credentialsBusy = -5,
    confined = -6,      // no program gets an account's credentials while sessions are confined
};

struct CaptureRequest {
    std::string program;
    std::vector<std::string> arguments;   // the program's name first
    std::vector<std::string> environment; // "NAME=value"
    int folder;                           // to start in
    std::size_t outputLimit;
    std::chrono::milliseconds timeout;
    bool withErrors = false; // standard error too, which otherwise goes nowhere
};

// Gets the output piece by piece. It counts only when the program is done.
using CaptureOutput = std::function<void(Bytes)>;

// `exitStatus` is empty unless the program ended by itself. The longest timeouts are 5 seconds and 3 minutes.
Captured korvo_host_capture(const CaptureRequest& request, const CaptureOutput& output);

// Nobody else may use the credentials in the folder `account` meanwhile.
Captured korvo_host_capture_scoped(const CaptureRequest& request, const std::string& account,
                                   const CaptureOutput& output);

Captured korvo_host_run(const CaptureRequest& request, const CaptureOutput& output, std::optional<int>& exitStatus);

// The host's own program as "store-key-helper", in the host's environment, for at most 10 seconds.
Captured korvo_host_run_store_key(const std::string& action, const std::string& account, int folder,
                                  const CaptureOutput& output, std::size_t outputLimit, std::optional<int>& exitStatus);

} // namespace korvo::host
