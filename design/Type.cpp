/*
 * Finds the step whose text size is nearest.
 */
#include "design/Type.h"

namespace korvo {

int textStepOfSize(double size)
{
    int best = -3;
    // The strict `<` keeps the smaller step on a tie: 17 gives step 2, not 3.
    for (int step = -2; step <= 5; ++step)
        if (std::abs(textSizeOfStep(step) - size) < std::abs(textSizeOfStep(best) - size))
            best = step;
    return best;
}

} // namespace korvo
