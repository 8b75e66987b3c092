/*
 * Puts into one sentence what a request would do, for the owner to confirm. describeForOwner finds
 * the method's function in a table; that function checks the fields it speaks of, reads from the
 * store what a person needs to know, and returns the action, to which the computer's name is
 * added. A request that can't be described gives an error instead of a sentence. Most ids and JSON
 * are refused when malformed or too long, while labels are shortened.
 */
#include "host/session/OwnerPhrase.h"

#include "base/Hash.h"
#include "base/JsonRecord.h"
#include "core/protocol/HostRequest.h"
#include "database/Store.h"
#include "host/request/AdministrationSummary.h"
#include "host/request/ComputerName.h"
#include "host/request/DisplayText.h"
#include "host/request/HostSettings.h"
#include "host/request/Requester.h"
#include "host/request/TrustedDevices.h"
#include "host/session/SessionTargets.h"

#include <ctime>

namespace korvo::host {
namespace {

constexpr std::size_t longestJson = 1'024;
constexpr std::size_t longestComputerName = 64;

constexpr Sql selectProject = "SELECT project FROM sessions WHERE id=?";
constexpr Sql selectProvider = "SELECT provider FROM sessions WHERE id=?";
constexpr Sql selectGrantPolicy = "SELECT policy FROM agent_grants WHERE id=? AND session=?";
// readApproval takes these by place, from 0 for `kind` to 6 for `command_id`, so their order is
// tied to it.
constexpr Sql selectApproval =
    "SELECT kind,input,state,tool,approvable,action_name,command_id FROM provider_requests WHERE session=? AND "
    "incarnation=? AND id=?";
constexpr Sql selectCommandState = "SELECT state FROM commands WHERE id=?";

// Holds only references, so it is cheap to pass by value but good only during the call.
struct Asked {
    Call& call;
    Store& store;
    const HostId& host;
    const HostRequest& request;
};

using Phrase = Result<std::string>;

// Any value, as compact JSON in which everything can be seen.
template <class Type>
Phrase jsonOf(const Type& value, Error tooLarge)
{
    // The limit is applied twice because making characters visible can lengthen the text. One that
    // is too long is refused and not cut, or the owner would confirm something without seeing its
    // end.
    std::string text = visibleJson(TRY(json::toText(value, {.limit = longestJson, .tooLarge = tooLarge})));
    if (text.size() > longestJson)
        return tooLarge;
    return text;
}

Phrase quotedJson(std::string_view text)
{
    // As a JSON string the text keeps its quotes, so that it can't be taken for words of the
    // sentence.
    return jsonOf(text, Error::OwnerConfirmationTooLarge);
}

// A policy or the like that came as text: whatever it says, it must be one JSON object.
Phrase objectOf(Asked asked, OptionalText text, Error invalid)
{
    // The parser's own error is dropped for the caller's: InvalidGrant, say, for what a request
    // brought, CorruptStorage for what the store held.
    const auto value = text ? json::parse(*text, asked.call.arena) : Result<json::Value>(invalid);
    if (!value || !value->isObject())
        return invalid;
    return jsonOf(*value, Error::OwnerProofRequired);
}

std::string access(Asked asked)
{
    // A request that names no permission is described as asking for Control.
    return std::string(nameOf(asked.request.permission.value_or(SessionPermission::Control)));
}

std::string account(Asked asked)
{
    const auto id = asked.request.accountId;
    return id ? "the agent account " + shortenLabel(*id, 32, "with no id") : "an agent account";
}

Phrase deviceName(Asked asked)
{
    constexpr std::string_view unknown = "an unknown device";
    std::array<Byte, 32> key;
    // A device id that isn't 32 bytes in hex is never looked up.
    if (!asked.request.device || !readHex(*asked.request.device, key))
        return std::string(unknown);
    const auto& by = asked.call.requester.device;
    // Begins with the generation of the device that asks. One named in the request takes its
    // place, but only if its id can be decoded.
    std::optional<core::TrustGenerationRef> generation = by ? by->generation : std::nullopt;
    if (const auto& named = asked.request.trustGeneration)
        if (const auto id = core::GenerationId::fromHex(named->id))
            generation = core::TrustGenerationRef{named->serial, *id};
    // A store that can't be read ends the description here, whereas requestingDeviceName makes do
    // with a general word.
    return cutLabel(TRY(readTrustedDevice(asked.store, generation, *asked.request.device)).name, unknown);
}

std::string requestingDeviceName(Asked asked)
{
    constexpr std::string_view another = "another device";
    // There must be a device, which revokeDevice checks before it calls this.
    const RemoteDevice& device = *asked.call.requester.device;
    const auto known = readTrustedDevice(asked.store, device.generation, hexText(device.key));
    return cutLabel(known ? known->name : "", another);
}

// The folder of the session's project says more to a person than any id.
Phrase sessionLabel(Asked asked)
{
    std::string project(asked.request.project.value_or(""));
    // What the store says of the session replaces the project that the request names, so the label
    // follows the session itself.
    if (const auto& target = asked.request.target; target && isSafeName(target->session)) {
        auto row = TRY(asked.store.prepare(selectProject, target->session));
        if (TRY(row.step()))
            project = row.columnText(0);
    }
    // "/home/me/desk/" loses its last slash and gives "desk". A name without a slash stays whole,
    // because npos + 1 is 0; for the same reason slashes alone leave nothing, and "a session" is
    // said.
    project.erase(project.find_last_not_of('/') + 1);
    return cutLabel(std::string_view(project).substr(project.rfind('/') + 1), "a session");
}

Phrase targetText(Asked asked)
{
    // All three parts come from the checked target, not from the request's text.
    const core::SessionTarget target = TRY(checkSessionTarget(asked.call, asked.store, asked.host));
    return fmt::format("{}/{}/{}", target.host.text(), target.session.text(), target.incarnation.text());
}

// An id that stands in the sentence as it came.
Result<std::string_view> safeId(OptionalText id, Error invalid)
{
    // Such an id gets no quotes, so anything but a plain name is refused.
    if (!id || !isSafeName(*id))
        return invalid;
    return *id;
}

template <std::size_t size>
struct Text {
    // A string literal can't be a template argument, but an object that holds a copy of it can.
    // The size includes the final NUL, so `value` can be read as a C string.
    consteval Text(const char (&text)[size]) { std::ranges::copy(text, value); }
    char value[size];
};

// Makes a function of its own for each fixed sentence, with the signature that the table needs.
template <Text text>
Phrase always(Asked)
{
    return std::string(text.value);
}

Phrase pause(Asked asked)
{
    // Without a value there is no telling which of two opposite sentences is meant.
    if (!asked.request.paused)
        return Error::InvalidRequest;
    return *asked.request.paused ? "Pause new sessions" : "Let new sessions start again";
}

Phrase rename(Asked asked)
{
    const auto name = asked.request.name;
    if (!name || !isAcceptableComputerName(*name))
        return Error::InvalidComputerName;
    return summary::computerName(*name);
}

Phrase inviteDevice(Asked asked)
{
    return fmt::format("Invite a device to {} sessions", access(asked));
}

Phrase revokeInvitation(Asked asked)
{
    return "Cancel the device invitation " + shortenLabel(asked.request.inviteId.value_or(""), 8, "with no id");
}

Phrase approveDevice(Asked asked)
{
    return fmt::format("Approve the device {} to {} sessions", TRY(deviceName(asked)), access(asked));
}

Phrase revokeDevice(Asked asked)
{
    const std::string device = TRY(deviceName(asked));
    // A removal that comes from another device names that device too, so the owner sees who asks.
    return asked.call.requester.device ? summary::removeDevice(device, requestingDeviceName(asked))
                                       : summary::removeDevice(device);
}

Phrase configureAccounts(Asked asked)
{
    if (const auto isOn = asked.request.autoFailoverQueued)
        return summary::accountFailover(*isOn);
    // The sentence speaks of replacing the accounts as a whole, so a request that names a single
    // one is refused.
    if (asked.request.accountId || !asked.request.accountConfiguration)
        return Error::InvalidRequest;
    return summary::replaceAccounts(TRY(jsonOf(*asked.request.accountConfiguration, Error::OwnerProofRequired)));
}

Phrase logIn(Asked asked)
{
    if (const auto from = asked.request.adoptFrom)
        return summary::adoptLogin(TRY(quotedJson(*from)), account(asked));
    return summary::signIn(account(asked));
}

Phrase logOut(Asked asked)
{
    return "Sign out of " + account(asked);
}

Phrase enterCode(Asked asked)
{
    return "Enter a sign-in code for " + account(asked);
}

Phrase configureAlerts(Asked asked)
{
    // Only these pass: 120 is described, 60 is refused.
    constexpr std::array<std::uint16_t, 4> delays = {0, 120, 300, 600};
    const auto& routing = asked.request.notificationSettings;
    if (!routing || std::ranges::find(delays, routing->escalationSeconds) == delays.end())
        return Error::InvalidRequest;
    return summary::notificationRouting(TRY(jsonOf(*routing, Error::OwnerProofRequired)));
}

Phrase approveHooks(Asked asked)
{
    // Each missing field has an error of its own, so the caller learns which one it was.
    if (!asked.request.project)
        return Error::InvalidPath;
    if (!asked.request.data)
        return Error::InvalidHookApproval;
    return summary::hookApprovals(TRY(quotedJson(*asked.request.project)), TRY(quotedJson(*asked.request.data)));
}

Phrase configureSession(Asked asked)
{
    const std::string target = TRY(targetText(asked));
    if (!asked.request.configuration)
        return Error::InvalidRequest;
    return fmt::format("Configure ACP on {} {}", target,
                       TRY(jsonOf(*asked.request.configuration, Error::OwnerProofRequired)));
}

// Shared by two methods whose sentences differ only in how they begin.
Phrase permissionMode(Asked asked, std::string_view action)
{
    return fmt::format("{} the permission mode in {} to {}", action, TRY(sessionLabel(asked)),
                       shortenLabel(asked.request.mode.value_or(""), 40, "an unnamed mode"));
}

Phrase changePermission(Asked asked)
{
    return permissionMode(asked, "Change");
}

Phrase preparePermission(Asked asked)
{
    return permissionMode(asked, "Prepare a change of");
}

// What an agent asks to be allowed.
struct Approval {
    std::string tool;
    std::string action;
    json::Value input;
};

// A request that isn't pending any more was decided; or nobody knows whether the decision reached the agent.
Result<Error> settledApproval(Store& store, std::string_view state, std::string_view command)
{
    // The value returned is itself the error to report; a failure of the store comes back as the
    // Result's own error. TRY in readApproval tells the two apart.
    if (state != "uncertain")
        return Error::ApprovalAlreadyHandled;
    auto row = TRY(store.prepare(selectCommandState, command));
    // For an uncertain request, a command that is still pending or dispatched counts as handled.
    // With another state, or no such command, the decision may have been sent.
    const bool isKnown = TRY(row.step()) && (row.columnText(0) == "dispatched" || row.columnText(0) == "pending");
    return isKnown ? Error::ApprovalAlreadyHandled : Error::DecisionMayHaveBeenSent;
}

Result<Approval> readApproval(Asked asked, const core::SessionTarget& target)
{
    const auto id = asked.request.providerRequestId;
    if (!id)
        return Error::InvalidRequest;
    const std::string session = target.session.text();
    const std::string incarnation = target.incarnation.text();
    // Looked up by session and incarnation as well, so the same id in another run of the session
    // isn't found.
    auto row = TRY(asked.store.prepare(selectApproval, session, incarnation, *id));
    if (!TRY(row.step()))
        return Error::UnknownApproval;
    // Comes before the check of the details, so a settled request is reported as settled even if
    // its details are lacking.
    if (row.columnText(2) != "pending")
        return TRY(settledApproval(asked.store, row.columnText(2), row.columnText(6)));
    if (row.columnText(0) != "approval" || row.columnInteger(4) == 0 || row.columnText(5).empty())
        return Error::ApprovalDetailsUnavailable;
    // The parsed value may point into its text, and the row's text doesn't outlast the row. The
    // arena keeps the copy for the whole call.
    const std::string_view input = TRY(asked.call.arena.copy(row.columnText(1)));
    return Approval{std::string(row.columnText(3)), std::string(row.columnText(5)),
                    TRY(json::parse(input, asked.call.arena))};
}

struct CommandInput {
    std::optional<std::string_view> command;
    std::optional<std::string_view> cwd;
};

constexpr auto members(Record<CommandInput>)
{
    return record(optional("command", &CommandInput::command), optional("cwd", &CommandInput::cwd));
}

// Of a command only what it runs and where; of anything else all of it.
Phrase reviewedInput(const json::Value& input)
{
    const auto textOf = [&](std::string_view name) {
        // A member that isn't text counts as missing. If `command` is a list, for example, the
        // whole input is shown.
        const json::Value* member = input.find(name);
        return member ? member->string() : std::nullopt;
    };
    if (const auto command = textOf("command"))
        return jsonOf(CommandInput{command, textOf("cwd")}, Error::OwnerProofRequired);
    return jsonOf(input, Error::OwnerProofRequired);
}

Phrase approve(Asked asked)
{
    const core::SessionTarget target = TRY(checkSessionTarget(asked.call, asked.store, asked.host));
    const std::string session = target.session.text();
    // Copied out of the row, whose statement ends with the block, before further queries are made.
    // A session that isn't found leaves it empty and is refused like a terminal.
    std::string provider;
    {
        auto row = TRY(asked.store.prepare(selectProvider, session));
        provider = TRY(row.step()) ? row.columnText(0) : "";
    }
    if (provider.empty() || provider == nameOf(ProviderKind::Terminal))
        return Error::StructuredProviderRequired;
    const Approval approval = TRY(readApproval(asked, target));
    // Approval for the whole session names the tool and the exact target, with the reviewed part
    // of the input. A single one names the action and shows its whole input.
    if (asked.request.forSession.value_or(false))
        return fmt::format("Approve {} {} for this session on {} {}", provider,
                           shortenLabel(approval.tool, 64, "a tool"), TRY(targetText(asked)),
                           TRY(reviewedInput(approval.input)));
    const std::string action = fmt::format("{} {}", TRY(quotedJson(approval.action)),
                                           TRY(jsonOf(approval.input, Error::OwnerConfirmationTooLarge)));
    return summary::approve(action, TRY(sessionLabel(asked)));
}

Phrase changeGrant(Asked asked)
{
    // The grant's id is the command's id here, while revokeGrant finds it in `name`.
    const std::string_view id = TRY(safeId(asked.request.commandId, Error::InvalidGrant));
    const std::string target = TRY(targetText(asked));
    // The method's name begins the sentence, since creating and narrowing both come here.
    return fmt::format("{} {} on {} {}", methodName(asked.request.op), id, target,
                       TRY(objectOf(asked, asked.request.data, Error::InvalidGrant)));
}

Phrase revokeGrant(Asked asked)
{
    const std::string_view id = TRY(safeId(asked.request.name, Error::InvalidGrant));
    // Has to come before the query, which uses the request's target without a check of its own.
    const std::string target = TRY(targetText(asked));
    // The session is part of the search, so a grant of another session is unknown here. The
    // sentence then shows the stored policy, which is what the owner would take back.
    auto row = TRY(asked.store.prepare(selectGrantPolicy, id, asked.request.target->session));
    if (!TRY(row.step()))
        return Error::UnknownGrant;
    const std::string_view policy = TRY(asked.call.arena.copy(row.columnText(0)));
    return fmt::format("{} {} on {} {}", methodName(asked.request.op), id, target,
                       TRY(objectOf(asked, policy, Error::CorruptStorage)));
}

Phrase setPolicy(Asked asked)
{
    // A missing id and a malformed one are told apart, unlike in changeGrant.
    if (!asked.request.commandId)
        return Error::MissingCommandID;
    const std::string_view id = TRY(safeId(asked.request.commandId, Error::InvalidCommandID));
    const std::string target = TRY(targetText(asked));
    return fmt::format("policy.set {} on {} {}", id, target,
                       TRY(objectOf(asked, asked.request.data, Error::InvalidApprovalPolicy)));
}

Phrase trustApp(Asked asked)
{
    std::array<Byte, 65> key;
    if (!asked.request.appKey || !readHex(*asked.request.appKey, key))
        return Error::InvalidRequest;
    // Hashes the 65 bytes and not their hex text, and keeps 16 bytes of the digest: 32 digits,
    // shown as eight groups of four that a person can compare.
    const std::string digits = hexText(Bytes(digest<Sha256>(Bytes(key))).first(16));
    std::string fingerprint;
    for (std::size_t place = 0; place < digits.size(); place += 4)
        fingerprint += (place == 0 ? "" : " ") + digits.substr(place, 4);
    return summary::ownerApp(fingerprint);
}

bool isHex(std::string_view text, std::size_t digits)
{
    // Capitals are refused, so each id has one spelling.
    return text.size() == digits && text.find_first_not_of("0123456789abcdef") == std::string_view::npos;
}

Result<std::string_view> contactOf(Asked asked)
{
    const auto contact = asked.request.contact;
    if (!contact || !isHex(*contact, 64))
        return Error::InvalidContact;
    return *contact;
}

// "CONTACT/MESSAGE" names a message that is held, anything else an exchange.
Phrase rejectContact(Asked asked)
{
    const std::string_view exchange = asked.request.exchange.value_or("");
    // Only the first slash divides. A second would fall into the message's part and fail there as
    // not hex. A missing exchange is empty, has no slash, and fails in safeId.
    const std::size_t slash = exchange.find('/');
    if (slash == std::string_view::npos)
        return fmt::format("Reject contact exchange {}", TRY(safeId(exchange, Error::InvalidExchange)));
    if (!isHex(exchange.substr(0, slash), 64))
        return Error::InvalidContact;
    if (!isHex(exchange.substr(slash + 1), 32))
        return Error::InvalidExchange;
    return fmt::format("Reject held contact message {}", exchange);
}

Phrase revokeContact(Asked asked)
{
    return fmt::format("Revoke contact {}", TRY(contactOf(asked)));
}

Phrase dateAndTime(std::int64_t seconds)
{
    // UTC makes the text independent of the computer's time zone: 0 gives "1970-01-01 00:00 UTC".
    // A number whose year doesn't fit makes gmtime_r fail, and the request is refused.
    const std::time_t time = seconds;
    std::tm parts;
    std::array<char, 64> text;
    if (!::gmtime_r(&time, &parts))
        return Error::InvalidRequest;
    return std::string(text.data(), std::strftime(text.data(), text.size(), "%Y-%m-%d %H:%M UTC", &parts));
}

Phrase trustContact(Asked asked)
{
    const std::string_view contact = TRY(contactOf(asked));
    const auto level = asked.request.trustLevel;
    const auto home = asked.request.session;
    // Checked for every level, even for blocking, whose sentence doesn't mention it.
    if (home)
        TRY(safeId(home, Error::InvalidRequest));
    // A missing level equals none of the numbers, so it falls through to the last check and is
    // refused there.
    if (level == 0)
        return fmt::format("Block contact {}", contact);
    if (level == 1)
        return home ? fmt::format("Hold every message between contact {} and home {} for review", contact, *home)
                    : summary::holdMessages(contact);
    // The sentence states the home, the count and the end, so each of them has to be given.
    if (level != 2 || !home || !asked.request.limit || !asked.request.expiresAt)
        return Error::InvalidRequest;
    return fmt::format("Let home {} take up to {} questions from contact {} until {}", *home, *asked.request.limit,
                       contact, TRY(dateAndTime(*asked.request.expiresAt)));
}

Phrase askContact(Asked asked)
{
    const HostRequest& request = asked.request;
    if (!request.a2aTarget || !request.data)
        return Error::InvalidRequest;
    // The contact's label may be shortened, but the question is shown whole or refused as too
    // large.
    return fmt::format("Ask {} from home {}: {}", shortenLabel(*request.a2aTarget, 128, "a contact"),
                       TRY(safeId(request.session, Error::InvalidRequest)), TRY(quotedJson(*request.data)));
}

// A method that isn't here can't be confirmed.
constexpr struct {
    // Methods have to be unique here, since the search stops at the first match.
    Method method;
    Phrase (*phrase)(Asked);
} phrases[] = {
    {Method::RelayEnableV2, always<"Change this computer's relay route">},
    {Method::RelayRetireLegacy, always<"Retire this computer's old relay route">},
    {Method::HostPause, pause},
    {Method::HostStorageReset, always<"Erase Korvo data on this computer">},
    {Method::HostRename, rename},
    {Method::DeviceInvite, inviteDevice},
    {Method::DeviceInviteRevoke, revokeInvitation},
    {Method::DeviceApprove, approveDevice},
    {Method::DeviceRevoke, revokeDevice},
    {Method::HostAccountsConfigure, configureAccounts},
    {Method::HostAccountsLogin, logIn},
    {Method::HostAccountsDisconnect, logOut},
    {Method::HostAccountsCode, enterCode},
    {Method::NotificationConfigure, configureAlerts},
    {Method::RepoApproveHooks, approveHooks},
    {Method::SessionConfigure, configureSession},
    {Method::SessionPermission, changePermission},
    {Method::PermissionChallenge, preparePermission},
    {Method::SessionApprove, approve},
    {Method::GrantCreate, changeGrant},
    {Method::GrantNarrow, changeGrant},
    {Method::GrantRevoke, revokeGrant},
    {Method::PolicySet, setPolicy},
    {Method::OwnerAppProve, trustApp},
    {Method::ContactInvite, always<"Create a contact invitation">},
    {Method::ContactReject, rejectContact},
    {Method::ContactRevoke, revokeContact},
    {Method::ContactTrust, trustContact},
    {Method::ContactAsk, askContact},
};

} // namespace

Result<std::string> describeForOwner(Call& call, Store& store, const HostId& host)
{
    const auto row = std::ranges::find(phrases, call.request.op, [](const auto& each) { return each.method; });
    if (row == std::end(phrases))
        return Error::OwnerProofRequired;
    // Runs first, so a request that can't be described ends here with its own error, before the
    // computer's name is read.
    const std::string action = TRY(row->phrase({call, store, host, call.request}));
    const std::string computer = TRY(readComputerName(store));
    // A long name is cut and an empty one replaced, so the ending is never blank: "Pause new
    // sessions · this computer".
    const std::string_view shown = utf8Prefix(computer, longestComputerName);
    return fmt::format("{} · {}", action, shown.empty() ? "this computer" : shown);
}

} // namespace korvo::host
