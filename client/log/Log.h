#pragma once

#include "base/Result.h"

#include <fmt/format.h>
#include <string>
#include <string_view>

// What the app tells of its work goes to the system's journal, by category, and to a terminal that it was started from:
//
//     logs::storage.failure("Save draft", error);        // Save draft failed: StorageFull
//     logs::sync.info("{} events in {} ms", count, time);
//
// Anybody may be shown it: no text, name, path or address of a person's ever goes in. `journalctl -t korvo` reads it,
// `KORVO_CATEGORY=sync` narrows it. Nobody waits for the journal; what it can't take at once is lost.
namespace korvo {

class Log {
public:
    enum class Level : std::uint8_t { error = 3, info = 6, debug = 7 }; // as in the journal

    constexpr explicit Log(std::string_view category) : category_(category) {}

    template <class... Values>
    void error(fmt::format_string<Values...> text, Values&&... values) const
    {
        write(Level::error, text, fmt::make_format_args(values...));
    }
    template <class... Values>
    void info(fmt::format_string<Values...> text, Values&&... values) const
    {
        write(Level::info, text, fmt::make_format_args(values...));
    }
    // Only written with KORVO_LOG=debug.
    template <class... Values>
    void debug(fmt::format_string<Values...> text, Values&&... values) const
    {
        if (writesDebug())
            write(Level::debug, text, fmt::make_format_args(values...));
    }

    // By the error's name alone; one that was canceled is no failure.
    void failure(std::string_view operation, Error error) const;

    static bool writesDebug();

private:
    void write(Level level, fmt::string_view text, fmt::format_args values) const;

    std::string_view category_;
};

namespace logs {

inline constexpr Log relay("relay");
inline constexpr Log sync("sync");
inline constexpr Log host("host");
inline constexpr Log conversation("conversation");
inline constexpr Log storage("storage");
inline constexpr Log voice("voice");
inline constexpr Log voiceTrace("voice.trace");
inline constexpr Log voiceCore("voice.core");
inline constexpr Log push("push");
inline constexpr Log pairing("pairing");
inline constexpr Log lifecycle("lifecycle");
inline constexpr Log attachments("attachments");
inline constexpr Log interface("ui");

// Has this program log to another journal's socket, and to no terminal.
void useJournal(const std::string& socket);

} // namespace logs

} // namespace korvo
