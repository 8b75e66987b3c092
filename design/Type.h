#pragma once

#include <cmath>
#include <cstdint>

namespace korvo {

// How words are set. Weight makes the rank, not size: 600 for titles and news, 500 for names and verbs, 400 for the rest.
struct TextStyle {
    enum class Face : std::uint8_t { Words, Code };

    double size; // pixels
    int weight = 400;
    Face face = Face::Words;

    bool operator==(const TextStyle&) const = default;
};

// The person's own choice for the words of a conversation, in steps from -3 to 5 around the usual size.
constexpr double textSizeOfStep(int step)
{
    constexpr double sizes[] = {11, 12, 13, 14, 15, 16, 18, 20, 22};
    return sizes[step < -3 ? 0 : step > 5 ? 8 : step + 3];
}

// A length that belongs to words of that step, on half pixels.
inline double scaledToStep(double length, int step)
{
    return step == 0 ? length : std::round(length * textSizeOfStep(step) / textSizeOfStep(0) * 2) / 2;
}

int textStepOfSize(double size); // whose size is the nearest, rather the smaller one

} // namespace korvo
