/*
 * Splits a unified diff into lines and sorts each by the marker it begins with. `diffLines` cuts
 * the text and `diffLine` looks up the marker; no text is copied, so the result is good only as
 * long as the diff it was given.
 */
#include "client/conversation/ConversationItem.h"

namespace korvo {
namespace {

struct Marker {
    std::string_view text;
    DiffLine::Kind kind;
    bool isShown = false;
};

// The first that fits counts.
constexpr auto markers = std::to_array<Marker>({
    {"--- ", DiffLine::Kind::File},
    {"+++ ", DiffLine::Kind::File},
    {"@@", DiffLine::Kind::Hunk, true},
    {"-", DiffLine::Kind::Removed},
    {"+", DiffLine::Kind::Added},
    {" ", DiffLine::Kind::Context},
    {"", DiffLine::Kind::Note},
});

DiffLine diffLine(std::string_view line)
{
    const auto begins = [&](const Marker& marker) { return line.starts_with(marker.text); };
    // The last marker is empty and fits any line, so something is always found.
    const Marker& marker = *std::ranges::find_if(markers, begins);
    return {marker.kind, marker.isShown ? line : line.substr(marker.text.size())};
}

} // namespace

std::vector<DiffLine> diffLines(std::string_view diff)
{
    std::vector<DiffLine> lines;
    while (!diff.empty()) {
        const std::size_t end = std::min(diff.find('\n'), diff.size());
        std::string_view line = diff.substr(0, end);
        if (line.ends_with('\r')) // a file of another system
            line.remove_suffix(1);
        lines.push_back(diffLine(line));
        // A newline at the very end adds no empty line: "+a\n" gives one, "+a\n\n" two.
        diff.remove_prefix(std::min(end + 1, diff.size()));
    }
    return lines;
}

} // namespace korvo
