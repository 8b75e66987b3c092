#pragma once

#include "host/entry/Texts.h"

// What the program tells of itself.
namespace korvo::host {

struct DaemonOptions;

std::string usageText(const Texts& texts);
std::string helpText(const Texts& texts);
std::string versionLine();

// Which state directory the daemon serves, and where it can be reached.
std::string startLine(const Texts& texts, const DaemonOptions& options);

// Usage and help begin with it where an agent asks, so that it finds the commands made for agents. Empty elsewhere.
std::string agentHint(const Texts& texts);

} // namespace korvo::host
