/*
 * Pins down the JSON format of the trust rotation record: defaults, the round trip through text,
 * and which error each kind of bad input gives. All but a few cases start from one set of required
 * fields, to which `with` adds what the test is about.
 */
#include "host/store/TrustRotationRecord.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

// Has no braces of its own. The values sit at the edges: the largest 64-bit and 32-bit numbers,
// and 2.0, which must read as the integer 2.
constexpr std::string_view required =
    R"("operation_id":"a","state_directory":"/s","directory_device":1,"directory_inode":18446744073709551615,)"
    R"("anchor_host":"h","anchor_public_key":"k",)"
    R"("previous":{"kind":"legacy","id":"i","serial":4294967295,"public_key":"p"},"reason":"proactive","ordinal":2.0)";

// `more` has to begin with its own comma. The doubled braces in the format stand for single ones
// in the text.
std::string with(std::string_view more)
{
    return fmt::format("{{{}{}}}", required, more);
}

TEST(TrustRotationRecord, FillsInWhatIsLeftOut)
{
    const TrustRotationRecord rotation = parseTrustRotationRecord(with("")).value();
    EXPECT_EQ(rotation.version, 1);
    EXPECT_EQ(rotation.phase, TrustRotationPhase::KeyPending);
    EXPECT_EQ(rotation.fence, std::nullopt);
    EXPECT_EQ(rotation.ordinal, 2);
    EXPECT_EQ(rotation.directoryInode, UINT64_MAX);
    // A null fence equals one that is left out.
    EXPECT_EQ(parseTrustRotationRecord(with(R"(,"fence":null)")).value(), rotation);
}

TEST(TrustRotationRecord, ComesBackAsItWasWritten)
{
    // The name, the number and the number as text all mean the same phase, yet it is written back
    // as the name.
    for (const std::string_view phase : {"\"claimed\"", "1", "\"1\""}) {
        const auto rotation = parseTrustRotationRecord(with(fmt::format(R"(,"phase":{},"fence":"f")", phase))).value();
        EXPECT_EQ(rotation.phase, TrustRotationPhase::Claimed) << phase;
        const std::string text = json::toText(rotation).value();
        // The version was not in the input; it is written out with its default.
        EXPECT_TRUE(text.starts_with(R"({"version":1,"operation_id":"a",)")) << text;
        EXPECT_TRUE(text.ends_with(R"("ordinal":2,"phase":"claimed","fence":"f"})")) << text;
        EXPECT_EQ(parseTrustRotationRecord(text).value(), rotation);
    }
}

TEST(TrustRotationRecord, NamesEachFault)
{
    // Each text has one fault that decides the error. Case counts in tags, -0 is no tag though
    // KeyPending is 0, and 2.5 is no integer where 2.0 is one.
    const struct {
        std::string text;
        Error error;
    } cases[] = {
        {"[]", Error::UnexpectedToken},
        {with("") + "{}", Error::UnexpectedToken},
        {with(R"(,"phase":"Claimed")"), Error::InvalidEnumTag},
        {with(R"(,"phase":3)"), Error::InvalidEnumTag},
        {with(R"(,"phase":-0)"), Error::InvalidEnumTag},
        {with(R"(,"version":256)"), Error::Overflow},
        {with(R"(,"version":2.5)"), Error::InvalidNumber},
        {with(R"(,"ordinal":1)"), Error::DuplicateField},
        {with(R"(,"other":1)"), Error::UnknownField},
        {R"({"previous":{"kind":"legacy"}})", Error::MissingField},
        {R"({"previous":null})", Error::UnexpectedToken},
        {"{}", Error::MissingField},
    };
    for (const auto& each : cases)
        EXPECT_EQ(parseTrustRotationRecord(each.text).error(), each.error) << each.text;
}

} // namespace
} // namespace korvo::host
