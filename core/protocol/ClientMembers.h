#pragma once

#include "base/Record.h"

// What a client says of itself: what it speaks, what device it is, how it is being used and when it wants alerts.
namespace korvo::protocol {

struct VersionRange {
    std::uint16_t minimum = 1;
    std::uint16_t maximum = 1;

    friend bool operator==(const VersionRange&, const VersionRange&) = default;
};

constexpr auto members(Record<VersionRange>)
{
    return record(optional("min", &VersionRange::minimum), optional("max", &VersionRange::maximum));
}

struct Compatibility {
    VersionRange protocol;
    VersionRange terminalFrames{4, 6};
    std::span<const std::string_view> capabilities; // that the client can't do without
};

constexpr auto members(Record<Compatibility>)
{
    return record(optional("protocol", &Compatibility::protocol),
                  optional("terminal_frames", &Compatibility::terminalFrames),
                  optional("required", &Compatibility::capabilities, refusing(Accept::BytesAsText)));
}

enum class DeviceKind : std::uint8_t { Iphone, Ipad, Watch, Mac, Linux, Other };

constexpr auto names(Enumeration<DeviceKind>)
{
    return enumeration<DeviceKind>({{"iphone", DeviceKind::Iphone},
                                    {"ipad", DeviceKind::Ipad},
                                    {"watch", DeviceKind::Watch},
                                    {"mac", DeviceKind::Mac},
                                    {"linux", DeviceKind::Linux},
                                    {"other", DeviceKind::Other}});
}

enum class PresenceState : std::uint8_t { Active, Idle, Locked, Background };

constexpr auto names(Enumeration<PresenceState>)
{
    return enumeration<PresenceState>({{"active", PresenceState::Active},
                                       {"idle", PresenceState::Idle},
                                       {"locked", PresenceState::Locked},
                                       {"background", PresenceState::Background}});
}

// Whether the device keeps alerts from its person.
enum class FocusState : std::uint8_t { Unknown, Off, On };

constexpr auto names(Enumeration<FocusState>)
{
    return enumeration<FocusState>(
        {{"unknown", FocusState::Unknown}, {"off", FocusState::Off}, {"on", FocusState::On}});
}

struct PresenceReport {
    PresenceState state = PresenceState::Active;
    bool foreground = false;
    std::uint32_t interactionAgeSeconds = 0;
    bool alertsAllowed = true;
    FocusState focus = FocusState::Unknown;
    std::optional<DeviceKind> deviceKind;
    std::optional<std::string_view> companion;
    std::optional<std::uint64_t> probe;
};

constexpr auto members(Record<PresenceReport>)
{
    return record(required("state", &PresenceReport::state), optional("foreground", &PresenceReport::foreground),
                  optional("interaction_age_s", &PresenceReport::interactionAgeSeconds),
                  optional("alerts_allowed", &PresenceReport::alertsAllowed), optional("focus", &PresenceReport::focus),
                  optional("device_kind", &PresenceReport::deviceKind),
                  optional("companion", &PresenceReport::companion), optional("probe", &PresenceReport::probe));
}

// Which devices an alert reaches first: the one in use, or every one.
enum class AlertTrigger : std::uint8_t { Using, Every };

constexpr auto names(Enumeration<AlertTrigger>)
{
    return enumeration<AlertTrigger>({{"using", AlertTrigger::Using}, {"every", AlertTrigger::Every}});
}

struct AlertSettings {
    AlertTrigger alertOn = AlertTrigger::Using;
    std::uint16_t escalationSeconds = 300;

    friend bool operator==(const AlertSettings&, const AlertSettings&) = default;
};

constexpr auto members(Record<AlertSettings>)
{
    return record(optional("alert_on", &AlertSettings::alertOn),
                  optional("escalation_s", &AlertSettings::escalationSeconds));
}

// How soon a watched terminal's frames are wanted: for the one in front, or for one that is merely on the screen.
enum class WatchPriority : std::uint8_t { Active, Visible };

constexpr auto names(Enumeration<WatchPriority>)
{
    return enumeration<WatchPriority>({{"active", WatchPriority::Active}, {"visible", WatchPriority::Visible}});
}

enum class ReadView : std::uint8_t { History, Tools, Changes };

constexpr auto names(Enumeration<ReadView>)
{
    return enumeration<ReadView>(
        {{"history", ReadView::History}, {"tools", ReadView::Tools}, {"changes", ReadView::Changes}});
}

} // namespace korvo::protocol
