#include "core/korvo_core.h"

#include <array>
#include <cstdint>
#include <string_view>

namespace {

constexpr std::string_view headerText =
#include "HeaderText.inc"
    ;

constexpr std::string_view label = "KORVO-HEADER-FNV1A64:";

consteval std::uint64_t fnv1a(std::string_view text)
{
    std::uint64_t hash = 0xcbf29ce484222325;
    for (const char character : text)
        hash = (hash ^ static_cast<unsigned char>(character)) * 0x100000001b3;
    return hash;
}

consteval auto fingerprintText()
{
    std::array<char, label.size() + 17> text{};
    label.copy(text.data(), label.size());
    const std::uint64_t hash = fnv1a(headerText);
    for (unsigned digit = 0; digit < 16; ++digit)
        text[label.size() + digit] = "0123456789abcdef"[hash >> (60 - 4 * digit) & 15];
    return text;
}

// Tells from an image alone which version of the header it was built with.
constinit const auto fingerprint = fingerprintText();

} // namespace

uint32_t korvo_abi_version(void)
{
    // Only so that no linker drops the text.
    asm volatile("" : : "r"(fingerprint.data()));
    return 1;
}
