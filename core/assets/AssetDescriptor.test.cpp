/*
 * Pins down which attachments are accepted and which digests bind them. Both tests start from one
 * sound descriptor of five bytes, whose helpers fill each identifier with its own byte value, and
 * change one thing at a time. The expected digests depend on these exact values, so changing a
 * helper's defaults invalidates them.
 */
#include "core/assets/AssetDescriptor.h"

#include <gtest/gtest.h>

namespace korvo::core {
namespace {

SessionTarget target(Byte session = 2)
{
    SessionTarget target;
    target.host.value.fill(1);
    target.session.value.fill(session);
    target.incarnation.value.fill(3);
    return target;
}

AssetDescriptor asset(Byte id = 4)
{
    AssetDescriptor asset{.target = target(), .size = 5, .name = "a.txt", .mime = "text/plain"};
    asset.id.value.fill(id);
    asset.sha256.fill(6);
    return asset;
}

TEST(AssetDescriptor, IsHeldToItsLimits)
{
    struct Case {
        Error error;
        void (*spoil)(AssetDescriptor&);
    };
    const Case cases[] = {
        {Error::UnsupportedVersion, [](AssetDescriptor& asset) { asset.version = 2; }},
        {Error::AssetLimit, [](AssetDescriptor& asset) { asset.size = 0; }},
        {Error::AssetLimit, [](AssetDescriptor& asset) { asset.size = largestAsset + 1; }},
        {Error::InvalidIdentity, [](AssetDescriptor& asset) { asset.id = {}; }},
        {Error::InvalidName, [](AssetDescriptor& asset) { asset.name = "../a"; }},
        {Error::InvalidName, [](AssetDescriptor& asset) { asset.name = ".."; }},
        {Error::InvalidName, [](AssetDescriptor& asset) { asset.name = "a\nb"; }},
        {Error::InvalidMIME, [](AssetDescriptor& asset) { asset.mime = "text/"; }},
        {Error::InvalidMIME, [](AssetDescriptor& asset) { asset.mime = "Text/plain"; }},
    };
    EXPECT_TRUE(checkAsset(asset()));
    // Each case spoils a fresh copy, so an earlier fault can't mask a later one.
    for (const Case& each : cases) {
        AssetDescriptor spoilt = asset();
        each.spoil(spoilt);
        EXPECT_EQ(checkAsset(spoilt).error(), each.error) << errorName(each.error);
    }
    // Both copies carry the same identifier, 4 in every byte.
    EXPECT_EQ(checkAttachments(target(), std::array{asset(), asset()}).error(), Error::DuplicateAsset);
    // The asset still names session 2 while the message goes to session 9.
    EXPECT_EQ(checkAttachments(target(9), std::array{asset()}).error(), Error::WrongTarget);
    // Eleven is one more than `mostAttachments`. The copies are duplicates too, so the count has
    // to be judged before the identifiers.
    EXPECT_EQ(checkAttachments(target(), std::vector(11, asset())).error(), Error::AssetLimit);
}

// The expected digests come from Python's hashlib over the fields written out by hand.
TEST(AssetDescriptor, HasTheDigestsThatClientsCompute)
{
    EXPECT_EQ(hexText(assetDigest(asset()).value()),
              "c00a61efac2a5b552ac4be094ddee1b50e51267471217221396243683dab9dd3");
    EXPECT_EQ(hexText(messageDigest(target(), "hi", std::array{asset()}).value()),
              "9354b36f823a57cbd35f8b68a8d898b954744ea69db56a9de645c2e10d22b176");
    // With neither text nor attachments there is nothing to send, which is refused as well.
    EXPECT_EQ(messageDigest(target(), "", {}).error(), Error::AssetLimit);
    EXPECT_EQ(messageDigest(target(), std::string(65'537, 'x'), {}).error(), Error::AssetLimit);
    // 0xFF can't occur anywhere in UTF-8.
    EXPECT_EQ(messageDigest(target(), "\xff", {}).error(), Error::InvalidText);
}

} // namespace
} // namespace korvo::core
