#pragma once

#include "host/state/DaemonOptions.h"

#include <span>

namespace korvo::host {

struct DaemonArguments {
    DaemonOptions options;
    bool defaultStateDirectory = false; // asked for in place of a path
};

// The words behind "korvo-host". Nothing when they are wrong.
std::optional<DaemonArguments> readDaemonArguments(std::span<const std::string_view> words);

// What was asked for and this build can't do yet, by its option's name without the dashes. Empty when it can do all.
std::string_view missingService(const DaemonOptions& options);

} // namespace korvo::host
