/*
 * Reads a JSON text into a record and remembers why that failed, or which later expectation failed
 * first. Call `read` before `expect`, since a failed read replaces the fault while `expect` keeps
 * an earlier one. The text is only viewed, so it must outlive the reading.
 */
#pragma once

#include "base/JsonRecord.h"

#include <fmt/format.h>

namespace korvo::host::testing {

// One reading: it stops at the first thing that the app wouldn't accept.
class Reading {
public:
    explicit Reading(std::string_view text) : text_(text) {}

    template <class Type>
    std::optional<Type> read()
    {
        json::Fault fault;
        constexpr Accept accept = Accept::UnknownMembers | Accept::NullAsAbsent;
        const auto value = json::read<Type>(text_, arena_, {.accept = accept, .fault = &fault});
        if (value)
            return *value;
        // The excerpt starts 20 bytes before the fault and has at most 60: a fault at 100 shows
        // bytes 80 to 159 at most cut to 139, and one at 12 starts at 0.
        fault_ = fmt::format("{} at {}: {}", errorName(value.error()), fault.member,
                             text_.substr(fault.position > 20 ? fault.position - 20 : 0, 60));
        return std::nullopt;
    }

    void expect(bool holds, std::string_view rule)
    {
        if (!holds && fault_.empty())
            fault_ = rule;
    }

    bool isGood() const { return fault_.empty(); }
    std::string fault() const { return fault_; }
    Arena& arena() { return arena_; }

private:
    std::string_view text_;
    Arena arena_;
    std::string fault_;
};

} // namespace korvo::host::testing
