#pragma once

#include "base/JsonRecord.h"
#include "host/provider/InlineText.h"

// How short texts and digests stand in the stored states of translators.
namespace korvo::host {

// Fixed bytes stand in the stored text as numbers, one each, whatever they say.
template <std::size_t size>
struct StoredBytes {
    std::array<char, size> bytes{};
};

template <std::size_t size>
Outcome readJson(const json::Input& input, StoredBytes<size>& into)
{
    json::Input asBytes = input;
    asBytes.accept = input.accept | Accept::BytesAsText;
    return json::readJson(asBytes, into.bytes);
}

template <std::size_t size>
void writeJson(json::Writer& writer, const StoredBytes<size>& stored)
{
    writer.beginArray();
    for (const char byte : stored.bytes)
        writer.value(static_cast<Byte>(byte));
    writer.endArray();
}

// Its whole room, and how much of that is text.
template <std::size_t capacity>
struct StoredText {
    StoredBytes<capacity> bytes;
    std::uint16_t length = 0;

    StoredText() = default;
    explicit StoredText(const InlineText<capacity>& text) : length(static_cast<std::uint16_t>(text.view().size()))
    {
        std::ranges::copy(text.view(), bytes.bytes.begin());
    }

    InlineText<capacity> text() const
    {
        return InlineText<capacity>({bytes.bytes.data(), std::min<std::size_t>(length, capacity)});
    }
};

template <std::size_t capacity>
constexpr auto members(Record<StoredText<capacity>>)
{
    return record(optional("bytes", &StoredText<capacity>::bytes), optional("len", &StoredText<capacity>::length));
}

} // namespace korvo::host
