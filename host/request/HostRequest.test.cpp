/*
 * Pins down the text that a request is reduced to, so that two spellings of one command compare
 * equal and two different commands don't. Requests are parsed into an arena and written again,
 * either in canonical form or with nulls for whatever is absent. The last test covers a name kept
 * in a buffer of fixed size.
 */
#include "core/protocol/HostRequest.h"

#include "base/JsonRecord.h"
#include "host/request/RequestReader.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

// Parses and writes again in one go. A request that can't be read fails the test and yields empty
// text, so the caller's comparison still runs.
std::string canonical(std::string_view request)
{
    Arena arena;
    const auto read = parseHostRequest(request, arena);
    EXPECT_TRUE(read) << request;
    return read ? std::string(canonicalText(**read, arena).value()) : "";
}

TEST(HostRequest, TheSmallestRequestHasAllDefaults)
{
    constexpr std::string_view defaults =
        R"(,"binary_sync":false,"expires_in":600,"provider":"terminal","resume_approved":false,)"
        R"("account_ambient":false,"bootstrap":false,"binary":false,"after":0,"state_log":false,"wait_ms":0,)"
        R"("columns":80,"rows":24,"ipv6":false,"pick":false,"probe":false,"start_defaults":false,"outlive":false,)"
        R"("look":false})";
    // The id comes out empty: it tells one sending from another and has no part in what is asked.
    EXPECT_EQ(canonical(R"({"id":"r1","op":"hello"})"), R"({"id":"","op":"hello")" + std::string(defaults));

    Arena arena;
    const HostRequest& request = **parseHostRequest(R"({"id":"r1","op":"hello"})", arena);
    const std::string withNulls = json::toText(request, {.nullWhenAbsent = true}).value();
    // Counts the members of the whole record, so this number has to change along with any member
    // added or removed.
    EXPECT_EQ(json::parse(withNulls, arena)->members().size(), 136u);
    EXPECT_TRUE(withNulls.starts_with(R"({"id":"r1","op":"hello","compatibility":null,"binary_sync":false,)"));
    EXPECT_TRUE(withNulls.ends_with(R"("app_key":null,"app_signature":null})"));
}

TEST(HostRequest, OneCommandHasOneTextHoweverItIsSpelled)
{
    constexpr std::string_view command =
        R"({"id":"a","op":"session.start","command_id":"c1","provider":"codex","columns":120,"name":"hi",)"
        R"("worktree":{"name":"w"},"agent_parent":{"parent":"00112233445566778899aabbccddeeff",)"
        R"("parent_incarnation":"ffeeddccbbaa99887766554433221100"}})";
    const std::string text = canonical(command);
    // These differ from the command in the order of members, in numbers given as text or as 1.2e2,
    // in names given by number, in text given as bytes (104, 105 is "hi"), in an escaped
    // character, and in defaults or nulls written out. None of that may reach the canonical text.
    for (const std::string_view same : {
             R"({"columns":"120","op":53,"provider":3,"id":"b","name":[104,105],"command_id":"c\u0031",)"
             R"("agent_parent":{"parent_incarnation":"ffeeddccbbaa99887766554433221100","outlive":false,)"
             R"("name_length":0,"parent":"00112233445566778899aabbccddeeff"},"worktree":{"base":null,"name":"w"}})",
             R"({"id":"a","op":"session.start","command_id":"c1","provider":"codex","columns":1.2e2,"name":"hi",)"
             R"("rows":24,"project":null,"outlive":false,"expires_in":600,"worktree":{"name":"w"},"agent_parent":)"
             R"({"parent":"00112233445566778899aabbccddeeff",)"
             R"("parent_incarnation":"ffeeddccbbaa99887766554433221100"}} )",
         })
        EXPECT_EQ(canonical(same), text);

    // Each pair changes one value at its first occurrence. An empty base must differ from an
    // absent one, though a null base doesn't, and the command_id counts where the id does not.
    for (const auto& [from, to] : std::initializer_list<std::pair<std::string_view, std::string_view>>{
             {"session.start", "session.resume"}, {"120", "121"}, {"codex", "claude"}, {"\"hi\"", "\"\""},
             {"{\"name\":\"w\"}", "{\"name\":\"w\",\"base\":\"\"}"}, {"\"00112", "\"10112"}, {"c1", "c2"}}) {
        std::string other(command);
        other.replace(other.find(from), from.size(), to);
        EXPECT_NE(canonical(other), text) << other;
    }
}

TEST(HostRequest, FixedNamesAreWrittenWhole)
{
    AgentParentLink link{.nameLength = 5};
    std::ranges::copy(std::string_view("fixer"), link.paddedName.begin());
    EXPECT_EQ(link.name(), "fixer");
    const std::string text = json::toText(link).value();
    // The whole buffer is written, padding included, and only name_length tells where the name
    // ends.
    EXPECT_TRUE(text.contains("\"name\":\"fixer\\u0000\\u0000")) << text;
    EXPECT_TRUE(text.ends_with(R"(\u0000","name_length":5,"outlive":false})"));
}

} // namespace
} // namespace korvo::host
