/*
 * Turns a written chord into a Chord and a Chord into the words that people see. Both work on the
 * same spelling of keys: readChord lowers what it reads, and text looks that key up among the
 * named ones. The order of the held keys is lost in between, so "Shift+Ctrl+J" comes back as "Ctrl
 * Shift J".
 */
#include "navigation/Chord.h"

#include <algorithm>
#include <array>
#include <utility>

namespace korvo {
namespace {

constexpr std::pair<std::string_view, std::string_view> named[] = {
    {"return", "Return"}, {"esc", "Esc"},   {"delete", "Backspace"}, {"fwddelete", "Del"},   {"tab", "Tab"},
    {"space", "Space"},   {"up", "↑"},      {"down", "↓"},           {"left", "←"},          {"right", "→"},
    {"home", "Home"},     {"end", "End"},   {"pageup", "Page ↑"},    {"pagedown", "Page ↓"}, {"plus", "+"},
};

// Letters outside A to Z pass unchanged, so the bytes of a UTF-8 sign stay whole.
char lower(char letter) { return letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter + 32) : letter; }
char upper(char letter) { return letter >= 'a' && letter <= 'z' ? static_cast<char>(letter - 32) : letter; }

} // namespace

std::string Chord::text() const
{
    std::string text;
    for (const auto& [held, name] : {std::pair(control, "Ctrl "), std::pair(alt, "Alt "), std::pair(shift, "Shift "),
                                     std::pair(super, "Super ")})
        if (held)
            text += name;
    const auto known = std::ranges::find(named, key, [](const auto& entry) { return entry.first; });
    if (known != std::end(named))
        return text.append(known->second);
    const std::size_t start = text.size();
    text += key;
    // Starts behind the held names, or "Ctrl " would become "CTRL ".
    std::transform(text.begin() + start, text.end(), text.begin() + start, upper);
    return text;
}

std::optional<Chord> readChord(std::string_view text)
{
    Chord chord;
    while (!text.empty()) {
        // Without a further + the rest is the last part. "ctrl+" ends without a key and is
        // refused, and "+" begins with an empty part.
        const std::size_t end = std::min(text.find('+'), text.size());
        std::string part(text.substr(0, end));
        std::ranges::transform(part, part.begin(), lower);
        text.remove_prefix(std::min(end + 1, text.size()));
        bool Chord::* held = nullptr;
        for (const auto& [name, member] : {std::pair("ctrl", &Chord::control), std::pair("alt", &Chord::alt),
                                           std::pair("shift", &Chord::shift), std::pair("super", &Chord::super)})
            if (part == name)
                held = member;
        // Naming a held key twice changes nothing; a second other key, as in "a+b", refuses the
        // whole text. The sign + has to be written "plus", because + parts the keys.
        if (held)
            chord.*held = true;
        else if (part.empty() || !chord.key.empty())
            return std::nullopt;
        else
            chord.key = part == "plus" ? "+" : std::move(part);
    }
    return chord.key.empty() ? std::nullopt : std::optional(chord);
}

} // namespace korvo
