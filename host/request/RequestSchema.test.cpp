/*
 * Holds what the host publishes about its API against what its reader does. `ask` runs the
 * handlers `describeApi` and `listApi` directly, and `parsed` turns their replies into values to
 * look into. One test makes samples from the schema and sends them through `readHostRequest`, one
 * compares the list of methods with the description of each, and one fixes the wording of chosen
 * descriptions.
 */
#include "core/protocol/HostRequest.h"
#include "host/request/ApiDescription.h"
#include "host/request/PublishedSchemas.h"
#include "host/request/Reply.h"
#include "host/request/RequestReader.h"
#include "host/request/Requester.h"
#include "host/request/testing/SchemaSamples.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

using Handler = Result<Answer> (*)(Call&);

// Runs a handler without a host or a connection. The request has the same id and `op` whichever
// handler is called; only `method`, the name asked about, changes. The reply is copied into a
// string because the arena ends here, and a refusal comes back as the error.
Result<std::string> ask(Handler handler, std::string_view method)
{
    Arena arena;
    const HostRequest request{.id = "r1", .op = Method::ApiDescribe, .method = method};
    const Requester requester;
    Call call{.request = request, .requester = requester, .correlation = {}, .now = {}, .arena = arena};
    return std::string(TRY(handler(call)).reply());
}

// Text that doesn't parse fails the test but yields a default value, so the caller goes on without
// reading an empty result. Callers keep both text and arena for as long as they use the value.
json::Value parsed(std::string_view text, Arena& arena)
{
    const auto value = json::parse(text, arena);
    EXPECT_TRUE(value) << text;
    return value.value_or(json::Value());
}

// Whether what was sent came out again, where it was sent. Members that weren't sent may come besides.
bool holds(const json::Value& written, const json::Value& sent)
{
    // A null that was sent stands for a member left out, so it must not be there at all
    // afterwards: `{"rows":null}` is held by `{}`. Other members are compared in depth, by the
    // same rules.
    if (sent.isObject())
        return std::ranges::all_of(sent.members(), [&](const json::Member& member) {
            const json::Value* same = written.find(member.name);
            return member.value.isNull() ? !same : same && holds(*same, member.value);
        });
    // Has to come before the comparison of lists, because the written side is a text: `[104,105]`
    // is held by `"hi"`.
    if (const auto text = written.string(); text && sent.isArray()) // a text sent as its bytes
        return std::ranges::equal(*text, sent.elements(), {}, {},
                                  [](const json::Value& byte) { return static_cast<char>(*byte.integer()); });
    if (sent.isArray())
        return std::ranges::equal(written.elements(), sent.elements(), holds);
    // Texts are compared by their value, all else by its spelling, so a number must be written
    // back just as it was sent.
    return sent.string() ? written.string() == sent.string() : written.raw() == sent.raw();
}

// A client that knows only what `api.describe` says sends one member after the other, each with every value that it
// thinks of: those that fit arrive where they belong, all others are refused.
TEST(RequestSchema, ExactlyWhatTheSchemaAllowsIsRead)
{
    Arena arena;
    const std::string reply = ask(describeApi, "hello").value();
    const json::Value schema = *parsed(reply, arena).find("input_schema");
    const auto properties = schema.find("properties")->members();
    // Has to be changed with every member that the schema gains or loses. It also stops the test
    // when the schema comes out empty, as the loop would then check nothing.
    ASSERT_EQ(properties.size(), 136u);

    std::size_t sent = 0;
    for (const json::Member& member : properties) {
        const testing::SchemaSamples samples = testing::samplesOf(member.value);
        const auto request = [&](std::string_view value) {
            std::string text = "{";
            // `id` and `op` go into each request, except when one of them is the member under
            // test, since a repeated member would be refused whatever its value. The comparison
            // cuts the name out of the text: in `"id":"r1",` the second quote is at 3, so two
            // characters from 1 on are taken, `id`.
            for (const std::string_view always : {R"("id":"r1",)", R"("op":"hello",)"})
                if (always.substr(1, always.find('"', 1) - 1) != member.name)
                    text += always;
            return fmt::format("{}\"{}\":{}}}", text, member.name, value);
        };
        for (const std::string& value : samples.fitting) {
            Arena ofRequest;
            const std::string text = request(value);
            // `parseHostRequest` wouldn't do here: it also refuses members that don't belong to
            // `hello`, such as `gateway_days`, whatever their value.
            const auto read = readHostRequest(text, ofRequest);
            ASSERT_TRUE(read) << text << errorName(read.error());
            // Writing the record out again shows that the value has landed in the right member.
            // Defaults may be written along with it, which is why `holds` ignores members that
            // weren't sent.
            const std::string written = json::toText(**read).value();
            EXPECT_TRUE(holds(parsed(written, ofRequest), parsed(text, ofRequest))) << text << "\n" << written;
        }
        for (const std::string& value : samples.unfitting) {
            Arena ofRequest;
            EXPECT_FALSE(readHostRequest(request(value), ofRequest)) << request(value);
        }
        sent += samples.fitting.size() + samples.unfitting.size();
    }
    // Without this the test would also pass if `samplesOf` found hardly any values to send.
    EXPECT_GT(sent, 2000u);
}

// Asking twice must give the same text, so nothing in a reply may depend on time or on an earlier
// call. What the list says of a method must also be, byte for byte, what its own description says.
TEST(RequestSchema, EveryMethodIsDescribedTheSameEachTime)
{
    Arena arena;
    const std::string list = ask(listApi, "").value();
    EXPECT_EQ(ask(listApi, ""), list);
    const auto methods = parsed(list, arena).find("methods")->elements();
    ASSERT_EQ(methods.size(), methodCount);
    for (const json::Value& method : methods) {
        const std::string_view name = *method.find("name")->string();
        const std::string description = ask(describeApi, name).value();
        EXPECT_EQ(ask(describeApi, name), description);
        const json::Value reply = parsed(description, arena);
        EXPECT_EQ(reply.find("method")->raw(), method.raw());
        const json::Value* operation = reply.find("input_schema")->find("properties")->find("op");
        EXPECT_EQ(operation->find("const")->string(), name);
    }
    // Names are matched exactly: neither another case nor a space at the end finds a method.
    EXPECT_EQ(ask(describeApi, "Hello").error(), Error::MethodNotFound);
    EXPECT_EQ(ask(describeApi, "host.observation.unsubscribe ").error(), Error::MethodNotFound);
}

// `contact.trust` lists nine members of its own, five of them required, where `hello` gets all
// 136. The four others may be null. The whole reply is compared, so a changed word or a changed
// order of members shows up here.
TEST(RequestSchema, MethodsOfTheirOwnAreDescribedToTheLetter)
{
    EXPECT_EQ(
        ask(describeApi, "contact.trust"),
        R"({"id":"r1","ok":true,"api_revision":1,"method":{"name":"contact.trust","access":"admin",)"
        R"("durable_receipt":true,"recoverable_read":false,"ambiguous_failure":"Query command.receipt with the )"
        R"(original command_id; never replay automatically."},"input_schema":{"type":"object",)"
        R"("additionalProperties":false,"properties":{"id":{"type":"string"},"op":{"const":"contact.trust"},)"
        R"("command_id":{"type":"string","pattern":"^[A-Za-z0-9_-]{1,64}$"},"contact":{"type":"string",)"
        R"("pattern":"^[0-9a-f]{64}$"},"trust_level":{"type":"integer","minimum":0,"maximum":2,"description":)"
        R"("0 blocks the contact, 1 holds every message for the owner, 2 lets the target home take questions )"
        R"((needs session, limit and expires_at)."},"session":{"anyOf":[{"type":"string"},{"type":"null"}]},)"
        R"("limit":{"anyOf":[{"type":"integer","minimum":0,"maximum":65535},{"type":"null"}]},"expires_at":)"
        R"({"anyOf":[{"type":"integer"},{"type":"null"}]},"owner_confirmation":{"anyOf":[{"type":"string"},)"
        R"({"type":"null"}]}},"required":["id","op","command_id","contact","trust_level"]},"schema_scope":)"
        R"("method_request","validation_notes":["The host checks contact identities, exchange state and any )"
        R"(required owner confirmation.","Authorization, immutable target, provider, command fingerprint and )"
        R"(permission confirmations are validated by the host.","Discovery grants no permission. admin is local )"
        R"(only; generation identity and enrollment have additional rules.","Application negotiation cannot )"
        R"(change the authenticated Noise protocol or disable encryption."]})");

    // Only parts of this reply are fixed. Each is one unbroken piece, so it also pins the order:
    // `target` stands between `command_id` and `columns`. The second shows that `columns` isn't
    // required, and that the schema of the result follows at once.
    const std::string resize = ask(describeApi, "session.resize").value();
    EXPECT_TRUE(resize.contains(
        R"("op":{"const":"session.resize"},"command_id":{"type":"string"},"target":{"type":"object",)"
        R"("additionalProperties":false,"properties":{"host":{"type":"string"},"session":{"type":"string"},)"
        R"("incarnation":{"type":"string"}},"required":["host","session","incarnation"]},"columns":)"
        R"({"type":"integer","minimum":0,"maximum":65535},)")) << resize;
    EXPECT_TRUE(resize.contains(R"("required":["id","op","command_id","target"]},"result_schema":{"type":"object",)"
                                R"("additionalProperties":true,"properties":{"id":{"type":"string"},"ok":)"
                                R"({"type":"boolean","const":true},"state":{"type":"string"},"command_id":)"))
        << resize;
}

} // namespace
} // namespace korvo::host
