#pragma once

#include <string>
#include <string_view>

// The host's log goes to the system's journal and to the standard error that the host was started with. Whoever logs
// never waits: a thread of the log's own writes.
namespace korvo::host {

// False when the log can't be had; the host then runs without it. The journal is named in tests only.
bool korvo_host_log_begin(std::string journal = "/run/systemd/journal/socket");

// Returns when everything logged is written, or can't be.
void korvo_host_log_end();

// One or more whole lines, each with its newline, from any thread. More than `longestLogMessage` bytes, or more than the
// log's thread keeps up with, are dropped. The journal leaves out lines of 1,024 characters and more.
inline constexpr std::size_t longestLogMessage = 1024;
void korvo_host_log(std::string_view lines);

// How much the host says of its work, chosen by KORVO_HOST_LOG when it is first asked for.
enum class LogDetail { ordinary, requests, connections };
LogDetail korvo_host_log_detail();

} // namespace korvo::host
