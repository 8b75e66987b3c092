/*
 * Reads members of parsed objects and checks their type and range, so that translators get either
 * a usable value or an error. The optional readers build on one lookup that treats null like an
 * absent member, and the identifier readers add one common check to the string readers.
 */
#include "host/provider/Members.h"

#include <algorithm>

namespace korvo::host {

// The pointer leads into `object` and is good only as long as that is.
const json::Value* optionalMember(const json::Value& object, std::string_view name)
{
    const json::Value* const member = object.find(name);
    return member && !member->isNull() ? member : nullptr;
}

Result<std::optional<std::string_view>> optionalString(const json::Value& object, std::string_view name)
{
    const json::Value* const member = optionalMember(object, name);
    if (!member)
        return std::nullopt;
    const auto text = member->string();
    if (!text)
        return Error::InvalidProviderField;
    return text;
}

Result<json::Value> requiredObject(const json::Value& object, std::string_view name)
{
    const json::Value member = TRY(requiredMember(object, name));
    if (!member.isObject())
        return Error::InvalidProviderMessage;
    return member;
}

Result<std::uint64_t> requiredCount(const json::Value& object, std::string_view name)
{
    const auto count = TRY(requiredMember(object, name)).integer();
    // The sign is checked before the cast, which would turn -1 into 18,446,744,073,709,551,615.
    if (!count || *count < 0)
        return Error::InvalidProviderField;
    return static_cast<std::uint64_t>(*count);
}

Result<std::string_view> checkIdentifier(std::string_view text)
{
    if (text.empty() || text.size() > 256 || text.contains('\0'))
        return Error::InvalidIdentifier;
    return text;
}

Result<std::string_view> requiredIdentifier(const json::Value& object, std::string_view name)
{
    return checkIdentifier(TRY(requiredStringMember(object, name)));
}

Result<std::optional<std::string_view>> optionalIdentifier(const json::Value& object, std::string_view name)
{
    const auto text = TRY(optionalString(object, name));
    // An empty string counts as present and fails the check; only an absent or null member gives
    // no identifier.
    if (text)
        TRY(checkIdentifier(*text));
    return text;
}

Result<std::string_view> readNativeSession(const json::Value& object, std::string_view name, std::string_view bound,
                                           bool required)
{
    // A required id that is absent fails even when one is bound. An empty `bound` means that none
    // is bound yet, so any valid id passes, and the result is empty if the line has none either.
    const auto session = TRY(optionalIdentifier(object, name));
    if (!session && required)
        return Error::MissingProviderSession;
    if (session && !bound.empty() && *session != bound)
        return Error::ProviderSessionMismatch;
    return session.value_or(bound);
}

bool isPrintable(std::string_view text, std::size_t longest)
{
    // Without the cast, bytes of 0x80 and above would be negative where `char` is signed, and text
    // beyond ASCII would count as control characters.
    const auto isControl = [](char character) { return static_cast<Byte>(character) < 0x20 || character == 0x7f; };
    return !text.empty() && text.size() <= longest && std::ranges::none_of(text, isControl);
}

} // namespace korvo::host
