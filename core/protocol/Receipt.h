#pragma once

#include "base/JsonRecord.h"
#include "core/protocol/TransferMembers.h"

// What became of a command. A client that lost the reply asks for it under the id that it chose.
namespace korvo::protocol {

enum class CommandState : std::uint8_t {
    Pending,
    Dispatched, // the effect was carried out
    Failed,     // it was not
    Partial,    // a part of the input reached the agent
    Uncertain   // nobody can know
};

constexpr auto names(Enumeration<CommandState>)
{
    return enumeration<CommandState>({{"pending", CommandState::Pending},
                                      {"dispatched", CommandState::Dispatched},
                                      {"failed", CommandState::Failed},
                                      {"partial", CommandState::Partial},
                                      {"uncertain", CommandState::Uncertain}});
}

// Why an agent never got to work.
struct LaunchFailure {
    std::string_view error = "AgentExitedAtLaunch";
    std::optional<std::int64_t> exitStatus;
    std::string_view errorOutput; // the end of what the agent wrote there
    std::optional<std::string_view> reason;
    std::optional<std::string_view> next; // the method to call now
};

constexpr auto members(Record<LaunchFailure>)
{
    return record(optional("error", &LaunchFailure::error), optional("exit_status", &LaunchFailure::exitStatus),
                  optional("stderr", &LaunchFailure::errorOutput), optional("reason", &LaunchFailure::reason),
                  optional("next", &LaunchFailure::next));
}

// Why signing in to an account failed.
struct LoginFailure {
    std::string_view reason;
    std::string_view providerMessage;
};

constexpr auto members(Record<LoginFailure>)
{
    return record(required("reason", &LoginFailure::reason),
                  required("provider_message", &LoginFailure::providerMessage));
}

// Which run a session continues, and why it was started anew.
struct SessionOrigin {
    std::string_view from;
    std::string_view sourceRun;
    std::string_view reason;
    std::optional<std::string_view> queuedTask;
};

constexpr auto members(Record<SessionOrigin>)
{
    return record(required("from", &SessionOrigin::from), required("source_run", &SessionOrigin::sourceRun),
                  required("reason", &SessionOrigin::reason), optional("queued_task", &SessionOrigin::queuedTask));
}

enum class AssetState : std::uint8_t { Uploading, Ready, Failed };

constexpr auto names(Enumeration<AssetState>)
{
    return enumeration<AssetState>(
        {{"uploading", AssetState::Uploading}, {"ready", AssetState::Ready}, {"failed", AssetState::Failed}});
}

// Each kind of command has its own part of it.
struct Receipt {
    std::string_view command;
    std::string_view state; // a CommandState
    std::int64_t bytesWritten = 0;
    std::string_view correlation;
    std::optional<SessionReference> target;
    std::optional<AssetDescriptor> asset;
    std::optional<AssetState> assetState;
    std::optional<std::uint64_t> offset;
    std::optional<json::Raw> ship;
    std::optional<json::Raw> fleet;
    std::optional<SessionOrigin> accountFailover;
    std::optional<LoginFailure> accountFailure;
    std::optional<std::string_view> executable;
    std::optional<LaunchFailure> failure;
};

constexpr auto members(Record<Receipt>)
{
    return record(required("command_id", &Receipt::command), required("state", &Receipt::state),
                  required("bytes_written", &Receipt::bytesWritten), required("correlation", &Receipt::correlation),
                  optional("target", &Receipt::target), optional("asset", &Receipt::asset),
                  optional("asset_state", &Receipt::assetState), optional("offset", &Receipt::offset),
                  optional("ship", &Receipt::ship), optional("fleet", &Receipt::fleet),
                  optional("account_failover", &Receipt::accountFailover),
                  optional("account_failure", &Receipt::accountFailure), optional("executable", &Receipt::executable),
                  optional("failure", &Receipt::failure));
}

} // namespace korvo::protocol
