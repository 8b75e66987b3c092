#pragma once

#include "base/JsonRecord.h"

// Lists of fixed length are written as arrays. Those of characters and bytes stay texts, see base/JsonRecord.h.
namespace korvo::json {

template <class Entry, std::size_t size>
    requires(!std::same_as<Entry, char> && !std::same_as<Entry, Byte>)
void writeJson(Writer& writer, const std::array<Entry, size>& list)
{
    writeJson(writer, std::span<const Entry>(list));
}

} // namespace korvo::json
