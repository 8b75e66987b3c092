#pragma once

#include <string>
#include <vector>

namespace korvo::host {

// Becomes the program `arguments` names first, by its absolute path, without a way to the network or to any service of
// this computer: it can't open a socket. Returns only on failure.
void korvo_host_probe_exec(const std::vector<std::string>& arguments);

} // namespace korvo::host
