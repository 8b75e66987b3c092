#pragma once

#include "base/Error.h"

#include <string>

namespace korvo {

// Why a host refused what it was asked. Newer hosts have codes that this app doesn't know, so it stays a text.
struct Refusal {
    std::string code;
    bool isHarmless = false; // the host did nothing, and the same may be sent again
    std::string reason;      // why a destructive action must be confirmed by name
    std::string action;      // the name with which the person confirms it
    std::string line;        // what would be run
    std::string filter;      // of a repository, that the host won't run

    bool isToBeConfirmed() const { return !action.empty(); }
    std::string words() const; // for the person

    friend bool operator==(const Refusal&, const Refusal&) = default;
};

// For the person, why nothing came of something: the errors of the client, and those whose names hosts use too.
std::string wordsOf(Error error);

} // namespace korvo
