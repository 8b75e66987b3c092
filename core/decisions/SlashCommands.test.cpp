/*
 * Compares whole results for each place where a list may be, and checks that faulty input is
 * refused rather than read in part. The length limit is tried from both sides, with 128 commands
 * and with 129.
 */
#include "core/decisions/SlashCommands.h"

#include <gmock/gmock.h>

namespace korvo::core {
namespace {

// Names the commands c0, c1 and so on. Doubled braces are how the format string writes a single
// one.
std::string listOf(int count)
{
    std::string commands;
    for (int number = 0; number < count; ++number)
        commands += fmt::format(R"({}{{"name":"c{}"}})", number == 0 ? "" : ",", number);
    return fmt::format(R"({{"korvoCommands":{{"source":"acp","commands":[{}]}}}})", commands);
}

TEST(SlashCommands, AreReadFromStatusRecordAndData)
{
    // Covers three rules at once: the slash is dropped, a null hint becomes empty, and the order
    // of the fields doesn't matter.
    const std::string list = R"({"source":"claude","commands":[{"name":"/review","hint":null,"description":"Look"}]})";
    const SlashCommands expected{SlashCommands::Source::Claude, {{"review", "Look", ""}}};
    EXPECT_EQ(readSlashCommands(R"({"commands":)" + list + "}").value(), expected);
    EXPECT_EQ(readSlashCommands(R"({"data":{"korvoCommands":)" + list + "}}").value(), expected);
    EXPECT_EQ(readSlashCommands(R"({"commands":null,"korvoCommands":)" + list + "}").value(), expected);
    EXPECT_EQ(readSlashCommands(listOf(128)).value()->commands.size(), 128u);

    // A `data` that isn't even an object counts as having no list, not as malformed.
    for (const char* const none : {"{}", R"({"data":{}})", R"({"data":7})", R"({"korvoCommands":null})"})
        EXPECT_EQ(readSlashCommands(none).value(), std::nullopt) << none;
}

TEST(SlashCommands, AreRefusedWholeWhenOneIsWrong)
{
    EXPECT_EQ(readSlashCommands(listOf(129)).error(), Error::Malformed);
    // From the third on these are objects with a list, each wrong in one place: its type, source,
    // commands, a name or a hint.
    for (const char* const wrong :
         {"", "[]", R"({"commands":[]})", R"({"commands":{"source":"codex","commands":[]}})",
          R"({"commands":{"source":"acp","commands":{}}})",
          R"({"commands":{"source":"acp","commands":[{"name":"/"}]}})",
          R"({"commands":{"source":"acp","commands":[{"name":"a b"}]}})",
          R"({"commands":{"source":"acp","commands":[{"name":"a","hint":1}]}})"})
        EXPECT_EQ(readSlashCommands(wrong).error(), Error::Malformed) << wrong;
}

} // namespace
} // namespace korvo::core
