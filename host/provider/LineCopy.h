#pragma once

#include "core/records/provider/ProviderRecord.h"

#include <vector>

namespace korvo::host {

// The bounded copy of a line too long to be held: well-formed JSON of at most `limit` bytes, with long strings cut and
// whole containers emptied, where they are nested too deep or room runs out. What a message needs to be understood is never given up; when even that
// doesn't fit, the copy has failed. All places are those in the line.
class LineCopy {
public:
    static constexpr std::size_t limit = 1'048'576;
    static constexpr std::size_t deepest = 32;

    void put(std::string_view piece); // part of a value, or what stands between values
    void open(bool isArray, std::uint64_t at);
    void close(std::uint64_t end); // the innermost container, whose bracket ends there
    void setName(std::string_view name); // of the member whose value comes next
    void cut(TruncatedValue string);

    std::size_t depth() const { return levels_.size(); }
    bool isInArray() const { return levels_.back().isArray; }
    std::string_view nameAt(std::size_t level) const { return levels_[level].name; }

    void fail();
    bool hasFailed() const { return failed_; }
    std::string_view text() const { return text_; }

    // Once the line is complete; they live as long as the copy.
    std::span<const TruncatedValue> truncatedValues();

private:
    static constexpr std::size_t mostCuts = 256;
    static constexpr std::size_t nothing = static_cast<std::size_t>(-1);

    struct Level {
        std::uint64_t start = 0;
        std::size_t copied = 0; // how long the copy was before it
        std::size_t cuts = 0;
        bool isArray = false;
        std::string name; // of the current member
    };
    struct Cut {
        TruncatedValue value;
        std::string field;
    };

    bool makeRoom();
    std::size_t findContainerToEmpty() const;
    bool makeShallow();
    bool empty(std::size_t level);
    bool isNeeded(std::size_t level) const;
    void addCut(TruncatedValue value);

    std::string text_;
    std::vector<Level> levels_;
    std::vector<Cut> cuts_;
    std::vector<TruncatedValue> truncated_;
    std::size_t emptied_ = nothing; // the open container of which nothing more is copied
    bool failed_ = false;
};

} // namespace korvo::host
