/*
 * Gives identifiers, byte strings, session targets and history positions one JSON form for all
 * stored records. Values are wrapped with from() before writing and unwrapped with target() or
 * position() after reading; the readJson(), writeJson() and members() overloads do the rest.
 */
#pragma once

#include "base/JsonRecord.h"
#include "base/Text.h"
#include "core/records/history/HistoryEntry.h"

// The forms that the app's stored JSON records share.
namespace korvo {

// An identifier whose bytes are written as Base64.
template <class Id>
struct Base64 {
    Id id;
};

template <class Id>
Outcome readJson(const json::Input& input, Base64<Id>& into)
{
    std::string_view text;
    TRY(json::readJson(input, text));
    const auto bytes = readBase64(text, into.id.value);
    // An identifier has a fixed size, so a shorter text is refused even if it is sound Base64;
    // else the rest of the id would keep whatever was there. After an error `into` may be partly
    // written.
    return bytes && bytes->size() == into.id.value.size() ? Outcome() : Error::InvalidStoredItem;
}

template <class Id>
void writeJson(json::Writer& writer, const Base64<Id>& identifier)
{
    writer.value(base64Text(identifier.id.bytes()));
}

// Bytes of no fixed length, so unlike Base64 there is no size to check.
struct Base64Data {
    ByteVector bytes;
};

inline Outcome readJson(const json::Input& input, Base64Data& into)
{
    std::string_view text;
    TRY(json::readJson(input, text));
    into.bytes = TRY(readBase64(text));
    return {};
}

inline void writeJson(json::Writer& writer, const Base64Data& data)
{
    writer.value(base64Text(data.bytes));
}

struct StoredTarget {
    Base64<HostId> host;
    Base64<SessionId> session;
    Base64<core::IncarnationId> incarnation;

    static StoredTarget from(const core::SessionTarget& target)
    {
        return {{target.host}, {target.session}, {target.incarnation}};
    }
    core::SessionTarget target() const { return {host.id, session.id, incarnation.id}; }
};

// The names are part of what is stored: with one renamed, records already written lack a required
// member.
constexpr auto members(Record<StoredTarget>)
{
    return record(required("host", &StoredTarget::host), required("session", &StoredTarget::session),
                  required("incarnation", &StoredTarget::incarnation));
}

struct StoredPosition {
    std::uint64_t sequence = 0;
    std::uint32_t line = 0;

    static StoredPosition from(const core::HistoryPosition& position) { return {position.sequence, position.line}; }
    core::HistoryPosition position() const { return {sequence, line}; }
};

constexpr auto members(Record<StoredPosition>)
{
    return record(required("sequence", &StoredPosition::sequence), required("line", &StoredPosition::line));
}

} // namespace korvo
