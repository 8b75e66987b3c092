/*
 * Answers which colour, size or duration a view should use at this moment. The grounds and the
 * accent look in `custom` first, then in the named theme or the palette, and `pick` turns the
 * resulting light and dark pair into one colour by what the surroundings say. The theme stores no
 * results: its getters work them out at each call, so a change in the properties or the
 * surroundings shows at the next read. The nested structs group related answers, and those that
 * depend on the theme hold a reference back to it.
 */
#pragma once

#include "design/Motion.h"
#include "design/Palette.h"
#include "design/Surroundings.h"
#include "design/Type.h"

#include <map>
#include <optional>

namespace korvo {

// What the person has coloured by hand, on top of a named theme.
struct CustomColors {
    // Holds just the roles that were changed; a role without an entry falls back to the named
    // theme.
    std::map<Ground, Pair> grounds;
    // When absent, the palette's accent is used. It is a pair, so a person's accent has a light
    // and a dark form too.
    std::optional<Pair> accent;

    bool operator==(const CustomColors&) const = default;
};

// Every colour, distance, typeface and duration by what it is for. Views that use one follow it when it changes.
//
//     Label { role: "row"; color: Theme.muted }
//     Column { spacing: Theme.space.small }
class Theme {
public:
    // Keeps a reference, so the surroundings must outlive the theme.
    explicit Theme(const Surroundings& surroundings) : surroundings_(surroundings) {}
    // The nested structs refer to the theme they were made in. In a copy they would still point to
    // the first one and answer with its colours.
    Theme(const Theme&) = delete;
    Theme& operator=(const Theme&) = delete;

    Property<AppTheme> name;
    // Reaches the grounds and the accent, and with them what is derived from these, such as
    // `hover` or `selection`. Colours picked straight from the palette, such as `warning`, stay as
    // they are.
    Property<CustomColors> custom;

    bool dark() const { return surroundings_.isDark(); }
    bool strong() const { return surroundings_.wantsContrast(); } // more contrast
    bool calm() const { return surroundings_.wantsLessMotion(); } // less motion
    // Less motion and saving power each suffice to stop endless movement, while `calm` alone
    // decides about movement that ends.
    bool loops() const { return !calm() && !surroundings_.savesPower(); } // what moves without end may do so
    double textScale() const { return surroundings_.textScale(); }
    // The limit itself counts: at a scale of 1.5 the layout is already the roomy one.
    bool roomy() const { return textScale() >= 1.5; } // words are so large that they need another layout

    // From here to `sidebarSelected`, colours come through `ground`, so a person can replace each
    // of them by its role, save `mutedOnWash`, which is mixed from two of them.
    Color canvas() const { return ground(Ground::Canvas); }
    Color surface() const { return ground(Ground::Surface); }
    Color ink() const { return ground(Ground::Ink); }
    Color muted() const { return ground(Ground::Muted); }
    // Mixed from the two current grounds, so it follows custom colours without a role of its own.
    Color mutedOnWash() const { return mix(muted(), ink(), 0.3); } // can be read on a tinted ground too
    Color border() const { return ground(Ground::Border); }
    Color groupedPage() const { return ground(Ground::GroupedPage); }
    Color groupedRow() const { return ground(Ground::GroupedRow); }
    Color groupedRowRaised() const { return ground(Ground::GroupedRowRaised); }
    Color sidebar() const { return ground(Ground::Sidebar); }
    Color sidebarRaised() const { return ground(Ground::SidebarRaised); }
    Color sidebarSelected() const { return ground(Ground::SidebarSelected); }

    Color accent() const;     // the one thing to do, what is on, what was added or went well
    Color overAccent() const; // words on it
    // Built on `accent()` and not on the palette, so the glow keeps to a person's own accent.
    Color voiceGlow() const { return mix(accent(), {0xFFFFFF}, 0.4); }
    Color warning() const { return pick(palette::warningWords); } // words about what waits for the person
    Color poppy() const { return pick(palette::poppy.solid); }    // marks of what waits for the person, nothing else
    Color overPoppy() const { return pick(palette::poppy.onSolid); }
    Color danger() const { return pick(palette::dangerWords); } // failed or removed
    Color destructiveFill() const { return pick(palette::danger.solid); }
    Color sage() const { return pick(palette::sage); }
    // Both marks are the same colour at two strengths: the word, at 0.45, stands out from what
    // surrounds it, at 0.22.
    Color found() const { return faint(poppy(), 0.22); } // what a search has found, and the word in it
    Color foundWord() const { return faint(poppy(), 0.45); }

    // Edges are thin; with more contrast they can't be overlooked.
    Color edge() const { return strong() ? muted() : border(); }
    // Goes together with `edge`: with more contrast the line gets both the stronger colour and
    // twice the width.
    double edgeWidth() const { return strong() ? 1 : 0.5; }
    // Without extra contrast it is still drawn from `muted`, not from `border`, only a little
    // fainter.
    Color choiceEdge() const { return strong() ? muted() : faint(muted(), 0.8); }

    // Washes over any ground.
    Color hover() const { return faint(ink(), 0.08); }
    // Stronger than `hover`, 0.14 against 0.08, so that a press can be told from the pointer
    // merely resting there.
    Color pressed() const { return faint(ink(), 0.14); }
    // Ink at the same opacity doesn't show equally on dark and light grounds, hence two values.
    Color well() const { return faint(ink(), dark() ? 0.10 : 0.06); }  // a button that isn't the first choice
    // On dark the field is a wash that lets its ground through; on light it is the canvas colour
    // itself, which covers what lies below.
    Color field() const { return dark() ? faint(ink(), 0.07) : canvas(); } // where one types
    Color selection() const { return faint(accent(), 0.35); }              // of words
    Color codeGround() const { return pick(palette::codeGround); }
    // Black in both light and dark, since a picture doesn't change with the theme.
    Color scrim() const { return {0x000000, 0.6}; }                // behind signs on a picture
    // A dark window needs more black over it before it visibly steps back.
    Color veil() const { return {0x000000, dark() ? 0.5 : 0.2}; } // over a window behind a sheet

    // Tinted containers and the words on them.
    struct Shades {
        // A reference, not a copy of colours: `pick` runs at each call, so the shades change along
        // with light and dark.
        const Theme& theme;
        // Must live as long as the theme does; the three below refer to ladders of the palette.
        const Ladder& ladder;

        Color container() const { return theme.pick(ladder.container); }
        Color words() const { return theme.pick(ladder.onContainer); }
        Color border() const { return theme.pick(ladder.border); }

        using Shown = Members<&Shades::container, &Shades::words, &Shades::border>;
    };
    // Taken from the palette's ladder, so these tints stay the same when `custom` sets another
    // accent. Handing over `*this` during construction is fine here, because the structs only bind
    // the reference and read nothing yet.
    const Shades accentShades{*this, palette::accent};
    const Shades poppyShades{*this, palette::poppy};
    const Shades dangerShades{*this, palette::danger};

    struct CodeColors {
        const Theme& theme;

        Color keyword() const { return theme.pick(palette::codeKeyword); }
        Color string() const { return theme.pick(palette::codeString); }
        Color number() const { return theme.pick(palette::codeNumber); }
        // The one code colour that isn't the palette's own: it follows the `Muted` ground, custom
        // colours included.
        Color comment() const { return theme.muted(); }
        Color added() const { return theme.pick(palette::codeAdded); }
        Color addedBackground() const { return theme.pick(palette::codeAddedBackground); }
        Color removed() const { return theme.pick(palette::codeRemoved); }
        Color removedBackground() const { return theme.pick(palette::codeRemovedBackground); }
        Color hunkBackground() const { return theme.pick(palette::codeHunkBackground); }

        using Shown = Members<&CodeColors::keyword, &CodeColors::string, &CodeColors::number, &CodeColors::comment,
                              &CodeColors::added, &CodeColors::addedBackground, &CodeColors::removed,
                              &CodeColors::removedBackground, &CodeColors::hunkBackground>;
    };
    const CodeColors code{*this};

    // Distances: 2 and 4 within a thing, 8 between its parts, 12 and 16 around it, 20 to 24 between things, 32 between
    // groups.
    struct Space {
        // Fixed lengths: unlike the text styles below, they aren't multiplied by the text scale.
        int hair = 2, tight = 4, compact = 6, small = 8, medium = 12, large = 16, section = 20, wide = 24, vast = 32;

        using Shown = Members<&Space::hair, &Space::tight, &Space::compact, &Space::small, &Space::medium, &Space::large,
                              &Space::section, &Space::wide, &Space::vast>;
    };
    const Space space;

    // They grow with the thing.
    struct Radius {
        int small = 6, button = 7, row = 9, field = 10, medium = 12, tile = 14, card = 16, bubble = 18, composer = 22;

        using Shown = Members<&Radius::small, &Radius::button, &Radius::row, &Radius::field, &Radius::medium, &Radius::tile,
                              &Radius::card, &Radius::bubble, &Radius::composer>;
    };
    const Radius radius;

    // Doesn't grow with `textScale`, so a view with large words has to allow for that itself.
    int control = 28; // a button's height
    int reading = 620; // words are never set wider

    struct Layout {
        // The widths of things that open over a window, and one height, for the palette.
        int sheet = 560, form = 480, palette = 600, paletteHeight = 460;
        // The usual width lies between the bounds: 220, 272, 400. `sidebarRoomy` lies beyond the
        // upper one, at 460.
        int sidebarLeast = 220, sidebar = 272, sidebarMost = 400, sidebarRoomy = 460;
        // Ordered like the sidebar's: least 260, usual 300, most 440.
        int inspectorLeast = 260, inspector = 300, inspectorMost = 440;

        using Shown = Members<&Layout::sheet, &Layout::form, &Layout::palette, &Layout::paletteHeight,
                              &Layout::sidebarLeast, &Layout::sidebar, &Layout::sidebarMost, &Layout::sidebarRoomy,
                              &Layout::inspectorLeast, &Layout::inspector, &Layout::inspectorMost>;
    };
    const Layout layout;

    // What words are, by the name that `Label` takes as its role.
    struct Type {
        // Needed for the text scale, which `set` reads afresh for each style.
        const Theme& theme;

        // The numbers are the size in pixels at scale 1, then the weight. Each style passes
        // through `set`; one that didn't would stay small when the person asks for larger words.
        TextStyle welcome() const { return set({26, 600}); }
        TextStyle headline() const { return set({22, 600}); }
        TextStyle title() const { return set({17, 600}); }
        TextStyle section() const { return set({15, 600}); }
        // Where the weight is left out, the default of 400 from `TextStyle` holds, and so does the
        // face for words.
        TextStyle message() const { return set({14}); }
        TextStyle cardTitle() const { return set({14, 600}); }
        TextStyle row() const { return set({13}); }
        TextStyle rowMedium() const { return set({13, 500}); }
        TextStyle rowStrong() const { return set({13, 600}); }
        TextStyle line() const { return set({12}); }
        TextStyle lineMedium() const { return set({12, 500}); }
        TextStyle lineStrong() const { return set({12, 600}); }
        TextStyle tag() const { return set({11}); }
        TextStyle tagMedium() const { return set({11, 500}); }
        TextStyle tagStrong() const { return set({11, 600}); }
        TextStyle fine() const { return set({10}); }
        // The face comes third, so the weight has to be written out here although 400 is the
        // default.
        TextStyle code() const { return set({12, 400, TextStyle::Face::Code}); }
        TextStyle codeSmall() const { return set({11.5, 400, TextStyle::Face::Code}); }
        TextStyle keyHint() const { return set({11, 400, TextStyle::Face::Code}); }
        TextStyle sidebarSection() const { return set({16, 600}); }
        // Sizes may be fractions, as `TextStyle` keeps them as double; the sidebar's lie between
        // those of the other styles.
        TextStyle sidebarTitle() const { return set({14.5, 500}); }
        TextStyle sidebarStrong() const { return set({14.5, 600}); }
        TextStyle sidebarQuiet() const { return set({14.5}); }
        TextStyle sidebarDetail() const { return set({13.5}); }
        TextStyle sidebarAside() const { return set({12.5}); }

        using Shown = Members<&Type::welcome, &Type::headline, &Type::title, &Type::section, &Type::message,
                              &Type::cardTitle, &Type::row, &Type::rowMedium, &Type::rowStrong, &Type::line,
                              &Type::lineMedium, &Type::lineStrong, &Type::tag, &Type::tagMedium, &Type::tagStrong,
                              &Type::fine, &Type::code, &Type::codeSmall, &Type::keyHint, &Type::sidebarSection,
                              &Type::sidebarTitle, &Type::sidebarStrong, &Type::sidebarQuiet, &Type::sidebarDetail,
                              &Type::sidebarAside>;

    private:
        // Takes its own copy and changes only the size; weight and face pass through. At a scale
        // of 1.5, 13 becomes 19.5, and nothing is rounded.
        TextStyle set(TextStyle style) const
        {
            style.size *= theme.textScale();
            return style;
        }
    };
    const Type type{*this};

    // Milliseconds. A press shows at once; only its end fades.
    struct Times {
        // Gives `of` access to `calm`, on which the length of a motion can depend.
        const Theme& theme;

        // Each getter names one moment and leaves the rest to `of`. The result can be 0, when the
        // moment has no motion, so callers mustn't divide by it.
        int state() const { return of(Moment::State); }
        int count() const { return of(Moment::Count); }
        int list() const { return of(Moment::List); }
        int overlayIn() const { return of(Moment::OverlayIn); }
        int overlayOut() const { return of(Moment::OverlayOut); }
        int unfold() const { return of(Moment::Unfold); }
        int press() const { return of(Moment::Press); }
        int land() const { return of(Moment::Land); }
        int layout() const { return of(Moment::Layout); }
        int leave() const { return of(Moment::Leave); }
        int focus() const { return of(Moment::Focus); }
        int snap() const { return of(Moment::Snap); }
        int arrive() const { return of(Moment::Arrive); }
        int lift() const { return of(Moment::Lift); }
        int settle() const { return of(Moment::Settle); }
        int pulse() const { return of(Moment::Pulse); }
        int hover() const { return of(Moment::Hover); }
        int select() const { return of(Moment::Select); }

        using Shown = Members<&Times::state, &Times::count, &Times::list, &Times::overlayIn, &Times::overlayOut,
                              &Times::unfold, &Times::press, &Times::land, &Times::layout, &Times::leave, &Times::focus,
                              &Times::snap, &Times::arrive, &Times::lift, &Times::settle, &Times::pulse, &Times::hover,
                              &Times::select>;

    private:
        // The single way from a moment to milliseconds, so that calm and rounding are treated
        // alike for all of them.
        int of(Moment moment) const;
    };
    const Times motion{*this};

    // For views: `Theme.faint(Theme.ink, 0.3)`.
    Color faint(Color color, double opacity) const { return korvo::faint(color, opacity); }
    // The `korvo::` is needed: without it the name would find this member, which would call itself
    // without end.
    Color mix(Color one, Color other, double part) const { return korvo::mix(one, other, part); }
    // With more contrast, nothing is dimmed below 0.8: 0.5 becomes 0.8, while 0.9 stays.
    double dimmed(double opacity) const { return strong() ? std::max(0.8, opacity) : opacity; }
    // A name that isn't known is treated as the `State` moment, and a moment without motion gets
    // `EaseInOut`, so a curve comes back in either case.
    Curve curve(std::string moment) const; // "press"
    Color agent(std::string family, int shade) const; // "claude"; any other name has the colour of "other"
    // Its result is meant for `agent`, as the shade beside the family.
    int shadeOf(std::string session) const { return shadeOfSession(session); }

    using Shown = Members<
        &Theme::dark, &Theme::strong, &Theme::calm, &Theme::loops, &Theme::textScale, &Theme::roomy, &Theme::canvas, &Theme::surface,
        &Theme::ink, &Theme::muted, &Theme::mutedOnWash, &Theme::border, &Theme::groupedPage, &Theme::groupedRow,
        &Theme::groupedRowRaised, &Theme::sidebar, &Theme::sidebarRaised, &Theme::sidebarSelected, &Theme::accent,
        &Theme::overAccent, &Theme::voiceGlow, &Theme::warning, &Theme::poppy, &Theme::overPoppy, &Theme::danger,
        &Theme::destructiveFill, &Theme::sage, &Theme::found, &Theme::foundWord, &Theme::edge, &Theme::edgeWidth,
        &Theme::choiceEdge, &Theme::hover, &Theme::pressed, &Theme::well, &Theme::field, &Theme::selection,
        &Theme::codeGround, &Theme::scrim, &Theme::veil, &Theme::accentShades, &Theme::poppyShades, &Theme::dangerShades,
        &Theme::code, &Theme::space, &Theme::radius, &Theme::control, &Theme::reading, &Theme::layout, &Theme::type, &Theme::motion, &Theme::faint,
        &Theme::mix, &Theme::dimmed, &Theme::curve, &Theme::agent, &Theme::shadeOf>;

private:
    // Here a pair becomes one colour. Going through it is what makes a palette colour follow light
    // and dark.
    Color pick(Pair pair) const { return {dark() ? pair.dark : pair.light}; }
    // Shared by the getters named after a role; it applies the person's own grounds before `pick`.
    Color ground(Ground role) const;

    const Surroundings& surroundings_;
};

} // namespace korvo
