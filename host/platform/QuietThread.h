#pragma once

#include <functional>
#include <thread>

namespace korvo::host {

// Starts a thread that takes no signals, so that they interrupt those threads which wait for them. Crashes are still
// told. `std::system_error` when the system has no thread to give.
std::thread startQuietThread(std::function<void()> work);

} // namespace korvo::host
