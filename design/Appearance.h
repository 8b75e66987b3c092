#pragma once

#include "client/defaults/Settings.h"
#include "design/Theme.h"

namespace korvo {

// Joins what the desktop asks for and what the person chose into what is shown, and keeps it so.
class Appearance {
public:
    Appearance(const Settings& settings, const Surroundings& desktop, Surroundings& shown, Theme& theme);

private:
    void join();

    const Settings& settings_;
    const Surroundings& desktop_;
    Surroundings& shown_;
    Theme& theme_;
    Watcher watcher_{[this] { join(); }};
};

} // namespace korvo
