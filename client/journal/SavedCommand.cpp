/*
 * Turns a command into JSON text and back. Both ways pass through a private mirror struct, whose
 * `members` functions bind each field to its JSON key and say whether the key may be left out.
 * Writing copies from the command, which stays as it was; reading moves the fields out of the
 * parsed mirror. A new field of the command has to go into the mirror, its `members` and both
 * methods, or it is lost on the way.
 */
#include "client/journal/SavedCommand.h"

#include "client/store/StoredForms.h"

namespace korvo {

constexpr auto members(Record<SavedCommand::LoginFailure>)
{
    using Failure = SavedCommand::LoginFailure;
    return record(required("reason", &Failure::reason), optional("provider_message", &Failure::providerMessage));
}

constexpr auto members(Record<SavedCommand::LaunchFailure>)
{
    using Failure = SavedCommand::LaunchFailure;
    return record(required("error", &Failure::error), optional("stderr", &Failure::errorOutput),
                  optional("reason", &Failure::reason), optional("next", &Failure::next),
                  optional("exit_status", &Failure::exitStatus));
}

namespace {

// The state is kept as a bare number, so the numbering of `core::Delivery::State` is part of the
// stored form: reordering it would change the meaning of commands already written.
struct StoredDelivery {
    std::uint32_t state = 0;
    std::uint64_t written = 0;
    std::uint64_t total = 0;
};

constexpr auto members(Record<StoredDelivery>)
{
    return record(required("state", &StoredDelivery::state), required("written", &StoredDelivery::written),
                  required("total", &StoredDelivery::total));
}

struct StoredCommand {
    std::string id;
    Base64<HostId> host;
    std::optional<StoredTarget> target;
    std::string operation;
    Base64Data digest;
    std::optional<std::string> executable;
    std::optional<SavedCommand::LoginFailure> accountFailure;
    std::optional<SavedCommand::LaunchFailure> launchFailure;
    StoredDelivery lifecycle;
};

// These keys are what stored commands are read by. Renaming one, or making a new one required,
// makes older texts unreadable.
constexpr auto members(Record<StoredCommand>)
{
    using Stored = StoredCommand;
    return record(required("id", &Stored::id), required("host", &Stored::host), optional("target", &Stored::target),
                  required("operation", &Stored::operation), required("digest", &Stored::digest),
                  optional("executable", &Stored::executable), optional("accountFailure", &Stored::accountFailure),
                  optional("launchFailure", &Stored::launchFailure), required("lifecycle", &Stored::lifecycle));
}

} // namespace

Result<std::string> SavedCommand::json() const
{
    // The inner braces wrap the host and the digest in their Base64 forms, as raw bytes can't
    // stand in JSON text.
    StoredCommand stored{.id = id.upperText(), .host = {host}, .operation = operation, .digest = {digest}};
    if (target)
        stored.target = StoredTarget::from(*target);
    stored.executable = executable;
    stored.accountFailure = accountFailure;
    stored.launchFailure = launchFailure;
    stored.lifecycle = {static_cast<std::uint32_t>(delivery.state), delivery.written, delivery.total};
    return json::toText(stored);
}

Result<SavedCommand> SavedCommand::read(std::string_view json)
{
    Arena arena;
    auto stored = json::read<StoredCommand>(json, arena, {.accept = Accept::UnknownMembers});
    // The range is checked before the number is cast to the enumeration further down. `Uncertain`
    // counts as the highest state, so one added after it would be refused until this line is
    // changed.
    if (!stored || stored->lifecycle.state > static_cast<std::uint32_t>(core::Delivery::State::Uncertain))
        return Error::IncompatibleStorage;
    // An id that can't be read ends the method here with the error of `Uuid::read`.
    SavedCommand command{.id = TRY(Uuid::read(stored->id)), .host = stored->host.id};
    if (stored->target)
        command.target = stored->target->target();
    command.operation = std::move(stored->operation);
    command.digest = std::move(stored->digest.bytes);
    command.executable = std::move(stored->executable);
    command.accountFailure = std::move(stored->accountFailure);
    command.launchFailure = std::move(stored->launchFailure);
    command.delivery = {static_cast<core::Delivery::State>(stored->lifecycle.state), stored->lifecycle.written,
                        stored->lifecycle.total};
    return command;
}

} // namespace korvo
