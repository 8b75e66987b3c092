#pragma once

#include "base/Result.h"

#include <memory>
#include <string>
#include <string_view>

namespace korvo::host {

// An extended regular expression, as agents give it to the `agent` command.
class AgentPattern {
public:
    static Result<AgentPattern> compile(const std::string& expression); // `InvalidArgument`, `OutOfMemory`

    bool matches(std::string_view text) const; // anywhere in it

private:
    explicit AgentPattern(std::shared_ptr<const void> compiled) : compiled_(std::move(compiled)) {}

    std::shared_ptr<const void> compiled_;
};

} // namespace korvo::host
