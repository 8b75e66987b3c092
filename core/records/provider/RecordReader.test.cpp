/*
 * Checks the strict reader from outside, by whole lines. Small helpers wrap bare members into a
 * line, and `refusal` boils a reading down to one word, "read" or the error's name, so that most
 * tests are tables or loops of lines and expected words. A round trip through the writer covers
 * what must pass; the others cover the faults, the limits of single members, the raw text of
 * `data` and the test for a whole object.
 */
#include "core/records/provider/RecordReader.h"

#include <gtest/gtest.h>

namespace korvo::core {
namespace {

// The longest identifier allowed; the cases add one more character to go over the limit.
const std::string id256(256, 'i');
// A valid `content_id` for Claude, which needs 64 hex digits in lower case.
const std::string hex64(64, 'a');

// Doubled braces are fmt's way to write a single one, and the {} between them takes the members.
// The provider is fixed to Claude, so a `content_id` put in here has to be a digest.
std::string line(std::string_view members)
{
    return fmt::format(R"({{"version":1,"provider":"claude",{}}})", members);
}

// Only the name leaves the function: the record's texts may lie in the arena, which ends with the
// call.
std::string_view refusal(std::string_view text)
{
    Arena arena;
    const auto record = readProviderRecord(text, arena);
    return record ? "read" : errorName(record.error());
}

// One usage, with something in it replaced.
std::string usage(std::string_view what = "", std::string_view by = "")
{
    // Replaces the first match only, so ":1" hits the input count and "message" the basis. An
    // empty `what` would match at 0 and is therefore ruled out. What is to be replaced must occur
    // in the text, or `replace` throws. The day is a leap day, which turning 2024 into 2023 makes
    // invalid.
    std::string text =
        R"({"native_session":"s","native_id":"i","model":"m","basis":"message",)"
        R"("counts":{"input":1,"reasoning":null},"day":"2024-02-29"})";
    if (const auto at = text.find(what); !what.empty())
        text.replace(at, what.size(), by);
    return text;
}

// A message needs no request or tool id, but may carry neither a notice nor an exit status. That
// makes it a neutral frame for the other members.
std::string message(std::string_view members)
{
    return line(fmt::format(R"("kind":"message",{})", members));
}

// Writes a nearly full record with the host's own writer and reads it back, once for each provider
// listed.
TEST(RecordReader, TakesWhatTheHostWrites)
{
    // Both locals must outlive the record, which only holds spans to them. The values keep the
    // rules for lists: the start lies before the end, and no more is kept than was decoded. The
    // last count, 15, is the sum of the five before it.
    const TruncatedValue truncated{10, 20, 1000, 100, "text", std::nullopt};
    const TokenUsage tokens{"session", "id", "model", CostBasis::SessionSnapshot, {1, 2, 3, 4, 5, 15}, "2026-12-31"};
    for (const AgentKind provider :
         {AgentKind::Claude, AgentKind::Acp, AgentKind::Codex, AgentKind::OpenCode, AgentKind::Terminal}) {
        ProviderRecord full;
        full.costMicrousd = 12;
        full.costBasis = CostBasis::Message;
        full.providerRecordBytes = 1 << 20;
        full.truncatedValues = std::span(&truncated, 1);
        full.tokenUsage = tokens;
        full.tokenModels = std::span(&tokens, 1);
        full.tokenUsageError = TokenUsageError::ContractChanged;
        full.provider = provider;
        // The only kind that may have a notice and an exit status at once.
        full.kind = ProviderRecordKind::Status;
        full.sessionId = "native session";
        full.turnId = full.eventId = full.messageId = full.parentToolId = full.toolId = full.requestId = id256;
        // A digest suits all the providers in the loop: some demand it, and Codex and OpenCode
        // take any identifier.
        full.contentId = hex64;
        full.nativeThread = full.nativeTurn = "native";
        full.lifecycleDigest.emplace().fill('\xff'); // no UTF-8, so it travels as a list of numbers
        full.origin = RecordOrigin::Background;
        full.requestNumber = -7;
        // The largest value of 32 bits without a sign; one more is among the refused cases below.
        full.blockIndex = 4294967295;
        full.role = MessageRole::Assistant;
        full.phase = TurnPhase::Uncertain;
        full.exitStatus = -1;
        full.toolStatus = ToolStatus::Interrupted;
        full.controlStatus = ControlStatus::Cancelled;
        full.mode = RecordMode::Delta;
        full.name = "name";
        // The line break and the quotes are escaped in the written line, so the text only matches
        // if the reader undoes that.
        full.text = "two\nlines \"quoted\" \xc3\xa9";
        full.data = {R"({"a":[1,2.50,"x\u0041"],"b":{"a":null}})"};
        full.notice = ProviderNotice{ProviderLimitReason::RateLimit, NoticeRecovery::Automatic, 1700000000, 500};
        full.at = 1700000000000;
        full.outcome = RequestOutcome::Answered;
        full.decidedBy = full.answer = full.reviewReason = full.riskReason = full.riskAction = full.path = full.output =
            "t";
        full.decidedLocally = full.canApprove = true;
        full.risk = CommandRisk::Destructive;

        const std::string written = json::toText(full).value();
        Arena arena;
        const auto read = readProviderRecord(written, arena);
        // Stops here on a refusal, as the lines below look into the record.
        ASSERT_TRUE(read) << errorName(read.error()) << ' ' << written;
        EXPECT_EQ(read->text, full.text);
        EXPECT_EQ(read->data.text, full.data.text);
        EXPECT_EQ(read->tokenModels->front().counts.total, 15u);
        EXPECT_EQ(read->notice, full.notice);

        // What clients pass over aside, the record says the same when it is written again.
        ProviderRecord seen = full;
        // These are the seven members that the reader lets have any shape and never stores, so
        // they are missing from what was read.
        seen.costMicrousd.reset(), seen.costBasis.reset(), seen.tokenUsageError.reset(), seen.lifecycleDigest.reset();
        seen.nativeThread.reset(), seen.nativeTurn.reset(), seen.output.reset();
        EXPECT_EQ(json::toText(*read).value(), json::toText(seen).value());
    }
}

// Each case is refused for one reason or shows which of several faults wins: version 2 with an
// unknown provider is an UnsupportedVersion, because the version is judged first. Next to many
// refused lines stands the nearest one that still passes.
TEST(RecordReader, RefusesEachFaultByItsName)
{
    // The line's own object is the first level, so 31 lists inside it reach the limit of 32, and
    // 32 lists go one beyond.
    const std::string deep32 = message(R"("data":)" + std::string(31, '[') + std::string(31, ']'));
    const std::string deep33 = message(R"("data":)" + std::string(32, '[') + std::string(32, ']'));
    // A list of so many equal usages, with a comma before each but the first. 64 are read and 65
    // are not.
    const auto models = [](int count) {
        std::string list;
        for (int i = 0; i < count; ++i)
            list += (i ? "," : "") + usage();
        return message(R"("token_models":[)" + list + "]");
    };
    // Many numbers sit right at a border: 65536 is one too many for 16 bits, 18446744073709551616
    // is 2 to the 64th, and -9223372036854775808 is the least signed number of 64 bits. For
    // `resets_at`, 9223372036854775 is the largest number whose thousandfold still fits into 64
    // bits with a sign. A bracket inside a string doesn't count as one, so "]" in quotes is merely
    // no object, while a bare ] is an InvalidRequest.
    const struct {
        std::string line;
        const char* result;
    } cases[] = {
        // The line
        {"", "RecordLimit"},
        {std::string(maximumRecordLine + 1, ' '), "RecordLimit"},
        {message("\"text\":\"\xff\""), "InvalidUtf8"},
        {deep32, "read"},
        {deep33, "NestingLimit"},
        {"]", "InvalidRequest"},
        {R"("]" )", "InvalidRecord"},
        {"[]", "InvalidRecord"},
        {R"({"version":1)", "UnexpectedEndOfInput"},
        {message(R"("text":"a")") + "{}", "SyntaxError"},
        {message(R"("text" "a")"), "SyntaxError"},
        // Its members
        {message(R"("name":"a","name":"a")"), "DuplicateField"},
        {message(R"("name":"a","n\u0061me":"b")"), "DuplicateField"},
        {message(R"("data":[{"x":[{"a":1,"b":2,"a":3}]}])"), "DuplicateField"},
        {message(R"("lifecycle_digest":{"a":1,"a":1})"), "DuplicateField"},
        {message(R"("lifecycle_digest":[1,2,3],"output":{"any":["thing"]},"cost_basis":7)"), "read"},
        {message(R"("extra":{})"), "InvalidRecord"},
        {message(R"("extra":1)"), "InvalidRecord"},
        {message(R"("name":{})"), "InvalidRecord"},
        {message(R"("notice":[])"), "InvalidRecord"},
        // Version and words
        {R"({"version":2,"provider":"nobody"})", "UnsupportedVersion"},
        {R"({"version":"1","provider":"claude","kind":"message"})", "InvalidRecord"},
        {R"({"version":1.0,"provider":"claude","kind":"message"})", "InvalidRecord"},
        {R"({"version":-1,"provider":"claude","kind":"message"})", "InvalidRecord"},
        {R"({"version":65536,"provider":"claude","kind":"message"})", "InvalidRecord"},
        {R"({"provider":"claude","kind":"message"})", "InvalidRecord"},
        {R"({"version":1,"provider":"Claude","kind":"message"})", "InvalidRecord"},
        {R"({"version":1,"provider":"claude","kind":2})", "InvalidRecord"},
        // Texts and identifiers
        {message(R"("turn_id":null,"name":"")"), "read"},
        {message(R"("session_id":")" + id256 + "i\""), "InvalidRecord"},
        {message(R"("content_id":")" + hex64 + "\""), "read"},
        {message(R"("content_id":")" + std::string(64, 'A') + "\""), "InvalidRecord"},
        {R"({"version":1,"provider":"codex","kind":"message","content_id":"any"})", "read"},
        // Numbers
        {message(R"("block_index":4294967296)"), "InvalidRecord"},
        {message(R"("request_number":-9223372036854775808)"), "read"},
        {message(R"("provider_record_bytes":-0)"), "read"},
        {message(R"("at":0)"), "InvalidRecord"},
        {message(R"("at":1e3)"), "InvalidRecord"},
        // What a kind needs, and what only some may have
        {line(R"("kind":"question")"), "InvalidRecord"},
        {line(R"("kind":"approval_cancelled","request_id":"r")"), "read"},
        {line(R"("kind":"tool_result")"), "InvalidRecord"},
        {line(R"("kind":"status","exit_status":1)"), "read"},
        {message(R"("exit_status":1)"), "InvalidRecord"},
        // Notices
        {line(R"("kind":"turn","notice":{"reason":"billing","recovery":"stopped","resets_at":9223372036854775})"),
         "read"},
        {line(R"("kind":"turn","notice":{"reason":"billing","recovery":"stopped","resets_at":9223372036854776})"),
         "InvalidProviderField"},
        {line(R"("kind":"turn","notice":{"reason":"quota","recovery":"stopped"})"), "UnsupportedProviderVariant"},
        {line(R"("kind":"turn","notice":{"reason":"billing"})"), "MissingProviderField"},
        {line(R"("kind":"turn","notice":{"reason":"billing","recovery":"stopped","more":1})"), "InvalidProviderField"},
        {line(R"("kind":"turn","notice":"billing")"), "InvalidProviderField"},
        {message(R"("notice":{"reason":"billing","recovery":"stopped"})"), "InvalidRecord"},
        // Lists
        {message(R"("truncated_values":[{"start":1,"end":2,"decoded_bytes":3,"kept_bytes":3}])"), "read"},
        {message(R"("truncated_values":[{"start":2,"end":2,"decoded_bytes":3,"kept_bytes":3}])"), "InvalidRecord"},
        {message(R"("truncated_values":[{"start":1,"end":2,"decoded_bytes":3,"kept_bytes":4}])"), "InvalidRecord"},
        {message(R"("truncated_values":[{"start":1,"end":2,"decoded_bytes":3}])"), "InvalidRecord"},
        {message(R"("truncated_values":"none")"), "InvalidRecord"},
        {models(64), "read"},
        {models(65), "InvalidRecord"},
        {message(R"("token_usage":)" + usage()), "read"},
        {message(R"("token_usage":)" + usage("2024", "2023")), "InvalidRecord"},
        {message(R"("token_usage":)" + usage("-02-", "-2-")), "InvalidRecord"},
        {message(R"("token_usage":)" + usage("message", "messages")), "InvalidRecord"},
        {message(R"("token_usage":)" + usage("\"m\"", "\"\\t\"")), "InvalidRecord"},
        {message(R"("token_usage":)" + usage(":1", ":12.0")), "InvalidRecord"},
        {message(R"("token_usage":)" + usage(":1", ":18446744073709551616")), "InvalidRecord"},
        {message(R"("token_usage":)" + usage("input", "other")), "InvalidRecord"},
    };
    // The line is cut in the failure message, since one of them is longer than two million bytes.
    for (const auto& each : cases)
        EXPECT_EQ(refusal(each.line), each.result) << each.line.substr(0, 200);
}

// Runs the same few probes over members that share a rule, so a member that is read by the wrong
// rule shows up by its name.
TEST(RecordReader, HoldsEachMemberToItsRule)
{
    // The value goes in as raw JSON, so strings have to bring their own quotes. The kind is status
    // because `exit_status` is refused with any other.
    const auto refusalOf = [](std::string_view name, std::string_view value) {
        return refusal(line(fmt::format(R"("kind":"status","{}":{})", name, value)));
    };
    // Length limits in bytes, both ends included. Identifiers need at least one byte, the other
    // texts may be empty. `content_id` isn't here, as its rule depends on the provider.
    const struct {
        const char* name;
        std::size_t least, most;
    } texts[] = {
        {"turn_id", 1, 256}, {"event_id", 1, 256}, {"message_id", 1, 256}, {"parent_tool_id", 1, 256},
        {"tool_id", 1, 256}, {"request_id", 1, 256},
        {"session_id", 0, 256}, {"decided_by", 0, 256}, {"answer", 0, 4096}, {"review_reason", 0, 512},
        {"risk_reason", 0, 512}, {"risk_action", 0, 64}, {"path", 0, 1024},
    };
    for (const auto& [name, least, most] : texts) {
        EXPECT_EQ(refusalOf(name, R"("")"), least == 0 ? "read" : "InvalidRecord") << name;
        EXPECT_EQ(refusalOf(name, '"' + std::string(most, 't') + '"'), "read") << name;
        EXPECT_EQ(refusalOf(name, '"' + std::string(most + 1, 't') + '"'), "InvalidRecord") << name;
        // In the line this is a harmless-looking escape; it becomes a zero byte only once the
        // string is unescaped, which is where the check has to look.
        EXPECT_EQ(refusalOf(name, R"("a\u0000")"), "InvalidRecord") << name;
        EXPECT_EQ(refusalOf(name, "1"), "InvalidRecord") << name;
    }
    for (const char* word :
         {"scope", "role", "phase", "tool_status", "control_status", "origin", "mode", "outcome", "risk"}) {
        // Null stands for an absent member, and none of these is required for a status.
        EXPECT_EQ(refusalOf(word, "null"), "read") << word;
        // A word that none of these enumerations has.
        EXPECT_EQ(refusalOf(word, R"("done")"), "InvalidRecord") << word;
        EXPECT_EQ(refusalOf(word, "0"), "InvalidRecord") << word;
    }
    for (const char* flag : {"server_side", "decided_locally", "can_approve"})
        EXPECT_EQ(refusalOf(flag, "1"), "InvalidRecord") << flag;
    // These two have no limit on their length in the reader, so only the type is tried.
    for (const char* text : {"name", "text"})
        EXPECT_EQ(refusalOf(text, "1"), "InvalidRecord") << text;
    for (const char* number : {"provider_record_bytes", "request_number", "block_index", "exit_status", "at"}) {
        // 1 is in range for all five, also for `at`, which must be 1 or more.
        EXPECT_EQ(refusalOf(number, "1"), "read") << number;
        EXPECT_EQ(refusalOf(number, "1.0"), "InvalidRecord") << number;
        // Too large even for `provider_record_bytes`, the one with the widest range upwards.
        EXPECT_EQ(refusalOf(number, "18446744073709551616"), "InvalidRecord") << number;
        // The unescaped text is the same 1 as above, so only the kind of token tells them apart.
        EXPECT_EQ(refusalOf(number, R"("1")"), "InvalidRecord") << number;
    }
}

TEST(RecordReader, KeepsDataAsItStands)
{
    Arena arena;
    // Blanks around the value are dropped, those within it stay. The line is a temporary that ends
    // with the statement, so the text is compared right there and not kept.
    EXPECT_EQ(readProviderRecord(message(R"("data": {"a": [1, 2]} )"), arena)->data.text, R"({"a": [1, 2]})");
    EXPECT_FALSE(readProviderRecord(message(R"("data": null )"), arena)->hasData());
    // Unescaped and without its quotes this string would read null. Kept raw, it can't be mistaken
    // for an absent value.
    EXPECT_EQ(readProviderRecord(message(R"("data":"n\u0075ll")"), arena)->data.text, R"("n\u0075ll")");
}

TEST(RecordReader, TellsAWholeObjectFromAPieceOfOne)
{
    Arena arena;
    // Blanks around the object, an unknown name and even a repeated one don't matter here, though
    // the strict reading refuses such a line.
    EXPECT_TRUE(isWholeObject(R"( {"unknown":{"a":1,"a":2}} )", arena));
    // The pieces fail at different steps: [{}] doesn't begin as an object, {"a": breaks off inside
    // it, and {"a":1}} has something left over after it.
    for (const char* piece : {"", "12", R"("text")", R"(rest of a text"})", R"({"a":1}})", R"({"a":)", "[{}]"})
        EXPECT_FALSE(isWholeObject(piece, arena)) << piece;
}

} // namespace
} // namespace korvo::core
