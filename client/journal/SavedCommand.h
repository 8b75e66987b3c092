#pragma once

#include "base/Uuid.h"
#include "core/SessionTarget.h"
#include "core/commands/Delivery.h"

#include <optional>
#include <string>

namespace korvo {

// A command for a computer, as it is written down before it is sent. All else that belongs to it is found by its id.
struct SavedCommand {
    struct LoginFailure {
        std::string reason;
        std::optional<std::string> providerMessage;
        friend bool operator==(const LoginFailure&, const LoginFailure&) = default;
    };
    struct LaunchFailure {
        std::string error;
        std::optional<std::string> errorOutput;
        std::optional<std::string> reason;
        std::optional<std::string> next;
        std::optional<std::int64_t> exitStatus;
        friend bool operator==(const LaunchFailure&, const LaunchFailure&) = default;
    };

    Uuid id;
    HostId host;
    std::optional<core::SessionTarget> target;
    std::string operation; // a method: "session.message"
    ByteVector digest;     // of the request
    std::optional<std::string> executable;
    std::optional<LoginFailure> accountFailure;
    std::optional<LaunchFailure> launchFailure;
    core::Delivery delivery;

    // As the journal keeps it. `IncompatibleStorage` for what is none.
    Result<std::string> json() const;
    static Result<SavedCommand> read(std::string_view json);

    friend bool operator==(const SavedCommand&, const SavedCommand&) = default;
};

} // namespace korvo
