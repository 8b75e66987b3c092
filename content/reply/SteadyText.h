#pragma once

#include <string>
#include <string_view>

namespace korvo::content {

// Half-written Markdown, so that it never looks like something else for a moment: a line that so far has only marks waits for
// its first word, the head of a table for the line below it, and what was opened counts as closed.
//
//     "Title\n-"     "Title"
//     "it is **very" "it is **very**"
std::string steadyText(std::string_view markdown);

} // namespace korvo::content
