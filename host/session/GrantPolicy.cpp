/*
 * Turns a grant's JSON into a policy and back, and stores it. Reading settles names, types and
 * ranges; the isSound functions then check that the parts fit together, each part by its own
 * overload. insertAgentGrant doesn't repeat these checks.
 */
#include "host/session/GrantPolicy.h"

#include "base/JsonRecord.h"
#include "base/Text.h"
#include "database/Store.h"
#include "host/request/Reply.h"

namespace korvo::host {
namespace {

constexpr Sql insertGrant = "INSERT INTO agent_grants(id,session,scope,policy,created_by) VALUES(?1,?2,?3,?4,?5)";
constexpr std::uint8_t highestLevel = 4;
constexpr std::size_t longestPath = 4096;

template <std::size_t size>
bool isHex(std::string_view text)
{
    // Only whether the text decodes counts, and the bytes are dropped. The size is in bytes, so
    // isHex<16> is for 32 digits.
    std::array<Byte, size> bytes;
    return readHex(text, bytes).has_value();
}

bool isPath(std::string_view path)
{
    // "/" alone is too short to pass. A NUL would cut the path short wherever it is used as a C
    // string.
    return path.size() >= 2 && path.size() <= longestPath && path.starts_with('/') && !path.contains('\0');
}

bool isSound(const FleetGrant& fleet)
{
    // A profile and a device exclude each other, but both may be missing.
    if (!isHex<16>(fleet.host) || !isHex<16>(fleet.home) || (fleet.profile && fleet.device))
        return false;
    return (!fleet.profile || isPath(*fleet.profile)) && (!fleet.device || isHex<32>(*fleet.device));
}

bool isSound(const CrossingGrant& crossing)
{
    if (!isHex<32>(crossing.account) || crossing.messages == 0)
        return false;
    // An envelope needs a review and a review needs exactly one message, so a grant with an
    // envelope is for one message too.
    if (crossing.envelope && (!crossing.review || !isHex<32>(*crossing.envelope)))
        return false;
    if (crossing.review && (!isHex<16>(*crossing.review) || crossing.messages != 1))
        return false;
    return !crossing.contextTag || isHex<16>(*crossing.contextTag);
}

// One for what crosses to other people holds nothing that would open more than that.
bool isNarrow(const GrantPolicy& policy)
{
    // Reads policy.crossing unasked, so the caller makes sure that there is one.
    const bool isReviewed = policy.level == 2 || (policy.level == 1 && policy.crossing->review);
    const bool namesMore = policy.verbs || policy.projects || policy.tools || policy.models || policy.contextId ||
                           policy.drive || policy.shape;
    const bool allowsMore = policy.budgets.isLimited() || !policy.allowCommands.empty() ||
                            !policy.denyCommands.empty() || policy.allowReadOnly;
    // A missing expiry counts as 0 and is refused. The time isn't compared with the present, so 1
    // passes.
    return isReviewed && !namesMore && !allowsMore && policy.scope == GrantScope::Session &&
           policy.expiresAt.value_or(0) > 0;
}

bool isSound(const GrantPolicy& policy)
{
    if (policy.level > highestLevel)
        return false;
    // The default level is 4 and the default scope Tree, so a policy with a crossing has to state
    // both itself to get past isNarrow.
    if (policy.crossing && (!isNarrow(policy) || !isSound(*policy.crossing)))
        return false;
    if (policy.fleet && (!policy.textOnly || policy.crossing || !isSound(*policy.fleet)))
        return false;
    return !policy.drive || isSafeName(*policy.drive);
}

} // namespace

Result<GrantPolicy> parseGrantJson(std::string_view policy, Arena& arena)
{
    const GrantPolicy parsed = TRY(json::read<GrantPolicy>(policy, arena));
    if (!isSound(parsed))
        return Error::InvalidGrant;
    return parsed;
}

Result<std::string> grantPolicyJson(const GrantPolicy& policy)
{
    return json::toText(policy, {.limit = largestReply});
}

Outcome insertAgentGrant(Store& store, const NewGrant& grant, const GrantPolicy& policy)
{
    const std::string text = TRY(grantPolicyJson(policy));
    // The scope goes into a column of its own besides being part of the text.
    TRY(store.execute(insertGrant, grant.id, grant.session.text(), nameOf(policy.scope), text, grant.createdBy));
    return {};
}

} // namespace korvo::host
