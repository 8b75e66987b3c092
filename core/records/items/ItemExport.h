#pragma once

#include "core/korvo_core.h"
#include "core/records/items/ItemValue.h"
#include "core/records/provider/ItemIdentity.h"

// Items as they cross the C interface.
namespace korvo::core {

// What belongs to an item besides its value.
struct ItemPlace {
    std::uint32_t position = 0;
    std::uint32_t turn = noTurn;
    std::uint64_t sequence = 0;
    std::uint64_t textLength = 0;
    bool pending = false;
    bool textIncomplete = false;

    static constexpr std::uint32_t noTurn = 0xFFFFFFFF;
};

// Points into the value's texts.
korvo_projection_item exportItem(const ItemId& id, const ItemValue& value, const ItemPlace& place);

// -1 when absent.
template <class Code>
std::int32_t exportCode(std::optional<Code> code)
{
    return code ? static_cast<std::int32_t>(*code) : -1;
}

} // namespace korvo::core
