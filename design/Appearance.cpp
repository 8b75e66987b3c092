/*
 * Resolves the person's settings against the desktop's wishes and writes the outcome into the
 * shown surroundings and the theme. All of it is read inside the watcher, whose callback is join()
 * again, so a later change of a setting or of the desktop repeats the whole step.
 */
#include "design/Appearance.h"

namespace korvo {
namespace {

CustomColors colorsOf(const Settings& settings)
{
    const auto pairOf = [](const Settings::Color& color) { return Pair{color.light, color.dark}; };
    CustomColors colors;
    const std::pair<Ground, const Property<std::optional<Settings::Color>>&> grounds[] = {
        {Ground::Canvas, settings.canvas}, {Ground::Surface, settings.surface}, {Ground::Ink, settings.ink},
        {Ground::Muted, settings.muted},   {Ground::Border, settings.border},
    };
    // A ground without a chosen colour gets no entry, so the map tells unset from set.
    for (const auto& [ground, color] : grounds)
        if (color())
            colors.grounds.emplace(ground, pairOf(*color()));
    if (const auto& accent = settings.accent())
        colors.accent = pairOf(*accent);
    return colors;
}

// "system" leaves it to the desktop.
bool choose(const std::string& choice, std::string_view yes, bool desktop)
{
    // Any word other than these two counts as no: "light" is not "dark", so it gives false even on
    // a dark desktop.
    return choice == "system" ? desktop : choice == yes;
}

} // namespace

Appearance::Appearance(const Settings& settings, const Surroundings& desktop, Surroundings& shown, Theme& theme)
    : settings_(settings), desktop_(desktop), shown_(shown), theme_(theme)
{
    join();
}

void Appearance::join()
{
    watcher_.read([this] {
        shown_.isDark = choose(settings_.mode(), "dark", desktop_.isDark());
        shown_.wantsContrast = desktop_.wantsContrast();
        shown_.wantsLessMotion = choose(settings_.reduceMotion(), "reduce", desktop_.wantsLessMotion());
        shown_.savesPower = desktop_.savesPower();
        shown_.textScale = desktop_.textScale();
        // A name that no theme has falls back to the first one, Hills.
        theme_.name = valueNamed<AppTheme>(settings_.theme()).value_or(AppTheme());
        theme_.custom = colorsOf(settings_);
    });
}

} // namespace korvo
