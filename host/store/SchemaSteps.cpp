/*
 * Holds the ordered list of schema steps and hands them out by version. The scripts are compiled
 * in as name and text, and `script` looks them up by name during compilation, so at run time a
 * step is no more than an array access.
 */
#include "host/store/SchemaSteps.h"

#include <array>
#include <cassert>

namespace korvo::host {
namespace {

struct Text {
    std::string_view name;
    const char* text;
};

constexpr Text texts[] = {
#include "SchemaTexts.inc"
};

// The text of schema/NAME.sql; a name that no file has doesn't compile.
consteval const char* script(std::string_view name)
{
    // Runs only in the compiler. Reaching the throw isn't allowed in a constant expression, which
    // turns a misspelt name into a compile error.
    for (const Text& text : texts) {
        if (text.name == name)
            return text.text;
    }
    throw "no such script";
}

// The position is the version: the first entry makes version 1. Entries must stay in order, and a
// new one goes last together with a higher `currentSchemaVersion`. If only the number grew, the
// last entry would have an empty tag and a null script.
constexpr std::array<SchemaStep, currentSchemaVersion> steps = {{
    {"942c6ba0fd15b9e9", script("01-base")},
    {"381e9194312e01a4", script("02-session-runs")},
    {"973d752202edde29", script("03-session-origins")},
    {"43a8ec43a1a4680e", script("04-provider-qualifications")},
    {"12a4c89ea76e9831", script("05-terminal-retention")},
    {"0278ed3262c95a30", script("06-contacts")},
    {"73c6fb991615b8e0", script("07-grants")},
    {"c735baa477be18eb", script("08-grant-turns")},
    {"699e1a66c7dd400b", script("09-grant-model-windows")},
    {"21835876c299d2a4", script("10-grant-frozen-baselines")},
    {"2911367540afa124", script("11-grant-legacy-maxima")},
    {"92726f1cc3dd12f9", script("12-grant-old-turns")},
    {"8add1ee44ff7f40a", script("13-codex-opening-baselines")},
    {"df430c142bdaca88", script("14-request-action-names")},
    {"d06d19b320852111", script("15-agent-tasks")},
    {"c3b868c668f235a8", script("16-peer-tasks")},
    {"a70a7f9e127fb47c", script("17-owner-proof-policy")},
    {"5b1d1d734c934791", script("18-contact-reports")},
    {"8d7f7c2bcdeb230b", script("19-session-homes")},
    {"7910565e4750e079", script("20-agent-credentials")},
    {"481eae713ab51d9e", script("21-agent-cards")},
    {"ba3f4ba933af9f44", script("22-gateway")},
    {"33f767178c290d73", script("23-agent-task-retention")},
    {"5e295f43baa5d17d", script("24-owner-app-key")},
    {"db7d9986f712c39b", script("25-command-state-index")},
    {"e9a758dd4c09a2ca", script("26-review-reasons")},
}};

} // namespace

const SchemaStep& schemaStep(std::int64_t version)
{
    // Gone in builds with NDEBUG, so callers keep to the range themselves, as `isKnown` does
    // before it asks for a tag.
    assert(version >= 1 && version <= currentSchemaVersion);
    return steps[static_cast<std::size_t>(version - 1)];
}

// The extern declarations in the header give these three external linkage, which constexpr alone
// wouldn't.
constexpr const char* fourteenthStepAfterOddSeventh = script("14-request-action-names-present");
constexpr const char* ensuredTables = script("ensured");
constexpr const char* ensuredTrustDevices = script("ensured-trust-devices");

} // namespace korvo::host
