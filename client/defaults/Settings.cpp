/*
 * Gives each stored setting its key, its usual value and the check that a value must pass. The
 * checks are plain functions made from templates, so that each fits the function pointer that
 * Stored keeps. Stored asks them both when it reads a value and before it saves one, and falls
 * back to the usual value or the last choice. The usual value itself isn't checked, so it has to
 * be one that passes. Each setting keeps a reference to the Defaults, which must outlive them.
 */
#include "client/defaults/Settings.h"

namespace korvo {
namespace {

// Lets a string literal be a template argument, which a bare literal can't be.
template <std::size_t size>
struct Name {
    constexpr Name(const char (&text)[size]) { std::copy_n(text, size, letters.begin()); }
    // The size counts the closing null, so "dark" is kept as 5 characters and seen as 4.
    constexpr std::string_view view() const { return {letters.data(), size - 1}; }
    // Public, as the language asks of the members of a type used for template arguments.
    std::array<char, size> letters{};
};

template <Name... names>
bool oneOf(const std::string& value)
{
    // Compares whole names, with upper and lower case apart: "Dark" is not "dark".
    return ((value == names.view()) || ...);
}

// The value's type is that of the lower bound, so a setting of type double needs 1.0 and not 1.
template <auto least, auto most>
bool within(const decltype(least)& value)
{
    // Both ends count as within: -3 and 5 pass for the text size, and 6 doesn't.
    return value >= least && value <= most;
}

bool isFont(const std::string& family)
{
    // Counts bytes, not letters, and doesn't ask whether such a font is there.
    return !family.empty() && family.size() <= 80;
}

constexpr auto isSound = oneOf<"default", "chime", "knock", "drop", "none">;

} // namespace

// The keys are older than the settings file, whose own they have become since.
Settings::Settings(Defaults& defaults)
    : mode(defaults, "korvo.appearance", "system", oneOf<"system", "light", "dark">),
      theme(defaults, "korvo.theme", "hills", oneOf<"hills", "landsEnd", "doloresPark", "bakerBeach">),
      textSize(defaults, "korvo.textSize", 0, within<-3, 5>),
      reduceMotion(defaults, "appearance.reduceMotion", "system", oneOf<"system", "reduce", "full">),
      readingWidth(defaults, "chat.readingWidth", 620, within<480, 1200>),
      narrowWidth(defaults, "chat.narrowWidth", 560, within<320, 900>),
      showElapsed(defaults, "chat.showElapsed", true),
      workSteps(defaults, "chat.workSteps", "collapsed", oneOf<"collapsed", "expanded">),
      returnSends(defaults, "composer.returnSends", true),
      sidebarWidth(defaults, "sidebar.width", 290, within<200, 480>),
      leftOptionIsMeta(defaults, "korvo.terminal.leftOptionMeta", false),
      rightOptionIsMeta(defaults, "korvo.terminal.rightOptionMeta", false),
      terminalTheme(defaults, "korvo.terminal.theme", "meadow",
                    oneOf<"meadow", "ghostty", "catppuccinMocha", "tokyoNight", "solarizedDark", "paperLight">),
      terminalFont(defaults, "korvo.terminal.font", "system", isFont),
      terminalLineHeight(defaults, "korvo.terminal.lineHeight", 1.25, within<1.0, 1.6>),
      terminalFontSmoothing(defaults, "korvo.terminal.fontSmoothing", "auto", oneOf<"auto", "none", "light", "bold">),
      voice(defaults, "korvo.voice.name", "clover", oneOf<"clover", "fern", "brook", "ridge">),
      voiceSpeed(defaults, "korvo.voice.speed", 1.0, within<0.8, 1.5>),
      menuBarItem(defaults, "KorvoMenuBarItem", true),
      searchSessions(defaults, "korvo.spotlight.sessions", true),
      searchPlaces(defaults, "korvo.spotlight.places", true),
      searchMessages(defaults, "korvo.spotlight.messageText", false),
      liveActivities(defaults, "korvo.notifications.liveActivities", "working", oneOf<"working", "needsYou", "off">),
      notifyWhenClosed(defaults, "macos.notifyWhenClosed", true),
      dockBounce(defaults, "macos.dockBounce", "approvals", oneOf<"approvals", "needsYou", "off">),
      notificationPreviews(defaults, "notifications.previews", "whenUnlocked", oneOf<"always", "whenUnlocked", "never">),
      soundNeedsYou(defaults, "notifications.sounds.needsYou", "knock", isSound),
      soundFailed(defaults, "notifications.sounds.failed", "drop", isSound),
      soundFinished(defaults, "notifications.sounds.finished", "chime", isSound),
      notificationGroup(defaults, "notifications.group", "session", oneOf<"session", "project">),
      notificationBadge(defaults, "notifications.badge", "needsYou", oneOf<"needsYou", "off">),
      followFocus(defaults, "notifications.followFocus", true)
{}

} // namespace korvo
