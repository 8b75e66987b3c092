/*
 * Tells how the theme's colours and text styles become QColor and QFont for QML; colours can also
 * be turned back.
 */
#pragma once

#include "design/Theme.h"
#include "design/shown/Shape.h"

#include <QtGui/QColor>
#include <QtGui/QFont>

namespace korvo::views {

template <>
struct Shape<Color> {
    using Qml = QColor;
    static Qml toQml(Color color)
    {
        // This constructor ignores alpha and makes the colour opaque, so the opacity is set after
        // it.
        QColor shown(color.rgb);
        shown.setAlphaF(static_cast<float>(color.opacity));
        return shown;
    }
    static Qml toQml(Color color, Place) { return toQml(color); }
    // QColor's rgb() has 0xFF in its top byte; the mask turns 0xFF336699 into 0x336699.
    static Color fromQml(const Qml& color) { return {color.rgb() & 0xFFFFFF, color.alphaF()}; }
};

template <>
struct Shape<TextStyle> {
    using Qml = QFont;
    static Qml toQml(TextStyle style, Place)
    {
        QFont font(style.face == TextStyle::Face::Code ? "Geist Mono" : "Geist");
        // Rounds to the nearest whole pixel: 12.5 becomes 13, 12.4 becomes 12.
        font.setPixelSize(static_cast<int>(style.size + 0.5));
        font.setWeight(QFont::Weight(style.weight));
        return font;
    }
};

} // namespace korvo::views
