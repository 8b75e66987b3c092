/*
 * Builds the tables that tell clients which members a method's request takes and what its result
 * holds. The tables are put together at compile time from the member list of `HostRequest`, so
 * types and descriptions follow the record, while contact methods mostly use schemas written out
 * as JSON. `publishedSchema` picks the tables for a method, and `describeRequest` puts `id` and
 * `op` in front and writes the whole as one closed object.
 */
#include "host/request/PublishedSchemas.h"

#include "core/protocol/HostRequestMembers.h"

namespace korvo::host {

// Ids of installations aren't told: only one method takes them.
template <>
struct schema::Description<RequestedProvider> : Description<ProviderKind> {};

// The description names no type, so a client learns from it only that the form isn't told here.
template <>
struct schema::Description<PreviewWebRequest> {
    static void write(json::Writer& writer)
    {
        writer.beginObject().member("description", "Custom codec; host semantic validation applies.").endObject();
    }
};

namespace {

using Members = std::span<const schema::Member>;

// The first two members of the record are left out because `describeRequest` writes `id` and `op`
// itself, with `op` fixed to the one method. The number depends on the order of members in
// `HostRequest`: another member put among the first two would vanish from the published schemas.
constexpr Members sharedMembers = Members(schema::membersOf<HostRequest>).subspan(2);

// The type that a member has when it is there: `std::optional<T>` becomes `T`, anything else stays
// as it is. `needs` uses it to describe a required member without the absent case.
template <class Type>
struct Present {
    using type = Type;
};
template <class Type>
struct Present<std::optional<Type>> {
    using type = Type;
};

// A member as the whole record describes it.
consteval schema::Member takes(std::string_view name)
{
    // An unknown name would dereference the end of the span, which no constant expression may do,
    // so a misspelt member stops the build. `id` and `op` can't be found here either.
    return *std::ranges::find(sharedMembers, name, &schema::Member::name);
}

// A member that this method can't do without: neither absent nor null.
consteval schema::Member needs(std::string_view name)
{
    // Begins with `takes` so that a wrong name fails to compile here too, instead of yielding an
    // empty member.
    schema::Member needed = takes(name);
    // A `schema::Member` holds just a pointer to its describing function, no type. The record has
    // to be walked again to get the member's C++ type and, from that, the description of what the
    // optional holds.
    forEachMember<HostRequest>([&](const auto& member) {
        using Type = typename std::decay_t<decltype(member)>::Type;
        if (member.name == name)
            needed = {name, true, &schema::describe<typename Present<Type>::type>};
    });
    return needed;
}

// These tables have static storage because `publishedSchema` returns spans over them. A member
// left out of a table is refused by the method's schema, as `describeRequest` closes the object.
constexpr auto receiptRequest = std::to_array({needs("command_id"), takes("wait_ms")});
constexpr auto listRequest = std::to_array({takes("after"), takes("name"), takes("overview_revision"), takes("look"),
                                            takes("include_usage"), takes("include_standing"), takes("include_where")});
constexpr auto statusRequest = std::to_array({needs("target"), takes("state_log"), takes("configuration_command"),
                                              takes("fleet_origin"), takes("session")});
// Only the command id is required here. What else a start needs depends on the other members,
// which a flat list of required names can't express.
constexpr auto startRequest = std::to_array(
    {needs("command_id"),      takes("provider"),     takes("project"),        takes("executable"),
     takes("arguments"),       takes("data"),         takes("target"),         takes("name"),
     takes("settings"),        takes("account_id"),   takes("account_pool"),   takes("account_revision"),
     takes("account_ambient"), takes("workspace"),    takes("base"),           takes("worktree"),
     takes("practice"),        takes("columns"),      takes("rows"),           takes("outlive"),
     takes("challenge"),       takes("confirm"),      takes("start_defaults"), takes("fleet_origin"),
     takes("session"),         takes("owner_confirmation")});
constexpr auto messageRequest = std::to_array({needs("command_id"), needs("target"), takes("data"), takes("assets"),
                                               takes("deliver"), takes("owner_confirmation")});
constexpr auto approveRequest =
    std::to_array({needs("command_id"), needs("target"), needs("provider_request_id"), takes("for_session"),
                   takes("confirm"), takes("surface"), takes("shown"), takes("owner_confirmation")});
constexpr auto resizeRequest = std::to_array({needs("command_id"), needs("target"), takes("columns"), takes("rows"),
                                              takes("geometry_id"), takes("owner_confirmation")});

// A member of a result that may be missing.
template <class Type>
constexpr schema::Member tells(std::string_view name)
{
    return {name, false, &schema::describe<Type>};
}

// A member that the result has each time, so clients may rely on it.
template <class Type>
constexpr schema::Member alwaysTells(std::string_view name)
{
    return {name, true, &schema::describe<Type>};
}

// A member whose schema is given as JSON text in place of a describing function. The text is only
// viewed, so it must outlive the member: a literal does, a built string has to be kept by the
// caller.
constexpr schema::Member literally(std::string_view name, bool required, std::string_view json)
{
    return {name, required, nullptr, json};
}

// The entries are left open: no properties are named and additional ones are allowed, so entries
// can gain members without breaking a client that validates them.
constexpr schema::Member listOfObjects(std::string_view name)
{
    return literally(name, false,
                     R"({"type":"array","items":{"type":"object","additionalProperties":true,"properties":{},)"
                     R"("required":[]}})");
}

using Text = std::string_view;
using OptionalNumber = std::optional<std::uint64_t>;
using OptionalTarget = std::optional<SessionReference>;

// Fixed to true, so these result schemas match successful replies only; an error reply has a form
// of its own.
constexpr auto succeeded = literally("ok", true, R"({"type":"boolean","const":true})");

// Shared by the receipt and by the commands that change a session, so a client can read the answer
// to a command and its later receipt in the same way.
constexpr auto commandResult = std::to_array(
    {alwaysTells<Text>("id"), succeeded, alwaysTells<Text>("state"), tells<OptionalText>("command_id"),
     tells<OptionalNumber>("bytes_written"), tells<OptionalTarget>("target")});
constexpr auto listResult =
    std::to_array({alwaysTells<Text>("id"), succeeded, tells<OptionalNumber>("after"),
                   tells<OptionalNumber>("next_after"), tells<OptionalTarget>("target"), listOfObjects("sessions")});
constexpr auto statusResult = std::to_array(
    {alwaysTells<Text>("id"), succeeded, alwaysTells<SessionReference>("target"), tells<OptionalText>("state"),
     tells<OptionalText>("session_state"), tells<OptionalNumber>("cursor"), listOfObjects("pending_requests"),
     listOfObjects("state_log")});

// Contacts are other people's computers, so their members are told down to the last character.
constexpr auto commandId = literally("command_id", true, R"({"type":"string","pattern":"^[A-Za-z0-9_-]{1,64}$"})");
constexpr auto link = literally(
    "link", true,
    R"({"type":"string","description":"Canonical contact invitation URL including its secret fragment.",)"
    R"("minLength":181,"maxLength":181})");
// Either 32 hexadecimal digits alone or 64 more and a slash before them, so 32 or 97 characters.
constexpr auto exchange =
    literally("exchange", true, R"({"type":"string","pattern":"^([0-9a-f]{64}/)?[0-9a-f]{32}$"})");
// The pattern takes three words and, as one optional group, three more: three or six match, four
// or five don't. With five spaces, the 53 characters leave 48 letters for six words.
constexpr auto confirm = literally(
    "confirm", true,
    R"({"type":"string","description":"The six comparison words for a pending exchange, or the three confirmation )"
    R"(words of one held message, joined by single spaces.","pattern":"^[a-z]+( [a-z]+){2}( [a-z]+( [a-z]+){2})?$",)"
    R"("maxLength":53})");
constexpr auto contact = literally("contact", true, R"({"type":"string","pattern":"^[0-9a-f]{64}$"})");
// Takes three forms under the one name `contact`: 32 digits, 64 digits, or 64 and 32 with a slash
// between them. `contact` above takes just the 64.
constexpr auto contactOrExchange = literally(
    "contact", true, R"({"type":"string","pattern":"^([0-9a-f]{32}|[0-9a-f]{64}(/[0-9a-f]{32})?)$"})");
// That level 2 needs three more members is told only in the description. `contactTrust` lists them
// as optional, since levels 0 and 1 do without them.
constexpr auto trustLevel = literally(
    "trust_level", true,
    R"({"type":"integer","minimum":0,"maximum":2,"description":"0 blocks the contact, 1 holds every message for the )"
    R"(owner, 2 lets the target home take questions (needs session, limit and expires_at)."})");
constexpr auto contactName = literally("name", false, R"({"type":"string","minLength":1,"maxLength":64})");
constexpr auto askedHome =
    literally("a2a_target", false, R"({"type":"string","pattern":"^@[0-9a-f]{64}(/[a-z0-9_-]{1,32})?$"})");
// `maxLength` counts characters in JSON Schema, not bytes, so text beyond ASCII may take more than
// 8192 bytes.
constexpr auto question = literally("data", false, R"({"type":"string","maxLength":8192})");
constexpr auto confirmation = takes("owner_confirmation");

constexpr auto contactInvite = std::to_array({commandId, confirmation});
constexpr auto contactAccept = std::to_array({commandId, link, confirmation});
constexpr auto contactApprove =
    std::to_array({commandId, exchange, confirm, contactName, takes("session"), confirmation});
constexpr auto contactReject = std::to_array({commandId, exchange, confirmation});
// Showing a contact takes no command id and no owner confirmation, unlike the contact tables
// around it.
constexpr auto contactShow = std::to_array({contactOrExchange});
constexpr auto contactRevoke = std::to_array({commandId, contact, confirmation});
constexpr auto contactTrust = std::to_array(
    {commandId, contact, trustLevel, takes("session"), takes("limit"), takes("expires_at"), confirmation});
constexpr auto contactAsk = std::to_array({commandId, askedHome, question, takes("session"), confirmation});

} // namespace

// The spans point into the static tables above, so the result may be kept and copied freely. A
// method without a case falls to `Shared`: its schema lists the whole record and no result, and
// marks nothing as needed by this method in particular.
PublishedSchema publishedSchema(Method method)
{
    using enum SchemaKind;
    switch (method) {
    case Method::CommandReceipt: return {OwnWithResult, receiptRequest, commandResult};
    case Method::SessionList: return {OwnWithResult, listRequest, listResult};
    case Method::SessionStatus: return {OwnWithResult, statusRequest, statusResult};
    case Method::SessionStart: return {OwnWithResult, startRequest, commandResult};
    case Method::SessionMessage: return {OwnWithResult, messageRequest, commandResult};
    case Method::SessionApprove: return {OwnWithResult, approveRequest, commandResult};
    case Method::SessionResize: return {OwnWithResult, resizeRequest, commandResult};
    case Method::ContactInvite: return {OwnOfContacts, contactInvite, {}};
    case Method::ContactAccept: return {OwnOfContacts, contactAccept, {}};
    case Method::ContactApprove: return {OwnOfContacts, contactApprove, {}};
    case Method::ContactReject: return {OwnOfContacts, contactReject, {}};
    // An empty request table still gives a full schema: `id` and `op`, and nothing else.
    case Method::ContactList: return {OwnOfContacts, {}, {}};
    case Method::ContactShow: return {OwnOfContacts, contactShow, {}};
    case Method::ContactRevoke: return {OwnOfContacts, contactRevoke, {}};
    case Method::ContactTrust: return {OwnOfContacts, contactTrust, {}};
    case Method::ContactAsk: return {OwnOfContacts, contactAsk, {}};
    default: return {Shared, sharedMembers, {}};
    }
}

void describeRequest(json::Writer& writer, Method method)
{
    // Doubled braces stand for single ones in the format, which gives
    // `{"const":"session.message"}` for that method. The member below only views this string, so
    // it has to live until `describeObject` is done.
    const std::string operation = fmt::format(R"({{"const":"{}"}})", methodName(method));
    std::vector<schema::Member> members{alwaysTells<Text>("id"), literally("op", true, operation)};
    const Members others = publishedSchema(method).request;
    members.insert(members.end(), others.begin(), others.end());
    // Members not listed are refused, so a misspelt optional member shows up in a client's
    // validation instead of being overlooked.
    schema::describeObject(writer, members, schema::Others::Refused);
}

} // namespace korvo::host
