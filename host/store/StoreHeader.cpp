/*
 * Reads, writes, builds and opens the header that holds the wrapped master key. Loading goes
 * through the parser, which takes strict JSON and then checks how version, page cipher and slots
 * fit together, without any key. Opening a slot needs the store key: it unwraps the master key,
 * derives the store's keys from it and compares a check value that depends on the page cipher.
 * Building does the same steps the other way round.
 */
#include "host/store/StoreHeader.h"

#include "base/Aead.h"
#include "base/JsonRecord.h"

#include <algorithm>

namespace korvo::host {

// The names in the JSON object, written in this order.
constexpr auto members(Record<StoreKeySlot>)
{
    return record(required("kind", &StoreKeySlot::kind), required("key_id", &StoreKeySlot::keyId),
                  required("nonce", &StoreKeySlot::nonce), required("wrapped", &StoreKeySlot::wrapped));
}

constexpr auto members(Record<StoreHeader>)
{
    return record(required("version", &StoreHeader::version), required("key_id", &StoreHeader::keyId),
                  required("provider", &StoreHeader::provider), required("slots", &StoreHeader::slots, atMost(4)),
                  required("check", &StoreHeader::check), required("pages", &StoreHeader::pages));
}

namespace {

constexpr std::size_t longestHeader = 4096;
constexpr std::string_view slotLabel = "korvo host store v1 slot";

using Kind = StoreKeySlot::Kind;

// Binds a wrapped key to its slot.
std::array<Byte, 42> slotContext(const StoreKeySlot& slot)
{
    // 24 bytes of label, 1 of version, 16 of key id and 1 of kind make 42. Any other size would
    // leave bytes unset or too few.
    std::array<Byte, 42> context;
    ByteWriter writer(context);
    writer.bytes(asBytes(slotLabel));
    writer.bigEndian(std::uint8_t{1});
    writer.bytes(slot.keyId);
    writer.bigEndian(static_cast<std::uint8_t>(slot.kind));
    return context;
}

// Each page cipher has its own check value, so a header whose "pages" was changed fails in
// openStoreKeySlot even with the right key.
const std::array<Byte, 16>& checkOf(const StoreKeyMaterial& keys, StorePageCipher pages)
{
    return pages == StorePageCipher::ChaCha20 ? keys.pagesCheck : keys.check;
}

// Points into the header's slots, so it is valid as long as they are unchanged; null when no slot
// has the kind.
const StoreKeySlot* findStoreKeySlot(const StoreHeader& header, Kind kind)
{
    const auto slot = std::ranges::find(header.slots, kind, &StoreKeySlot::kind);
    return slot == header.slots.end() ? nullptr : &*slot;
}

// Version 2 goes with encrypted pages and 1 with plain ones. There is exactly one store key slot,
// bearing the header's key id, and at most one for recovery, so no more than two slots pass
// although the reader takes four.
bool isConsistent(const StoreHeader& header)
{
    const std::uint64_t version = header.pages == StorePageCipher::ChaCha20 ? 2 : 1;
    const StoreKeySlot* own = findStoreKeySlot(header, Kind::StoreKey);
    const auto ofKind = [&](Kind kind) { return std::ranges::count(header.slots, kind, &StoreKeySlot::kind); };
    return header.version == version && own && own->keyId == header.keyId && ofKind(Kind::StoreKey) == 1 &&
        ofKind(Kind::Recovery) <= 1;
}

} // namespace

Result<StoreHeader> parseStoreHeader(std::string_view text)
{
    if (text.empty() || text.size() > longestHeader)
        return Error::StoreHeaderInvalid;
    std::array<Byte, 2 * longestHeader> memory;
    Arena arena(memory);
    const auto header = json::read<StoreHeader>(text, arena, {.accept = Accept::Nothing});
    // Lack of memory says nothing about the file, so it isn't reported as an invalid header.
    if (!header)
        return header.error() == Error::OutOfMemory ? Error::OutOfMemory : Error::StoreHeaderInvalid;
    // Before the consistency check, which would call a later version invalid instead of
    // unsupported.
    if (header->version != 1 && header->version != 2)
        return Error::StoreHeaderUnsupported;
    if (!isConsistent(*header))
        return Error::StoreHeaderInvalid;
    return *header;
}

Result<std::string> encodeStoreHeader(const StoreHeader& header)
{
    // One byte less than the limit for reading, for the line break: 4095 + 1 = 4096 can still be
    // loaded.
    std::string text = TRY(json::toText(header, {.limit = longestHeader - 1}));
    text += '\n';
    return text;
}

Result<std::optional<StoreHeader>> loadStoreHeader(int stateFolder)
{
    const auto text = readPrivateStateFile(stateFolder, storeHeaderFile, longestHeader);
    if (!text)
        return text.error() == Error::InvalidStateRecord ? Error::StoreHeaderInvalid : text.error();
    // A missing file is no error but an empty result.
    if (!*text)
        return std::optional<StoreHeader>();
    return std::optional<StoreHeader>(TRY(parseStoreHeader((*text)->text())));
}

Result<StoreHeader> buildStoreHeader(StoreKeyProvider provider, const KeyId& keyId, const StoreKey& storeKey,
                                     const MasterKey& master, std::span<const Byte, 24> nonce)
{
    StoreKeySlot slot{.kind = Kind::StoreKey, .keyId = keyId};
    std::ranges::copy(nonce, slot.nonce.begin());
    // The slot's kind and key id are set by now, as they go into the context. The 48 bytes are the
    // master key's 32 and the tag's 16.
    TRY(XChaCha20Poly1305::seal(storeKey, nonce, slotContext(slot), master, slot.wrapped));

    StoreHeader header{.keyId = keyId, .provider = provider, .slots = {slot}};
    // Version and page cipher keep the defaults of StoreHeader, 2 and ChaCha20, which belong
    // together.
    header.check = checkOf(deriveStoreKeyMaterial(master), header.pages);
    return header;
}

Result<StoreKeyMaterial> openStoreKeySlot(const StoreHeader& header, const StoreKey& storeKey)
{
    const StoreKeySlot* slot = findStoreKeySlot(header, Kind::StoreKey);
    if (!slot)
        return Error::StoreHeaderInvalid;
    MasterKey master;
    if (!XChaCha20Poly1305::open(storeKey, slot->nonce, slotContext(*slot), slot->wrapped, master.mutableBytes()))
        return Error::StoreKeyMismatch;
    StoreKeyMaterial keys = deriveStoreKeyMaterial(master);
    // Unwrapping doesn't cover the header's "pages"; this comparison does.
    if (!equalInConstantTime(checkOf(keys, header.pages), header.check))
        return Error::StoreKeyMismatch;
    return keys;
}

} // namespace korvo::host
