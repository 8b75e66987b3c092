#pragma once

#include "content/steps/Step.h"

namespace korvo::content {

// What a run of steps did, counted: "**Read** 4 files", "**searched** 2 times". Thoughts don't count.
struct WorkTally {
    std::int64_t read = 0; // files, each once
    std::int64_t searched = 0;
    std::int64_t edited = 0; // files, each once
    std::int64_t commands = 0;
    std::int64_t fetched = 0;
    std::int64_t other = 0;
    std::int64_t added = 0; // lines
    std::int64_t removed = 0;

    bool hasOnlyThoughts() const { return read + searched + edited + commands + fetched + other == 0; }
    // At most so many, each with its verb between "**". One alone tells of edited files, if there are any.
    std::vector<std::string> phrases(std::size_t limit = 6) const;
    std::string line(std::size_t limit = 6) const; // the phrases with " · " between them

    bool operator==(const WorkTally&) const = default;
};

WorkTally tallyOf(const Steps& steps);

} // namespace korvo::content
