/*
 * Keeps what can be done now as a list of offers and leads an id or a pressed chord to one of
 * them. press first gives way to the focus, then walks the offers from the newest back, compares
 * their chords, and hands the id to run, which searches again through find. Chords come from the
 * person's own map before the usual table. An Offer holds a pointer to its Commands, so it mustn't
 * outlive them.
 */
#include "navigation/Commands.h"

#include <algorithm>
#include <ranges>

namespace korvo {
namespace {

// The usual chords. Ctrl does here what another system's own key does there.
constexpr std::pair<std::string_view, std::string_view> usual[] = {
    {"client.palette.toggle", "ctrl+shift+p"},
    {"pane.go_to", "ctrl+p"},
    {"file.quickOpen", "ctrl+k"},
    {"app.settings", "ctrl+,"},
    {"help.shortcuts", "ctrl+/"},
    {"client.debug.copy", "ctrl+shift+,"},
    {"client.voice.manager", "ctrl+alt+space"},
    {"file.openInNewWindow", "ctrl+alt+o"},
    {"client.close", "ctrl+w"},
    {"client.window.fullscreen.toggle", "f11"},
    {"file.newSession", "ctrl+n"},
    {"session.new.on_host", "ctrl+alt+n"},
    {"view.refresh", "ctrl+r"},
    {"session.send", "ctrl+return"},
    {"session.focusComposer", "ctrl+l"},
    {"session.attach", "ctrl+u"},
    {"session.stop", "ctrl+."},
    {"client.tab.new", "ctrl+t"},
    {"client.tab.close", "ctrl+shift+w"},
    {"client.tab.next", "ctrl+tab"},
    {"client.tab.previous", "ctrl+shift+tab"},
    {"session.undo_close", "ctrl+shift+t"},
    {"pane.split.right", "ctrl+d"},
    {"pane.focus.left", "ctrl+alt+left"},
    {"pane.focus.right", "ctrl+alt+right"},
    {"pane.focus_next", "ctrl+]"},
    {"pane.focus_previous", "ctrl+["},
    {"pane.zoom", "ctrl+shift+return"},
    {"pane.balance", "ctrl+alt+e"},
    {"pane.close", "ctrl+w"},
    {"go.nextNeedsYou", "ctrl+j"},
    {"go.previousNeedsYou", "ctrl+shift+j"},
    {"go.previousTurn", "ctrl+alt+["},
    {"go.nextTurn", "ctrl+alt+]"},
    {"client.scroll.top", "ctrl+home"},
    {"client.scroll.bottom", "ctrl+end"},
    {"client.scroll.page_up", "ctrl+pageup"},
    {"client.scroll.page_down", "ctrl+pagedown"},
    {"client.sidebar.toggle", "ctrl+b"},
    {"view.inspector", "ctrl+alt+0"},
    {"view.all", "ctrl+1"},
    {"view.needsYou", "ctrl+2"},
    {"view.working", "ctrl+3"},
    {"view.idle", "ctrl+4"},
    {"client.font.increase", "ctrl+plus"},
    {"client.font.decrease", "ctrl+-"},
    {"client.font.reset", "ctrl+0"},
    {"client.find.open", "ctrl+f"},
    {"client.find.next", "ctrl+g"},
    {"client.find.previous", "ctrl+shift+g"},
};

// A program in a terminal lives by Ctrl and a letter; a text field by the keys that move its caret.
bool belongsToFocus(const Chord& chord, std::string_view focus)
{
    const bool isLetter = chord.key.size() == 1 && chord.key[0] >= 'a' && chord.key[0] <= 'z';
    // Ctrl+W goes to the program in the terminal, whereas Ctrl+Shift+W and anything with Super
    // stay free for commands. Ctrl+Tab stays free too, as Tab isn't among these keys.
    if (focus == "terminal")
        return !chord.super && !(chord.control && (chord.shift || chord.alt)) &&
               (isLetter || chord.key == "[" || chord.key == "]" || chord.key == "return" || chord.key == "/");
    if (focus == "text")
        return chord.key == "home" || chord.key == "end";
    return false;
}

} // namespace

Commands::Offer::~Offer()
{
    // Empty after a move or by default, and then there is nothing to take back.
    if (!commands_)
        return;
    // Erasing from a std::list leaves the places that other offers hold valid.
    commands_->entries_.erase(entry_);
    commands_->changes_ = commands_->changes_() + 1;
}

Commands::Offer Commands::offer(std::string id, std::function<void()> run, std::function<bool()> canRun)
{
    const auto entry = entries_.insert(entries_.end(), {std::move(id), std::move(run), std::move(canRun)});
    changes_ = changes_() + 1;
    return Offer(this, entry);
}

const Commands::Entry* Commands::find(std::string_view id) const
{
    // The number isn't used here. The entries are a plain list, and changes_ is the Property that
    // moves with them, on each offer and each withdrawal.
    changes_();
    for (const Entry& entry : entries_ | std::views::reverse)
        if (entry.id == id && (!entry.canRun || entry.canRun()))
            return &entry;
    return nullptr;
}

bool Commands::canRun(std::string id) const
{
    return find(id);
}

bool Commands::run(std::string id)
{
    const Entry* const entry = find(id);
    if (!entry)
        return false;
    const auto run = entry->run; // it may take its offer back
    run();
    return true;
}

std::optional<Chord> Commands::chordOf(const std::string& id) const
{
    // An own entry wins even when it is empty: readChord gives nothing for "", so the command has
    // no chord and the usual one isn't consulted.
    const auto& chosen = own();
    if (const auto found = chosen.find(id); found != chosen.end())
        return readChord(found->second);
    const auto found = std::ranges::find(usual, id, [](const auto& entry) { return entry.first; });
    return found == std::end(usual) ? std::nullopt : readChord(found->second);
}

std::string Commands::keysOf(std::string id) const
{
    const auto chord = chordOf(id);
    return chord ? chord->text() : std::string();
}

bool Commands::press(std::string key, bool control, bool alt, bool shift, bool super, std::string focus)
{
    // The comparison is exact, so the key has to come as readChord spells it: "n" and not "N", "+"
    // and not "plus".
    const Chord chord{std::move(key), control, alt, shift, super};
    if (belongsToFocus(chord, focus))
        return false;
    // Two ids may share a chord, as client.close and pane.close do with ctrl+w; the newest offer
    // that can run gets it. A command without a chord equals no pressed one.
    for (const Entry& entry : entries_ | std::views::reverse)
        if (chordOf(entry.id) == chord && (!entry.canRun || entry.canRun()))
            return run(std::string(entry.id));
    return false;
}

} // namespace korvo
