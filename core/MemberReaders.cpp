/*
 * Reads members of parsed JSON objects and tells an absent one from a wrong one. The string and
 * integer readers go through presentMember, which takes null for absent; readOptionalBool looks
 * the member up itself, so that null is refused.
 */
#include "core/MemberReaders.h"

namespace korvo::core {
namespace {

template <class Id>
Result<Id> identifierMember(const json::Value& object, std::string_view name)
{
    return parseIdentifierHex<Id>(TRY(requiredStringMember(object, name)));
}

// The member unless it is absent or null.
const json::Value* presentMember(const json::Value& object, std::string_view name)
{
    const json::Value* member = object.find(name);
    return member != nullptr && !member->isNull() ? member : nullptr;
}

} // namespace

Result<SessionTarget> readTargetMember(const json::Value& value)
{
    SessionTarget target;
    // The first member that fails ends the reading, so this order decides which error is told when
    // several are wrong.
    target.host = TRY(identifierMember<HostId>(value, "host"));
    target.session = TRY(identifierMember<SessionId>(value, "session"));
    target.incarnation = TRY(identifierMember<IncarnationId>(value, "incarnation"));
    return target;
}

Result<std::optional<std::string_view>> readOptionalStringMember(const json::Value& object, std::string_view name)
{
    const json::Value* member = presentMember(object, name);
    // Without this check a member of another kind would come back as none and pass for an absent
    // one.
    if (member != nullptr && !member->string())
        return Error::InvalidProviderField;
    return member != nullptr ? member->string() : std::nullopt;
}

Result<std::optional<std::int64_t>> readOptionalIntegerMember(const json::Value& object, std::string_view name)
{
    const json::Value* member = presentMember(object, name);
    if (member != nullptr && !member->integer())
        return Error::InvalidProviderField;
    return member != nullptr ? member->integer() : std::nullopt;
}

Result<bool> readOptionalBool(const json::Value& object, std::string_view name)
{
    const json::Value* member = object.find(name);
    if (member == nullptr)
        return false;
    // Null gets this far and has no boolean value, so it ends in the error below rather than in
    // false.
    const auto flag = member->boolean();
    if (!flag)
        return Error::InvalidRepoResponse;
    return *flag;
}

} // namespace korvo::core
