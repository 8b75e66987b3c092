/*
 * Puts agents' settings through reading, a change of mode and storing, and checks the errors and
 * revisions that come out. The helpers build JSON lists of any length, so that limits can be tried
 * at their exact edge. The last test reads a stored agent state and expects the same text when it
 * is written again.
 */
#include "host/provider/acp/AgentState.h"

#include <gtest/gtest.h>

namespace korvo::host::acp {
namespace {

// Gives entries with numbered values, separated by commas: two with the prefix "value" start with
// {"value":"v0", and {"value":"v1", and each ends with the rest. As the values differ, a long list
// isn't refused for duplicates.
std::string list(std::size_t count, std::string_view prefix, std::string_view rest)
{
    std::string text;
    for (std::size_t i = 0; i < count; ++i)
        text += fmt::format(R"({}{{"{}":"v{}",{}}})", i == 0 ? "" : ",", prefix, i, rest);
    return text;
}

// Wraps the choices in a single select option, whose current value "v0" is the first that list()
// makes.
std::string select(std::string_view options)
{
    return fmt::format(
        R"({{"configOptions":[{{"id":"a","type":"select","name":"A","currentValue":"v0","options":[{}]}}]}})", options);
}

TEST(AcpConfiguration, RefusesWhatPeopleCouldNotChooseFrom)
{
    // Each group has 100 choices, well within the limit, but together they are 300. Their values
    // repeat from group to group too; the limit is still what gets reported, because it is met
    // while reading and duplicates are looked for afterwards.
    std::string groups;
    for (const std::string_view group : {"x", "y", "z"})
        groups += fmt::format(R"({}{{"group":"{}","name":"{}","options":[{}]}})", groups.empty() ? "" : ",", group,
                              group, list(100, "value", R"("name":"N")"));
    // Each case pairs an object with the word "read" or the name of the error it must give. 64
    // options and 256 choices are the most that pass. One more of either fails, but with different
    // errors: a single list of 257 choices is invalid, while too many over several groups is a
    // limit.
    const std::pair<std::string, std::string_view> cases[]{
        {fmt::format(R"({{"configOptions":[{}]}})", list(64, "id", R"("type":"odd","name":"N")")), "read"},
        {fmt::format(R"({{"configOptions":[{}]}})", list(65, "id", R"("type":"odd","name":"N")")),
         "ACPConfigurationLimit"},
        {select(list(256, "value", R"("name":"N")")), "read"},
        {select(list(257, "value", R"("name":"N")")), "InvalidACPConfiguration"},
        {select(groups), "ACPConfigurationLimit"},
        {select(R"({"value":"a","name":"A"},{"value":"a","name":"B"})"), "InvalidACPConfiguration"},
        {select(R"({"value":"a","name":"A"},{"group":"g","name":"G","options":[]})"), "InvalidACPConfiguration"},
        {select(R"({"value":"a","name":"A","description":"tab\tand\nline"})"), "read"},
        {select(R"({"value":"a","name":"A","description":"return\r"})"), "InvalidACPConfiguration"},
        {select(R"({"value":"a"})"), "MissingProviderField"},
        {R"({"configOptions":[{"id":"b","type":"boolean","name":"B","currentValue":"yes"}]})",
         "InvalidACPConfiguration"},
        {R"({"modes":{"currentModeId":"a"}})", "MissingProviderField"},
        {R"({"modes":[]})", "InvalidProviderMessage"},
    };
    for (const auto& [object, told] : cases) {
        Arena arena;
        const auto configuration = readAgentConfiguration(json::parse(object, arena).value(), arena);
        // The longest cases hold hundreds of entries, so a failure shows just the start of the
        // object.
        EXPECT_EQ(configuration ? "read" : errorName(configuration.error()), told) << object.substr(0, 200);
    }
}

// Who changes an option names the revision that they saw.
TEST(AcpConfiguration, HasAnotherRevisionAfterEveryChange)
{
    Arena arena;
    constexpr std::string_view modes =
        R"({"modes":{"currentModeId":"a","availableModes":[{"id":"a","name":"A"},{"id":"b","name":"B"}]}})";
    // The older form becomes a single option with the value "a", which is why front() is the mode
    // below.
    const Configuration first = readAgentConfiguration(json::parse(modes, arena).value(), arena).value();
    const json::Value change = json::parse(R"({"currentModeId":"b"})", arena).value();
    const Configuration second = applyCurrentMode(first, change, arena).value();
    EXPECT_EQ(second.options.front().value, "b");
    EXPECT_NE(second.revision, first.revision);

    const json::Value data = json::parse(writeConfigurationData(second, arena).value(), arena).value();
    const auto read = readConfigurationData(data, arena).value();
    ASSERT_TRUE(read);
    // The revision is computed afresh from the options that were read, so it matches only if
    // storing kept all that goes into the digest.
    EXPECT_EQ(makeConfiguration(read->options, arena)->revision, second.revision);
}

TEST(AcpAgentState, IsReadAsItWasStored)
{
    // The members stand in the order in which they are written, and the absent agent version is
    // left out, since the text is compared as a whole below. The revision "r" is no digest, so
    // reading must take it as it stands.
    constexpr std::string_view stored =
        R"({"capabilities":{"load_session":true,"system_prompt":false,"image":true,"audio":false,)"
        R"("embedded_context":false,"agent_name":"a"},"snapshot":{"revision":"r","options":[]}})";
    Arena arena;
    const auto state = json::read<AgentState>(stored, arena);
    ASSERT_TRUE(state) << errorName(state.error());
    EXPECT_TRUE(state->capabilities->loadSession);
    EXPECT_EQ(json::toText(*state).value(), stored);
    EXPECT_EQ(agentStateKey("s", "i"), "acp-state/v1/s/i");
}

} // namespace
} // namespace korvo::host::acp
