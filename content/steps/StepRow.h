#pragma once

#include "client/observe/Property.h"
#include "content/steps/Step.h"

namespace korvo::content {

// A step in one line: "Ran  npm test  exit 1".
struct StepRow {
    std::string id;
    Step::Kind kind{};
    std::string verb;
    std::string target;
    std::string note; // how it ended or how long it took; an edit has its counts instead
    std::int64_t added = 0;
    std::int64_t removed = 0;
    bool hasFailed = false;

    bool operator==(const StepRow&) const = default;
    using Shown = Members<&StepRow::id, &StepRow::kind, &StepRow::verb, &StepRow::target, &StepRow::note, &StepRow::added,
                          &StepRow::removed, &StepRow::hasFailed>;
};

StepRow rowOf(const Step& step);

// The step's name alone, for a tooltip or a title: "Edited cookie.ts", "npm test".
std::string titleOf(const Step& step);

} // namespace korvo::content
