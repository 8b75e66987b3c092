#pragma once

#include <chrono>
#include <string>

// How the app writes spans of time, everywhere the same, in the language that the thread speaks.
namespace korvo::durations {

using Seconds = std::chrono::duration<double>;

std::string clock(Seconds time);                  // 0:05, 59:59, 1:00:00
std::string compact(Seconds time);                // 45s, 1m, 1h 5m; never zero
std::string spoken(Seconds time);                 // 1 hour, 1 minute, 1 second
std::string coarseAge(Seconds time);              // 0h, 47h, 2d
std::string step(std::chrono::milliseconds time); // 4.2 sec, 75:00

} // namespace korvo::durations
