#pragma once

#include "client/defaults/Stored.h"

namespace korvo {

// What a person can set, each a property that anyone may follow and write. A view never keeps such a value itself.
//
//     if (settings.workSteps() == "expanded") …
//
// A setting is the one of the person's settings file, which holds it (`Stored::hold`), else what they chose in the app,
// else the usual.
class Settings {
public:
    struct Prompt {
        std::string title, text, key;
        bool operator==(const Prompt&) const = default;
    };
    struct Command {
        std::string title;
        std::vector<std::string> steps;
        std::string key;
        bool operator==(const Command&) const = default;
    };
    struct Color {
        std::uint32_t light = 0, dark = 0; // 0xRRGGBB
        bool operator==(const Color&) const = default;
    };
    using Keys = std::map<std::string, std::string>; // a command's chord, or nothing for one that has none any more

    explicit Settings(Defaults& defaults);

    Stored<std::string> mode;         // system, light, dark
    Stored<std::string> theme;        // hills, landsEnd, doloresPark, bakerBeach
    Stored<int> textSize;             // -3 to 5
    Stored<std::string> reduceMotion; // system, reduce, full

    // Of the settings file alone.
    Property<std::optional<Color>> accent, canvas, surface, ink, muted, border;

    Stored<int> readingWidth, narrowWidth;
    Stored<bool> showElapsed;
    Stored<std::string> workSteps; // collapsed, expanded
    Stored<bool> returnSends;
    Stored<int> sidebarWidth;

    Stored<bool> leftOptionIsMeta, rightOptionIsMeta;
    Stored<std::string> terminalTheme; // meadow, ghostty, catppuccinMocha, tokyoNight, solarizedDark, paperLight
    Stored<std::string> terminalFont;  // "system" or a family
    Stored<double> terminalLineHeight;
    Stored<std::string> terminalFontSmoothing; // auto, none, light, bold

    Stored<std::string> voice; // clover, fern, brook, ridge
    Stored<double> voiceSpeed;

    Stored<bool> menuBarItem;
    Stored<bool> searchSessions, searchPlaces, searchMessages; // what the desktop's own search may find

    Stored<std::string> liveActivities; // working, needsYou, off
    Stored<bool> notifyWhenClosed;
    Stored<std::string> dockBounce;                             // approvals, needsYou, off
    Stored<std::string> notificationPreviews;                   // always, whenUnlocked, never
    Stored<std::string> soundNeedsYou, soundFailed, soundFinished; // default, chime, knock, drop, none
    Stored<std::string> notificationGroup;                      // session, project
    Stored<std::string> notificationBadge;                      // needsYou, off
    Stored<bool> followFocus;

    // Of the settings file alone.
    Property<Keys> keys;
    Property<std::vector<Prompt>> prompts;
    Property<std::vector<Command>> commands;

    using Shown = Members<&Settings::mode, &Settings::theme, &Settings::textSize, &Settings::reduceMotion,
                          &Settings::readingWidth, &Settings::narrowWidth, &Settings::showElapsed,
                          &Settings::workSteps, &Settings::returnSends, &Settings::sidebarWidth,
                          &Settings::leftOptionIsMeta, &Settings::rightOptionIsMeta, &Settings::terminalTheme,
                          &Settings::terminalFont, &Settings::terminalLineHeight, &Settings::terminalFontSmoothing,
                          &Settings::voice, &Settings::voiceSpeed, &Settings::menuBarItem, &Settings::searchSessions,
                          &Settings::searchPlaces, &Settings::searchMessages, &Settings::liveActivities,
                          &Settings::notifyWhenClosed, &Settings::dockBounce, &Settings::notificationPreviews,
                          &Settings::soundNeedsYou, &Settings::soundFailed, &Settings::soundFinished,
                          &Settings::notificationGroup, &Settings::notificationBadge, &Settings::followFocus>;
};

} // namespace korvo
