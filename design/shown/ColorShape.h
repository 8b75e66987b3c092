/*
 * Lets a Color member be read in QML as a QColor, with its opacity carried over as alpha.
 */
#pragma once

#include "design/shown/Shape.h"
#include "design/Theme.h"

#include <QtGui/QColor>

namespace korvo::views {

template <>
struct Shape<Color> {
    using Qml = QColor;
    static Qml toQml(Color color, Place)
    {
        QColor shown(color.rgb);
        shown.setAlphaF(color.opacity);
        return shown;
    }
};

} // namespace korvo::views
