#pragma once

#include "client/observe/Property.h"
#include "navigation/Chord.h"

#include <functional>
#include <list>
#include <map>
#include <string>

namespace korvo {

// Everything that a key or a menu can start, by its id. Whoever can do it offers a function and takes it back by itself:
//
//     Offer send = commands.offer("session.send", [&] { composer.send(); }, [&] { return composer.canSend(); });
//
// A window's keys come here through one filter, and views take a command's keys from here, so that both agree.
class Commands {
    struct Entry {
        std::string id;
        std::function<void()> run;
        std::function<bool()> canRun;
    };

public:
    class Offer {
    public:
        Offer() = default;
        Offer(Offer&& other) noexcept : commands_(std::exchange(other.commands_, nullptr)), entry_(other.entry_) {}
        Offer& operator=(Offer&& other) noexcept
        {
            std::swap(commands_, other.commands_);
            std::swap(entry_, other.entry_);
            return *this;
        }
        ~Offer();

    private:
        friend Commands;
        Offer(Commands* commands, std::list<Entry>::iterator entry) : commands_(commands), entry_(entry) {}

        Commands* commands_ = nullptr;
        std::list<Entry>::iterator entry_;
    };

    // Of several who offer the same, the last one that can do it now does it.
    [[nodiscard]] Offer offer(std::string id, std::function<void()> run, std::function<bool()> canRun = {});

    // The person's own chords, as in the settings: "ctrl+k", or nothing for a command that shall have none.
    Property<std::map<std::string, std::string>> own;

    bool canRun(std::string id) const;
    bool run(std::string id); // whether somebody did it
    std::string keysOf(std::string id) const; // "Ctrl N", or nothing

    // What has the focus: "text", "terminal" or anything else. Some keys belong to what is written there.
    bool press(std::string key, bool control, bool alt, bool shift, bool super, std::string focus);

    using Shown = Members<&Commands::canRun, &Commands::run, &Commands::keysOf, &Commands::press>;

private:
    const Entry* find(std::string_view id) const;
    std::optional<Chord> chordOf(const std::string& id) const;

    std::list<Entry> entries_;
    Property<int> changes_; // of the entries
};

} // namespace korvo
