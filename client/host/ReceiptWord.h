#pragma once

#include "base/JsonRecord.h"

#include <string_view>

namespace korvo {

// How a receipt begins, also where the host has none.
struct ReceiptWord {
    static constexpr std::string_view notFound = "not_found";

    std::string_view state; // a protocol::CommandState, or `notFound`
};

constexpr auto members(Record<ReceiptWord>)
{
    return record(required("state", &ReceiptWord::state));
}

} // namespace korvo
