#include "base/Text.h"
#include "core/redaction/Redaction.h"
#include "core/redaction/Summary.h"

#include <cstdlib>
#include <string>

// A small output is the beginning of a large one, and a summary is clean text of at most its length.
namespace korvo::core {
namespace {

void check(bool holds)
{
    if (!holds)
        std::abort();
}

std::string redacted(std::string_view text)
{
    std::string output(text.size() * redactedMark.size() + 1, '\0');
    const Redaction redaction = redactSecrets(text, output);
    check(!redaction.isTruncated && redaction.secrets == countSecrets(text));
    output.resize(redaction.length);
    return output;
}

void checkSummary(std::string_view line, std::size_t capacity, const SummaryRules& rules)
{
    std::string output(capacity, '\0');
    const auto length = summarizeLine(line, output, rules);
    if (!length)
        return;
    check(*length <= capacity);
    output.resize(*length);
    check(isUtf8(output) && output.find('\n') == output.npos && !output.starts_with(' '));
}

} // namespace
} // namespace korvo::core

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    using namespace korvo;
    using namespace korvo::core;
    const std::string_view text = asText({data, size});
    const std::string whole = redacted(text);
    std::array<char, 30> small;
    const Redaction cut = redactSecrets(text, small);
    check(whole.starts_with(std::string_view(small.data(), cut.length)) &&
          cut.isTruncated == (whole.size() > small.size()));

    checkSummary(text, 240, {.ellipsis = true, .keepLinks = true});
    checkSummary(text, 160, {.ellipsis = true});
    checkSummary(text, 60, {});
    return 0;
}
