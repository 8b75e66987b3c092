/*
 * Runs primaryToolPath over a table of small inputs, one for each rule of the search: the order of
 * names, what is passed over, how deep it goes and when lists are used.
 */
#include "host/request/ToolPath.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

TEST(ToolPath, IsFoundWhereverAgentsPutIt)
{
    // The order of names decides, not the order in the text. Three levels of objects are searched,
    // so a path inside of a, b and c is out of reach.
    const std::pair<std::string_view, std::optional<std::string_view>> cases[] = {
        {R"({"path":"b","file_path":"a"})", "a"},
        {R"({"file_path":"","path":"b"})", "b"},
        {R"({"file_path":7,"abs_path":"b"})", "b"},
        {R"({"a":{"b":{"path":"deep"}}})", "deep"},
        {R"({"a":{"b":{"c":{"path":"too deep"}}}})", std::nullopt},
        {R"({"changes":[{},{"path":"second"},{"path":"third"}]})", "second"},
        {R"({"changes":[],"locations":[{"path":"l"}]})", "l"},
        {R"({"content":[{"path":"c"}],"rawInput":{"filePath":"own"}})", "own"},
        {R"(["path"])", std::nullopt},
        {R"({"command":"ls"})", std::nullopt},
    };
    for (const auto& [input, path] : cases) {
        Arena arena;
        EXPECT_EQ(primaryToolPath(json::parse(input, arena).value()), path) << input;
    }
}

} // namespace
} // namespace korvo::host
