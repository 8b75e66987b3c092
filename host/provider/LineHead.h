#pragma once

#include "base/JsonValue.h"
#include "core/records/provider/RecordWords.h"

// What tells one line of an agent from another, without its contents: enough to refuse a request that can't be read,
// and to say in a log what it was. Taken from a parsed line, or by the scanner from one too long to be parsed.
namespace korvo::host {

struct LineHead {
    enum Field : std::uint16_t {
        Id = 1,
        Type = 2,
        ErrorField = 4,
        Event = 8,
        Method = 16,
        Result = 32,
        Request = 64,
        Message = 128,
        Response = 256,
        RequestId = 512,
        Properties = 1024,
    };

    std::uint16_t fields = 0; // those the line has
    json::Value id;           // null when absent, or too long to be one
    json::Value requestId;
    std::string_view method;
    std::string_view type;
    std::string_view subtype;

    static LineHead of(const json::Value& line);
    bool hasAny(unsigned any) const { return (fields & any) != 0; }
};

// Member names of LineHead::Field, in the order of their bits.
constexpr std::array<std::string_view, 11> headFields{
    "id", "type", "error", "event", "method", "result", "request", "message", "response", "request_id", "properties"};

// "notification session/update fields=jsonrpc,method,params": at most 496 bytes. Nothing of the conversation and no id
// is in it, only names that look like names; others are "unknown".
std::string describeProviderLine(const json::Value& line);
std::string describeProviderLine(const LineHead& head);

// A name that looks like one: 1 to 96 letters, digits and "-./_".
bool isShownWord(std::string_view word);

// How long a line was, for the log: up to 256 bytes 0, up to 4,096 1, up to 65,536 2, beyond 3.
std::uint8_t lineSizeClass(std::size_t bytes);

} // namespace korvo::host
