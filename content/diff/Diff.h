#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace korvo::content {

struct DiffLine {
    enum class Kind : std::uint8_t { Added, Removed, Context, Note };

    Kind kind = Kind::Context;
    std::string_view text;    // without its mark
    std::int64_t oldLine = 0; // 0: none
    std::int64_t newLine = 0;
};

struct Hunk {
    std::string_view file;    // empty: no header named one
    std::string_view range;   // "@@ -12,5 +12,7 @@"; empty: a run of lines without a header
    std::string_view context; // what stands behind the range
    std::size_t first = 0;    // its lines in `Diff::lines`
    std::size_t count = 0;
};

// A unified diff of one or many files. It never fails: headers may be missing, and text that is no diff is shown as it is.
// Everything points into the text that it holds.
class Diff {
public:
    static std::shared_ptr<const Diff> read(std::string text, std::size_t maximumLines = 20'000);
    static std::shared_ptr<const Diff> plain(std::string text); // a text with numbered lines

    Diff(const Diff&) = delete;
    Diff& operator=(const Diff&) = delete;

    std::vector<Hunk> hunks;
    std::vector<DiffLine> lines;
    std::vector<std::string_view> files; // in the order in which they were named
    std::int64_t added = 0;
    std::int64_t removed = 0;

    int numberDigits() const; // of the largest line number, at least 2
    bool hasOldLines() const;
    bool hasNumbers() const;
    // The text as `git apply` takes it: whoever passed it on may have cut blank lines off its end.
    std::string patch() const;

private:
    friend class DiffReader;
    explicit Diff(std::string text) : text_(std::move(text)) {}

    std::string text_;
    std::int64_t missingLines_ = 0; // that the last hunk announced
    std::int64_t largestNumber_ = 0;
    bool hasOldLines_ = false;
};

struct DiffTotals {
    std::int64_t added = 0;
    std::int64_t removed = 0;

    bool operator==(const DiffTotals&) const = default;
};
DiffTotals diffTotals(std::string_view text);

} // namespace korvo::content
