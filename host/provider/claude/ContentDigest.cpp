/*
 * Derives stable SHA-256 names for content blocks, messages and deliveries. Each value goes into
 * the hash after its length, so that neighbouring values can't run together, and a label at the
 * start keeps content keys apart from the other digests. A change to a label, to the order or to a
 * number's width changes the names.
 */
#include "host/provider/claude/ContentDigest.h"

#include "base/Hash.h"
#include "base/Text.h"

namespace korvo::host::claude {
namespace {

template <std::unsigned_integral Number>
std::array<Byte, sizeof(Number)> bigEndian(Number number)
{
    std::array<Byte, sizeof number> bytes;
    storeBigEndian(bytes.data(), number);
    return bytes;
}

// Without the length, "ab" then "c" would hash the same as "a" then "bc".
void addPart(Sha256& hash, std::string_view text)
{
    hash.add(bigEndian<std::uint64_t>(text.size()));
    hash.add(text);
}

// Takes the hash by value, so the caller's own stays as it was. The index goes in as a part of
// four bytes.
std::array<Byte, 32> finish(Sha256 hash, std::string_view text, std::uint32_t index)
{
    addPart(hash, text);
    addPart(hash, asText(bigEndian(index)));
    return hash.finish();
}

Sha256 beginBinding()
{
    Sha256 hash;
    hash.add("korvo.claude.binding.v1"); // without its length, unlike the other label
    return hash;
}

} // namespace

std::array<char, 64> contentKey(std::string_view message, std::uint32_t index)
{
    Sha256 hash;
    addPart(hash, "korvo.claude.content.v1");
    std::array<char, 64> key;
    // Fills all 64 characters, two for each of the 32 bytes, with no null at the end.
    writeHex(finish(hash, message, index), key.data());
    return key;
}

std::array<Byte, 32> messageDigest(std::string_view session, std::string_view parentTool, std::string_view message)
{
    Sha256 hash = beginBinding();
    addPart(hash, session);
    addPart(hash, parentTool);
    addPart(hash, message);
    return hash.finish();
}

std::array<Byte, 32> deliveryDigest(std::string_view event, std::uint32_t block)
{
    return finish(beginBinding(), event, block);
}

} // namespace korvo::host::claude
