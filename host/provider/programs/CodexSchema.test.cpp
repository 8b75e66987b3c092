/*
 * Builds a sound set of Codex schemas in memory, writes it to a temporary folder and runs
 * `checkCodexSchema` on it. The fixture's constructor fills `files` with one text per schema, a
 * test may then edit those texts, and `check()` puts them on disk before it asks for the verdict.
 * The tests accept the untouched set, refuse one with an endless reference, and damage one detail
 * at a time to show that each is noticed.
 */
#include "host/provider/programs/CodexSchema.h"

#include "base/testing/TemporaryFolder.h"

#include <fstream>
#include <gtest/gtest.h>
#include <map>

namespace korvo::host {
namespace {

// A set of schemas that has just what the host needs, in the forms that Codex writes.
class CodexSchemaTest : public ::testing::Test {
protected:
    korvo::testing::TemporaryFolder folder;
    // File name to JSON text. Edits here count only once `check()` has written them, and erasing
    // an entry doesn't delete a file that an earlier `check()` wrote.
    std::map<std::string, std::string> files;

    CodexSchemaTest()
    {
        const std::string text = R"({"type":"string"})";
        // The members stand without braces around them, so that each request can add its own
        // behind them in the same `properties` object.
        const std::string item = R"("threadId":)" + text + R"(,"turnId":)" + text + R"(,"itemId":)" + text;
        const std::string required = R"("required":["threadId","turnId","itemId"])";
        // The three requests use different forms on purpose: the first reaches its parameters
        // through a `$ref`, the others hold them inline. Null is allowed in two ways as well, by a
        // list of types for `command` and by an `anyOf` for `cwd`, so the check has to follow
        // both.
        files["ServerRequest.json"] =
            R"({"definitions":{"Context":{"type":"object"},"Command":{"type":"object","properties":{)" +
            item + R"(,"command":{"type":["string","null"]},"cwd":{"anyOf":[{"type":"string"},{"type":"null"}]},)" +
            R"("networkApprovalContext":{"anyOf":[{"$ref":"#/definitions/Context"},{"type":"null"}]}},)" + required +
            R"(}},"oneOf":[)" +
            request("item/commandExecution/requestApproval", R"({"$ref":"#/definitions/Command"})") + "," +
            request("item/fileChange/requestApproval",
                    R"({"type":"object","properties":{)" + item + "}," + required + "}") + "," +
            request("item/tool/requestUserInput",
                    R"({"type":"object","properties":{)" + item +
                        R"(,"questions":{"type":"array","items":{"type":"object","properties":{"id":)" + text +
                        R"(,"header":)" + text + R"(,"question":)" + text +
                        R"(},"required":["id","header","question"]}}},)"
                        R"("required":["threadId","turnId","itemId","questions"]})") +
            "]}";

        // The policy names sit two levels down, in an `anyOf` around a `oneOf`, next to an object
        // and a null that the check has to pass over.
        const std::string approvals = R"("approvalPolicy":{"anyOf":[{"oneOf":[{"type":"string","enum":["untrusted",)"
                                      R"("on-request","never"]},{"type":"object"}]},{"type":"null"}]},)"
                                      R"("approvalsReviewer":{"type":"string","enum":["user","auto_review"]})";
        const std::string thread = R"({"type":"object","properties":{"developerInstructions":{"type":"string"},)" +
                                   approvals +
                                   R"(,"sandbox":{"type":"string","enum":["read-only","workspace-write",)"
                                   R"("danger-full-access"]}}})";
        // The three sandbox policies are told apart by a `type` with a single value. They are
        // spelled in camel case here, while `sandbox` in the thread requests uses hyphens.
        std::string policies;
        for (const char* const policy : {"readOnly", "workspaceWrite", "dangerFullAccess"})
            policies += std::string(policies.empty() ? "" : ",") +
                        R"({"type":"object","properties":{"type":{"type":"string","enum":[")" + policy +
                        R"("]}},"required":["type"]})";
        files["ClientRequest.json"] = R"({"oneOf":[)" + request("initialize", R"({"type":"object"})") + "," +
                                      request("thread/start", thread) + "," + request("thread/resume", thread) + "," +
                                      request("turn/start", R"({"type":"object","properties":{)" + approvals +
                                                                R"(,"sandboxPolicy":{"oneOf":[)" + policies + "]}}}") +
                                      "," + request("turn/steer", R"({"type":"object"})") + "," +
                                      request("turn/interrupt", R"({"type":"object"})") + "]}";
        files["ToolRequestUserInputResponse.json"] =
            R"({"type":"object","required":["answers"],"properties":{"answers":{"type":"object",)"
            R"("additionalProperties":{"type":"object","required":["answers"],"properties":{"answers":{"type":"array",)"
            R"("items":{"type":"string"}}}}}}})";
        // Each decision is an enumeration of its own with one value, so "accept" and "decline"
        // have to be gathered from separate branches.
        for (const char* const kind : {"CommandExecution", "FileChange"})
            files[std::string(kind) + "RequestApprovalResponse.json"] =
                R"({"type":"object","required":["decision"],"properties":{"decision":{"oneOf":[{"type":"string",)"
                R"("enum":["accept"]},{"type":"string","enum":["decline"]}]}}})";
    }

    // One branch of a `oneOf`, known by the single value that its `method` allows. The empty
    // schema for `id` takes any value.
    static std::string request(const std::string& method, const std::string& parameters)
    {
        return R"({"type":"object","required":["id","method","params"],"properties":{"id":{},"method":)"
               R"({"type":"string","enum":[")" +
               method + R"("]},"params":)" + parameters + "}}";
    }

    Outcome check()
    {
        // Each stream is a temporary that closes at the end of its statement, so the text is on
        // disk before the check reads it. Opening truncates, which lets a test call this
        // repeatedly.
        for (const auto& [name, text] : files)
            std::ofstream(folder / name.c_str()) << text;
        return checkCodexSchema(folder.path());
    }
};

TEST_F(CodexSchemaTest, MissesNothingInASoundSet)
{
    const Outcome checked = check();
    // The message is evaluated only when the expectation fails, so `error()` isn't asked of a
    // success.
    EXPECT_TRUE(checked) << errorName(checked.error());
}

TEST_F(CodexSchemaTest, GivesUpOnASchemaWithoutEnd)
{
    // `Same` refers to itself 500 times. Following the references just three deep would already
    // mean 125,000,000 paths, so the check has to stop by itself and report an error instead of
    // running on.
    std::string choices = R"("accept","decline")";
    for (int count = 0; count < 500; ++count)
        choices += R"(,{"$ref":"#/definitions/Same"})";
    files["FileChangeRequestApprovalResponse.json"] =
        R"({"type":"object","required":["decision"],"properties":{"decision":{"$ref":"#/definitions/Same"}},)"
        R"("definitions":{"Same":{"anyOf":[)" +
        choices + "]}}}";
    EXPECT_EQ(check().error(), Error::ProviderConformanceFailed);
}

TEST_F(CodexSchemaTest, FailsForAnyOneThingThatIsMissing)
{
    // What counts as damage depends on the direction. In a request that Codex sends, a member that
    // is no longer required is a loss, as the host can't count on it. In what the host sends, one
    // more required member is the loss, as the host wouldn't supply it.
    const struct {
        const char* file;
        std::string_view part;
        std::string_view instead;
    } cases[] = {
        {"ServerRequest.json", R"("enum":["item/fileChange/requestApproval"])", R"("enum":["item/fileChange/ask"])"},
        {"ServerRequest.json", R"(["threadId","turnId","itemId","questions"])", R"(["threadId"])"},
        {"ServerRequest.json", R"("command":{"type":["string","null"]},)", ""},
        {"ServerRequest.json", "#/definitions/Context", "#/elsewhere/Context"},
        {"ServerRequest.json", R"("header","question"]})", R"("header"]})"},
        {"ClientRequest.json", R"("on-request",)", ""},
        {"ClientRequest.json", R"("auto_review")", R"("other")"},
        {"ClientRequest.json", R"("required":["type"])", R"("required":["type","more"])"},
        {"ClientRequest.json", R"("enum":["turn/steer"])", R"("enum":["turn/steer","turn/other"])"},
        {"ClientRequest.json", "developerInstructions", "instructions"},
        {"ToolRequestUserInputResponse.json", R"("required":["answers"])", R"("required":["answers","more"])"},
        {"ToolRequestUserInputResponse.json", R"("items":{"type":"string"})", R"("items":{"type":"object"})"},
        {"FileChangeRequestApprovalResponse.json", "decline", "refuse"},
    };
    for (const auto& each : cases) {
        std::string& file = files[each.file];
        const std::string whole = file;
        // Every occurrence is replaced, because the thread requests and `turn/start` share
        // fragments: "on-request" stands in three places, and one left over would blur the case.
        // The search goes on behind the replacement.
        for (std::size_t at = 0; (at = file.find(each.part, at)) != std::string::npos; at += each.instead.size())
            file.replace(at, each.part.size(), each.instead);
        const Outcome checked = check();
        // A part that no longer occurs in the file changes nothing, so the check succeeds and the
        // case fails here rather than passing unnoticed.
        ASSERT_FALSE(checked) << each.part;
        EXPECT_EQ(checked.error(), Error::ProviderConformanceFailed) << each.part;
        // Back to the sound text, so that the next case differs by its own change alone.
        file = whole;
    }
    files.erase("ClientRequest.json");
    // The loop above has already written this file, so it must leave the folder as well as the
    // map. A missing file has its own error, apart from a schema that lacks something.
    std::filesystem::remove(folder / "ClientRequest.json");
    EXPECT_EQ(check().error(), Error::FileNotFound);
}

} // namespace
} // namespace korvo::host
