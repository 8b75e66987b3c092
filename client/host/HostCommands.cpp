/*
 * Sends commands to a host so that each is in the journal before it leaves, and brings its record
 * up to date from the host's receipt. The public methods prepare the request on the caller's side
 * and run a Sending on the client's loop. That one reserves the command, exchanges it, and saves
 * it as settled or failed; where the outcome isn't known, the record stays open, and lookUp can
 * ask for the receipt later. A receipt is checked against the command before anything of it is
 * saved.
 */
#include "client/host/HostCommands.h"

#include "base/Hash.h"
#include "client/host/HostLink.h"
#include "client/host/ReceiptWord.h"
#include "core/protocol/StatusView.h"

namespace korvo {
namespace {

using core::Delivery;
using protocol::Method;

constexpr std::uint32_t longestWait = 3'000; // milliseconds that a host waits for a command to be settled
constexpr std::size_t longestPath = 4'096;

SavedCommand::LaunchFailure saved(const protocol::LaunchFailure& failure)
{
    // The record is kept after the reply has gone, so it needs texts of its own and not views.
    const auto owned = [](const std::optional<std::string_view>& text) {
        return text ? std::optional(std::string(*text)) : std::nullopt;
    };
    return {.error = std::string(failure.error),
            .errorOutput = failure.errorOutput.empty() ? std::nullopt : std::optional(std::string(failure.errorOutput)),
            .reason = owned(failure.reason),
            .next = owned(failure.next),
            .exitStatus = failure.exitStatus};
}

// Says again what was said before, or something for the first time.
template <class Value>
Outcome take(std::optional<Value>& known, Value told)
{
    // A second receipt may repeat what is known but not contradict it.
    if (known && *known != told)
        return Error::WrongResponse;
    known = std::move(told);
    return {};
}

Result<Delivery::State> stateNamed(std::string_view name)
{
    // A name that isn't known is an error and not a guess, since the state decides what becomes of
    // the record.
    const auto state = valueNamed<protocol::CommandState>(name);
    if (!state)
        return Error::WrongResponse;
    switch (*state) {
    case protocol::CommandState::Pending: return Delivery::State::Pending;
    case protocol::CommandState::Dispatched: return Delivery::State::Dispatched;
    case protocol::CommandState::Failed: return Delivery::State::Failed;
    case protocol::CommandState::Partial: return Delivery::State::Partial;
    case protocol::CommandState::Uncertain: return Delivery::State::Uncertain;
    }
    return Error::WrongResponse;
}

Outcome takeTarget(SavedCommand& command, const std::optional<protocol::SessionReference>& told)
{
    // A receipt may go without a target only if the command has none and isn't one for a session.
    if (!told)
        return command.target || command.operation.starts_with("session.") ? Error::WrongResponse : Outcome();
    const auto target = told->target();
    // The target must be on the command's host, and the same one if the command had one. A command
    // without one, such as a start, learns it here.
    if (!target || target->host != command.host || (command.target && *command.target != *target))
        return Error::WrongResponse;
    command.target = *target;
    return {};
}

// The command as the host's receipt leaves it. `WrongResponse` when that can't be its receipt.
Result<SavedCommand> settledBy(SavedCommand command, const protocol::Receipt& receipt)
{
    // The command is a copy, so a receipt refused further down leaves the caller's record as it
    // was, even after some of it was taken.
    const Delivery::State state = TRY(stateNamed(receipt.state));
    // The number is signed, and has to be refused when below zero before the cast further down
    // would make it huge.
    if (receipt.command != command.id.upperText() || receipt.bytesWritten < 0)
        return Error::WrongResponse;
    TRY(takeTarget(command, receipt.target));

    const bool hasFailed = state == Delivery::State::Failed;
    const bool isStart = command.operation == methodName(Method::SessionStart);
    const bool launches = isStart || command.operation == methodName(Method::SessionResume);
    if (receipt.accountFailure) {
        // This failure belongs to a failed login alone, and the next one to a failed start or
        // resume.
        if (!hasFailed || command.operation != methodName(Method::HostAccountsLogin))
            return Error::WrongResponse;
        const auto& [reason, message] = *receipt.accountFailure;
        TRY(take(command.accountFailure, SavedCommand::LoginFailure{std::string(reason), std::string(message)}));
    }
    if (receipt.failure) {
        if (!hasFailed || !launches)
            return Error::WrongResponse;
        TRY(take(command.launchFailure, saved(*receipt.failure)));
    }
    if (receipt.executable) {
        // Only a start or resume has an executable, and its path must be absolute and at most
        // 4,096 bytes long.
        if (!launches || !receipt.executable->starts_with('/') || receipt.executable->size() > longestPath)
            return Error::WrongResponse;
        TRY(take(command.executable, std::string(*receipt.executable)));
    }
    auto written = static_cast<std::uint64_t>(receipt.bytesWritten);
    // A start that was dispatched with no bytes reported counts as written whole: with a total of
    // 120, 0 becomes 120.
    if (isStart && state == Delivery::State::Dispatched && written == 0)
        written = command.delivery.total;
    command.delivery = TRY(command.delivery.reconciled(state, written));
    return command;
}

// One command on its way, on the client's thread.
class Sending {
public:
    // The link is shared, but the database is only referred to and must outlive the task.
    Sending(std::shared_ptr<HostLink> link, AppDatabase& database) : link_(std::move(link)), database_(database) {}

    Task<HostCommands::Sent> send(WrittenRequest request, std::optional<core::SessionTarget> target, CommandWish wish)
    {
        SavedCommand command{.id = wish.id, .host = co_await link_->host(), .target = target};
        // Awaiting a failed result ends the task with its error, here before anything is saved or
        // sent.
        if (target && target->host != command.host)
            co_await Result<void>(Error::WrongTarget);
        // The method and digest are taken now, because the request is moved away when it is sent.
        command.operation = methodName(request.method);
        const auto digest = korvo::digest<Sha256>(request.body());
        command.digest = wish.digest.value_or(ByteVector(digest.begin(), digest.end()));
        command.delivery = (co_await Delivery{.total = wish.total}.reserved()).restarted();
        // Must come before the exchange: if the app ends in between, the journal still knows the
        // command and its receipt can be asked for.
        co_await reserve(command, std::move(wish));

        const Exchange exchange = co_await link_->exchange(std::move(request));
        if (!exchange.reply) {
            // What never left can't have been run, so it has failed. What did leave may have been,
            // so its record stays as it is for lookUp.
            if (!exchange.left)
                co_await fail(command);
            co_await Result<void>(exchange.reply.error());
        }
        const auto reply = co_await HostReply<protocol::Receipt>::read(*exchange.reply);
        if (reply)
            co_await save(command, co_await settledBy(command, *reply));
        else if (reply.refusal().isHarmless || !exchange.wasRun)
            co_await fail(command);
        co_return HostCommands::Sent{std::move(command), reply};
    }

    Task<HostCommands::Found> lookUp(SavedCommand command)
    {
        const std::string id = command.id.upperText();
        const protocol::HostRequest request{
            .op = Method::CommandReceipt, .commandId = id, .waitMilliseconds = longestWait};
        const HostMessage message = co_await link_->read(co_await WrittenRequest::from(request));
        // Reads the same message twice: first just for the word on whether there is a receipt,
        // then as the receipt itself.
        const auto word = co_await HostReply<ReceiptWord>::read(message);
        // A refusal says as little as a missing receipt, so the command goes back unchanged and
        // nothing is saved.
        if (!word || word->state == ReceiptWord::notFound)
            co_return HostCommands::Found{std::move(command)};
        const auto receipt = co_await HostReply<protocol::Receipt>::read(message);
        co_await save(command, co_await settledBy(command, *receipt));
        co_return HostCommands::Found{std::move(command), true};
    }

private:
    Task<> reserve(SavedCommand command, CommandWish wish)
    {
        const bool isNew = co_await database_.write([command, wish = std::move(wish)](Store& store) -> Result<bool> {
            if (!TRY(journal::reserve(store, command))) {
                // The id is taken. That is all right only for a wish that says it comes again, and
                // only if the record there equals this one.
                const auto known = TRY(journal::findCommand(store, command.id));
                return wish.isAgain && known == command;
            }
            // What goes along is stored in the same write as the command, and not once more when
            // the command comes again.
            if (wish.along)
                TRY(wish.along(store, command));
            return true;
        });
        if (!isNew)
            co_await Result<void>(Error::AlreadySent);
    }

    Task<> fail(SavedCommand& command)
    {
        // Works on a copy, so that the command changes only in save.
        SavedCommand failed = command;
        failed.delivery = co_await command.delivery.reconciled(Delivery::State::Failed, 0);
        co_await save(command, std::move(failed));
    }

    // News of it come again when the power fails: the host still has its receipt.
    Task<> save(SavedCommand& command, SavedCommand next)
    {
        // The caller's command changes only after the journal has been told, so it isn't ahead of
        // it if that fails.
        co_await database_.note([next](Store& store) { return journal::saveCommand(store, next); });
        command = std::move(next);
    }

    const std::shared_ptr<HostLink> link_;
    AppDatabase& database_;
};

} // namespace

Task<HostCommands::Sent> HostCommands::send(const protocol::HostRequest& request, CommandWish wish)
{
    const std::string id = wish.id.upperText();
    protocol::HostRequest named = request;
    // The host repeats this id in its receipt, where settledBy compares it in the same upper-case
    // form.
    named.commandId = id;
    // Read here, since the request isn't kept for the task. An error is carried along and ends the
    // task when it is awaited there, before anything is reserved.
    Result<std::optional<core::SessionTarget>> target;
    if (request.target) {
        const auto read = request.target->target();
        target = read ? Result<std::optional<core::SessionTarget>>(*read) : read.error();
    }
    return on(host_.loop(), [link = host_.link(), &database = database_, written = WrittenRequest::from(named, wish.id),
                             target = std::move(target), wish = std::move(wish)]() mutable -> Task<Sent> {
        Sending sending(std::move(link), database);
        co_return co_await sending.send(co_await std::move(written), co_await std::move(target), std::move(wish));
    });
}

Task<HostCommands::Sent> HostCommands::sendMessage(Message message, CommandWish wish)
{
    // These stay in the coroutine's frame, so the target made from them holds across the waits.
    const std::string host = message.target.host.text(), session = message.target.session.text(),
                      run = message.target.incarnation.text();
    const protocol::SessionReference target{host, session, run};
    const auto status = co_await host_.ask<protocol::StatusView>({.op = Method::SessionStatus, .target = target});
    if (status && status->provider == nameOf(protocol::ProviderKind::Terminal)) {
        // A terminal gets the message as typed input, which needs a line's end: "ls" becomes "ls"
        // and a newline.
        if (!message.text.ends_with('\n'))
            message.text += '\n';
        // Counted after the newline, so "ls" makes 3; the receipt's bytes are held against this
        // total.
        wish.total = message.text.size();
        co_return co_await send({.op = Method::SessionInput, .target = target, .data = message.text}, std::move(wish));
    }
    // Where the status was refused, the message is for the same reason.
    const protocol::HostRequest request{
        .op = Method::SessionMessage, .target = target, .data = message.text, .deliver = message.deliver};
    co_return co_await send(request, std::move(wish));
}

Task<HostCommands::Found> HostCommands::lookUp(SavedCommand command)
{
    // Runs on the client's loop, like send, and takes the command along by value, as the caller
    // may be gone by then.
    return on(host_.loop(), [link = host_.link(), &database = database_,
                             command = std::move(command)]() mutable -> Task<Found> {
        Sending sending(std::move(link), database);
        co_return co_await sending.lookUp(std::move(command));
    });
}

} // namespace korvo
