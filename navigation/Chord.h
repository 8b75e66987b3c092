#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace korvo {

// Keys that are pressed together, as they are pressed. `key` is a letter or a sign as it is typed, or one of return, esc,
// delete, fwddelete, tab, space, up, down, left, right, home, end, pageup, pagedown and f1 to f12.
struct Chord {
    std::string key;
    bool control = false;
    bool alt = false;
    bool shift = false;
    bool super = false;

    auto operator<=>(const Chord&) const = default;

    std::string text() const; // "Ctrl Shift J", as it stands beside a command
};

// "ctrl+shift+j", as it stands in the person's settings.
std::optional<Chord> readChord(std::string_view text);

} // namespace korvo
