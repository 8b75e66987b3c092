/*
 * Feeds arbitrary bytes to the command review and aborts when its results contradict each other.
 * The C function is checked first, for its status and the shape of its verdict. Then
 * reviewCommandLine runs twice on the same text, with and without a hook, and the findings are
 * compared.
 */
#include "base/Text.h"
#include "core/korvo_core.h"
#include "core/review/CommandReview.h"

#include <cstdlib>

// Every verdict can be shown, and a hook changes nothing about what a review finds first.
namespace korvo::core {
namespace {

// Aborts by itself because assert does nothing when NDEBUG is set.
void check(bool holds)
{
    if (!holds)
        std::abort();
}

class Onlooker final : public CommandHook {
public:
    void see(const DescribedCommand& command) override
    {
        check(!command.nameAsWritten.data() || command.name.size() <= command.nameAsWritten.size());
    }
};

class SameFolder final : public PathResolver {
public:
    std::optional<std::string_view> resolve(std::string_view path, std::span<char, 4096> buffer) override
    {
        // Returns the path it was given, so the buffer stays unused and no result depends on the
        // file system.
        check(path.starts_with('/') && path.size() <= buffer.size());
        return path;
    }
};

} // namespace
} // namespace korvo::core

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    using namespace korvo;
    using namespace korvo::core;
    const std::string_view text = asText({data, size});
    const std::string_view project = "/p/q";
    std::array<std::uint8_t, 64> scratch;
    korvo_review_verdict verdict{};
    const korvo_status status =
        korvo_terminal_input_review(data, size, reinterpret_cast<const std::uint8_t*>(project.data()), project.size(),
                                    scratch.data(), scratch.size(), &verdict);
    // Holds both ways: up to 4096 bytes even malformed text must get a verdict, and 4097 must be
    // refused.
    check((status == KORVO_SUCCESS) == (size <= 4096));
    if (status == KORVO_SUCCESS) {
        check((verdict.destructive == 1) == (verdict.reason.length != 0) && verdict.action.length <= 64);
        check(isUtf8({verdict.action.bytes, verdict.action.length}));
    }

    Onlooker hook;
    SameFolder resolver;
    ReviewContext plain{.roots = {&project, 1}, .workingDirectory = project, .resolver = &resolver, .ignoreCase = true};
    // Copied before the hook is set, so the hook is the only difference.
    ReviewContext watched = plain;
    watched.hook = &hook;
    const auto first = reviewCommandLine(text, plain);
    const auto same = reviewCommandLine(text, watched);
    check(first.has_value() == same.has_value());
    // The hook may turn unreadable from false to true, but not back.
    check(!first ||
          (first->risk == same->risk && first->detail == same->detail && first->unreadable <= same->unreadable));
    return 0;
}
