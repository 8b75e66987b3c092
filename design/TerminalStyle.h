#pragma once

#include "client/observe/Property.h"
#include "design/TerminalTheme.h"

#include <optional>
#include <string>

namespace korvo {

enum class FontSmoothing : std::uint8_t { Auto, None, Light, Bold };

constexpr auto names(Enumeration<FontSmoothing>)
{
    return enumeration<FontSmoothing>({{"auto", FontSmoothing::Auto},
                                       {"none", FontSmoothing::None},
                                       {"light", FontSmoothing::Light},
                                       {"bold", FontSmoothing::Bold}});
}

// What somebody has chosen for the terminals; what they left open is absent.
struct TerminalChoices {
    std::optional<TerminalTheme> theme;
    std::optional<std::string> font; // a family, or "system" for the desktop's fixed one
    std::optional<double> lineHeight;
    std::optional<FontSmoothing> smoothing;

    bool operator==(const TerminalChoices&) const = default;

    static double lineHeightNear(double value); // 1 to 1.6, in steps of 0.05
};

// How terminals look: as the settings file says, else as the person chose in the app, else as it comes.
class TerminalStyle {
public:
    Property<TerminalChoices> chosen;
    Property<TerminalChoices> inFile;

    TerminalTheme theme() const { return effective(&TerminalChoices::theme).value_or(TerminalTheme::Meadow); }
    std::string font() const;
    double lineHeight() const;
    FontSmoothing smoothing() const { return effective(&TerminalChoices::smoothing).value_or(FontSmoothing::Auto); }
    const TerminalColors& colors() const { return colorsOf(theme()); }

    // Text sizes in pixels.
    static constexpr int smallestSize = 9, usualSize = 13, largestSize = 28;

private:
    template <class Value>
    std::optional<Value> effective(std::optional<Value> TerminalChoices::* choice) const
    {
        const auto& fixed = inFile().*choice;
        return fixed ? fixed : chosen().*choice;
    }
};

} // namespace korvo
