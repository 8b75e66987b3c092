#pragma once

#include "client/observe/Property.h"

namespace korvo {

// What the desktop asks of every program. Who reads it from the desktop writes it here; all that is shown follows.
struct Surroundings {
    Property<bool> isDark;
    Property<bool> wantsContrast;
    Property<bool> wantsLessMotion;
    Property<bool> savesPower;
    Property<double> textScale{1};

    using Shown = Members<&Surroundings::isDark, &Surroundings::wantsContrast, &Surroundings::wantsLessMotion,
                          &Surroundings::savesPower, &Surroundings::textScale>;
};

} // namespace korvo
