/*
 * Reads from a parsed line the few members that tell what kind of message it is, and describes a
 * line in one short text, from its parsed form or from its head. Both ways go through Description,
 * which starts with the class and the words of the head, takes field names one at a time and is
 * ended by finish. Words from the line pass through shownWord first, so one that doesn't look like
 * a name can't get into the text.
 */
#include "host/provider/LineHead.h"

#include <algorithm>

namespace korvo::host {
namespace {

constexpr std::size_t longestDescription = 496;

std::string_view shownWord(std::string_view word)
{
    return isShownWord(word) ? word : "unknown";
}

// A method with an id is a request and without one a notification; a result or error needs an id
// to be a response.
std::string_view className(const LineHead& head)
{
    using enum LineHead::Field;
    if (head.type == "control_request" || (head.hasAny(Method) && head.hasAny(Id)))
        return "request";
    if (head.type == "control_response" || (head.hasAny(Id) && head.hasAny(Result | ErrorField)))
        return "response";
    if (head.type == "stream_event")
        return "event";
    return head.hasAny(Method) ? "notification" : "message";
}

class Description {
public:
    explicit Description(const LineHead& head) : text_(className(head))
    {
        for (const std::string_view word : {head.type, head.subtype, head.method})
            if (!word.empty())
                text_.append(" ").append(shownWord(word));
        text_ += " fields=";
    }

    void field(std::string_view name)
    {
        // The start takes at most 12 + 3 * 97 + 8 = 311 bytes, so there is room for fields. The
        // one that crosses the limit is still added whole, which is how finish knows that it has
        // to cut.
        if (text_.size() > longestDescription)
            return;
        if (!text_.ends_with('='))
            text_ += ',';
        text_ += shownWord(name);
    }

    std::string finish()
    {
        // 493 bytes stay, and the dots make it 496.
        if (text_.size() > longestDescription)
            text_.replace(longestDescription - 3, std::string::npos, "...");
        return std::move(text_);
    }

private:
    std::string text_;
};

} // namespace

LineHead LineHead::of(const json::Value& line)
{
    LineHead head;
    const auto text = [&](std::string_view name) {
        const json::Value* const member = line.find(name);
        return member ? member->string().value_or("") : std::string_view();
    };
    // The place of a name in headFields gives its bit: "method" is at 4, and 1 << 4 is Method, 16.
    for (const json::Member& member : line.members())
        if (const auto* const found = std::ranges::find(headFields, member.name); found != headFields.end())
            head.fields |= static_cast<std::uint16_t>(1u << (found - headFields.begin()));
    if (const json::Value* const id = line.find("id"))
        head.id = *id;
    if (const json::Value* const id = line.find("request_id"))
        head.requestId = *id;
    head.method = text("method");
    head.type = text("type");
    head.subtype = text("subtype");
    // A subtype of the line itself goes before the one inside "request".
    if (const json::Value* const request = line.find("request"); request && head.subtype.empty())
        if (const json::Value* const subtype = request->find("subtype"))
            head.subtype = subtype->string().value_or("");
    return head;
}

std::string describeProviderLine(const json::Value& line)
{
    Description description(LineHead::of(line));
    for (const json::Member& member : line.members())
        description.field(member.name);
    return description.finish();
}

std::string describeProviderLine(const LineHead& head)
{
    Description description(head);
    for (std::size_t field = 0; field < headFields.size(); ++field)
        if (head.hasAny(1u << field))
            description.field(headFields[field]);
    return description.finish();
}

bool isShownWord(std::string_view word)
{
    const auto fits = [](char character) {
        const auto between = [&](char first, char last) { return character >= first && character <= last; };
        return between('a', 'z') || between('A', 'Z') || between('0', '9') ||
               std::string_view("-./_").contains(character);
    };
    return !word.empty() && word.size() <= 96 && std::ranges::all_of(word, fits);
}

std::uint8_t lineSizeClass(std::size_t bytes)
{
    return bytes <= 256 ? 0 : bytes <= 4096 ? 1 : bytes <= 65'536 ? 2 : 3;
}

} // namespace korvo::host
