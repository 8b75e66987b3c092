/*
 * Describes what a device sends to register for pushes, as nested records with their wire names.
 * PushRegistrationRequest is the outermost and travels as `push` in a HostRequest; it may hold a
 * receiver and a LiveActivityRegistration, which in turn holds the token for starting activities
 * and a list of entries for single ones. All texts and lists are views into memory that must
 * outlive the record.
 */
#pragma once

#include "base/Record.h"

// How a device asks for pushes, and for the tokens that start and update its live activities.
namespace korvo::protocol {

// Apple's push service keeps the two apart: a token issued for one isn't valid in the other.
enum class PushEnvironment : std::uint8_t { Development, Production };

constexpr auto names(Enumeration<PushEnvironment>)
{
    return enumeration<PushEnvironment>(
        {{"development", PushEnvironment::Development}, {"production", PushEnvironment::Production}});
}

struct PushReceiver {
    std::string_view registration;
    std::uint32_t generation = 0;
};

constexpr auto members(Record<PushReceiver>)
{
    return record(required("registration", &PushReceiver::registration),
                  required("generation", &PushReceiver::generation));
}

// Has no handle, unlike LiveActivityEntry, because the activity that it starts doesn't exist yet.
struct LiveActivityStart {
    std::string_view token;
    std::string_view grant;
    std::int64_t expiresAt = 0;
};

constexpr auto members(Record<LiveActivityStart>)
{
    return record(required("token", &LiveActivityStart::token), required("grant", &LiveActivityStart::grant),
                  required("expires_at", &LiveActivityStart::expiresAt));
}

// The handle tells the activities of one registration apart, since each has a token, grant and
// expiry of its own.
struct LiveActivityEntry {
    std::string_view handle;
    std::string_view token;
    std::string_view grant;
    std::int64_t expiresAt = 0;
};

constexpr auto members(Record<LiveActivityEntry>)
{
    return record(required("handle", &LiveActivityEntry::handle), required("token", &LiveActivityEntry::token),
                  required("grant", &LiveActivityEntry::grant), required("expires_at", &LiveActivityEntry::expiresAt));
}

// Only the salt is required, so a device may register for starting activities, for updating some,
// for both or for neither.
struct LiveActivityRegistration {
    std::string_view salt;
    std::optional<LiveActivityStart> start;
    std::span<const LiveActivityEntry> activities;
};

constexpr auto members(Record<LiveActivityRegistration>)
{
    return record(required("salt", &LiveActivityRegistration::salt),
                  optional("start", &LiveActivityRegistration::start),
                  optional("activities", &LiveActivityRegistration::activities));
}

struct PushRegistrationRequest {
    std::string_view apnsToken;
    std::string_view topic;
    // The default only fills the member: a request has to name its environment.
    PushEnvironment environment = PushEnvironment::Development;
    std::optional<std::string_view> keyId;
    std::optional<std::string_view> grant;
    std::optional<std::string_view> deviceKey;
    std::optional<PushReceiver> receiver;
    std::optional<std::int64_t> expiresAt;
    // 15 is 1 + 2 + 4 + 8, the lowest four bits. A device that wants none must send 0, since
    // leaving the member out keeps these four. The type has room for eight kinds.
    std::uint8_t preferences = 15; // a bit for each kind of push; these are the four that everyone gets
    std::optional<std::uint8_t> routeVersion;
    std::optional<std::uint32_t> routeEpoch;
    std::optional<LiveActivityRegistration> liveActivity;
};

constexpr auto members(Record<PushRegistrationRequest>)
{
    using Push = PushRegistrationRequest;
    return record(required("apns_token", &Push::apnsToken), required("topic", &Push::topic),
                  required("environment", &Push::environment), optional("key_id", &Push::keyId),
                  optional("grant", &Push::grant), optional("device_key", &Push::deviceKey),
                  optional("receiver", &Push::receiver), optional("expires_at", &Push::expiresAt),
                  optional("preferences", &Push::preferences), optional("route_version", &Push::routeVersion),
                  optional("route_epoch", &Push::routeEpoch), optional("live_activity", &Push::liveActivity));
}

} // namespace korvo::protocol
