/*
 * Seals values to a place in the store and opens them again, as bytes or as text. The text
 * functions draw the nonce, size the buffers and convert the digits, and leave the cipher to the
 * byte functions. Both directions build the same SealContext from the record's head and the place,
 * so a value opens only where both agree.
 */
#include "host/store/SealedValue.h"

#include "base/Aead.h"
#include "base/Text.h"

namespace korvo::host {
namespace {

constexpr std::string_view magic = "KRVS";
constexpr Byte version = 1;
// Each part starts where the one before ends: 4 + 1 = 5, 5 + 16 = 21, 21 + 24 = 45. With the tag
// of 16 bytes after the ciphertext that makes the 61 of sealOverhead.
constexpr std::size_t keyIdPlace = 5;
constexpr std::size_t noncePlace = 21;
constexpr std::size_t cipherPlace = 45;
constexpr std::size_t longestContext = 64;

// The record's first bytes and the place that it belongs to.
class SealContext {
public:
    // The record must have its first 21 bytes; both callers compare sizes before they come here.
    static Result<SealContext> of(Bytes record, std::string_view place)
    {
        if (place.empty() || place.size() > longestContext)
            return Error::StoreSealInvalid;
        SealContext context;
        ByteWriter writer(context.bytes_);
        // The magic, version and key id are authenticated with the place. The nonce isn't among
        // them, as the cipher takes it by itself.
        writer.bytes(record.first(noncePlace));
        writer.bytes(asBytes(place));
        context.size_ = writer.size();
        return context;
    }

    operator Bytes() const { return Bytes(bytes_).first(size_); }

private:
    std::array<Byte, noncePlace + longestContext> bytes_;
    std::size_t size_ = 0;
};

} // namespace

Outcome sealValue(MutableBytes into, const StoreKeyMaterial& keys, std::string_view context,
                  std::span<const Byte, 24> nonce, Bytes plain)
{
    if (into.size() != plain.size() + sealOverhead)
        return Error::StoreSealInvalid;
    ByteWriter head(into);
    head.bytes(asBytes(magic));
    head.bytes({&version, 1});
    head.bytes(keys.valueKeyId);
    head.bytes(nonce);
    // Reads the head back out of `into`, so it has to follow the four writes above.
    const SealContext bound = TRY(SealContext::of(into, context));
    TRY(XChaCha20Poly1305::seal(keys.sealingKey, nonce, bound, plain, into.subspan(cipherPlace)));
    return {};
}

Outcome openSealedValue(MutableBytes into, const StoreKeyMaterial& keys, std::string_view context, Bytes record)
{
    // The sizes come first, as the later conditions and the fixed places below read inside the
    // record.
    if (record.size() < sealOverhead || record.size() != into.size() + sealOverhead ||
        !asText(record).starts_with(magic) || record[magic.size()] != version)
        return Error::StoreSealInvalid;
    // Compared before the cipher runs, so that a value of another store is told apart from a
    // damaged one.
    if (!std::ranges::equal(record.subspan(keyIdPlace, keys.valueKeyId.size()), keys.valueKeyId))
        return Error::StoreKeyMismatch;
    const SealContext bound = TRY(SealContext::of(record, context));
    const auto nonce = record.subspan<noncePlace, XChaCha20Poly1305::nonceSize>();
    if (!XChaCha20Poly1305::open(keys.sealingKey, nonce, bound, record.subspan(cipherPlace), into))
        return Error::StoreSealInvalid;
    return {};
}

Result<std::string> sealText(const StoreKeyMaterial& keys, std::string_view context, RandomSource& random, Bytes plain)
{
    const auto nonce = TRY(random.draw<XChaCha20Poly1305::nonceSize>());
    ByteVector record(plain.size() + sealOverhead);
    TRY(sealValue(record, keys, context, nonce, plain));
    return std::string(sealedTextPrefix) + hexText(record);
}

Result<SecretBytes> openSealedText(const StoreKeyMaterial& keys, std::string_view context, std::string_view text)
{
    if (!text.starts_with(sealedTextPrefix))
        return Error::StoreSealInvalid;
    const auto record = readHex(text.substr(sealedTextPrefix.size()));
    // Keeps the subtraction below from wrapping around when the record is too short.
    if (!record || record->size() < sealOverhead)
        return Error::StoreSealInvalid;
    SecretBytes plain(record->size() - sealOverhead);
    TRY(openSealedValue(plain.mutableBytes(), keys, context, *record));
    return plain;
}

} // namespace korvo::host
