/*
 * Reads the blocks that an agent sends besides plain text into a ContentItem. A malformed block is
 * an error, but content that is too large, of an unlisted type or badly encoded still gives an
 * item, with the reason in `omitted` and no content. takeBinary() and takeText() make that choice;
 * what they keep has its size, Base64 and a SHA-256 of the bytes themselves. Links go past both,
 * as they bring no content along.
 */
#include "host/provider/acp/Content.h"

#include "base/Hash.h"
#include "base/Text.h"
#include "host/provider/Members.h"

namespace korvo::host::acp {
namespace {

constexpr std::size_t longestMime = 128;
constexpr std::size_t longestUri = 2048;
constexpr std::size_t longestName = 512;
// Lets classifyMime() answer for the list of types alone: what an agent takes in its prompts
// doesn't limit what it may send.
constexpr Capabilities everything{.image = true, .audio = true, .embeddedContext = true};

struct MediaType {
    std::string_view mime;
    MediaClass media;
};

// Looked up by exact comparison, so "image/PNG" or "text/plain; charset=utf-8" isn't found and its
// content is omitted.
constexpr MediaType mediaTypes[]{
    {"image/png", MediaClass::Image},
    {"image/jpeg", MediaClass::Image},
    {"image/webp", MediaClass::Image},
    {"image/gif", MediaClass::Image},
    {"audio/wav", MediaClass::Audio},
    {"audio/x-wav", MediaClass::Audio},
    {"audio/mpeg", MediaClass::Audio},
    {"audio/ogg", MediaClass::Audio},
    {"audio/mp4", MediaClass::Audio},
    {"audio/flac", MediaClass::Audio},
    {"audio/webm", MediaClass::Audio},
    {"application/pdf", MediaClass::Embedded},
    {"application/json", MediaClass::Embedded},
    {"application/octet-stream", MediaClass::Embedded},
    {"text/plain", MediaClass::Embedded},
    {"text/markdown", MediaClass::Embedded},
    {"text/csv", MediaClass::Embedded},
    {"text/html", MediaClass::Embedded},
    {"application/xml", MediaClass::Embedded},
    {"text/xml", MediaClass::Embedded},
};

Result<std::optional<std::string_view>> optionalPrintable(const json::Value& object, std::string_view name,
                                                          std::size_t longest)
{
    const auto text = TRY(optionalString(object, name));
    if (text && !isPrintable(*text, longest))
        return Error::InvalidProviderField;
    return text;
}

Result<std::string_view> requiredPrintable(const json::Value& object, std::string_view name, std::size_t longest)
{
    const std::string_view text = TRY(requiredStringMember(object, name));
    if (!isPrintable(text, longest))
        return Error::InvalidProviderField;
    return text;
}

// A picture needs an image type and sound an audio type, while a resource may have any type on the
// list. A missing type is looked up as empty text, which isn't there.
bool fitsKind(const ContentItem& item)
{
    const auto media = classifyMime(everything, item.mime.value_or(""));
    return media && (item.kind != ContentKind::Image || *media == MediaClass::Image) &&
           (item.kind != ContentKind::Audio || *media == MediaClass::Audio);
}

Outcome setDigest(ContentItem& item, Bytes content, Arena& arena)
{
    item.sha256 = TRY(arena.copy(hexText(digest<Sha256>(content))));
    return {};
}

// What the agent sent as Base64, size first: nothing too large is decoded.
Outcome takeBinary(ContentItem& item, std::string_view base64, Arena& arena)
{
    const auto omit = [&](OmittedBecause reason) {
        item.omitted = reason;
        return Outcome();
    };
    // Four characters stand for three bytes, so another length can't be right, and the size below
    // couldn't be worked out from it. The item then has no size at all.
    if (base64.size() % 4 != 0)
        return omit(OmittedBecause::InvalidEncoding);
    // Padding takes up at most the last two characters, and fewer are looked at when the text is
    // shorter, so that substr() stays within it.
    const std::string_view end = base64.substr(base64.size() - std::min<std::size_t>(base64.size(), 2));
    // "QUI=" has 4 characters: 4 / 4 * 3 is 3, less one '=' makes 2 bytes. At the limit, 699,052
    // characters with one '=' are 524,288 bytes and pass; without padding they would be 524,289
    // and be omitted.
    item.size = base64.size() / 4 * 3 - static_cast<std::size_t>(std::ranges::count(end, '='));
    if (*item.size == 0 || *item.size > longestContent)
        return omit(OmittedBecause::SizeLimit);
    // Comes before decoding as well, so no work is spent on content that won't be kept. The item
    // keeps its size and type along with the reason.
    if (!fitsKind(item))
        return omit(OmittedBecause::UnsupportedMime);
    const auto content = readBase64(base64);
    if (!content)
        return omit(OmittedBecause::InvalidEncoding);
    item.base64 = base64;
    return setDigest(item, *content, arena);
}

// Unlike binary content, empty text is kept, with size 0.
Outcome takeText(ContentItem& item, std::string_view text, Arena& arena)
{
    item.size = text.size();
    if (text.size() > longestContent) {
        item.omitted = OmittedBecause::SizeLimit;
        return {};
    }
    if (!fitsKind(item)) {
        item.omitted = OmittedBecause::UnsupportedMime;
        return {};
    }
    item.textual = true;
    // Text is stored as Base64 like everything else, and `textual` tells that it came as text. The
    // digest is taken from the text itself, so the same bytes sent as a blob have the same one.
    item.base64 = TRY(arena.copy(base64Text(asBytes(text))));
    return setDigest(item, asBytes(text), arena);
}

Outcome readResource(ContentItem& item, const json::Value& resource, Arena& arena)
{
    item.uri = TRY(requiredPrintable(resource, "uri", longestUri));
    // A resource without a type gets one that is on the list, so it isn't omitted for that reason.
    item.mime = TRY(optionalPrintable(resource, "mimeType", longestMime)).value_or("application/octet-stream");
    const auto text = TRY(optionalString(resource, "text"));
    if (!text)
        return takeBinary(item, TRY(requiredStringMember(resource, "blob")), arena);
    // Text and blob exclude each other: with both, it would be open which one is the content.
    if (optionalMember(resource, "blob"))
        return Error::InvalidProviderField;
    return takeText(item, *text, arena);
}

// The type is checked as text but not looked up in the list, and the size is taken as the agent
// states it, without the limit for content.
Outcome readLink(ContentItem& item, const json::Value& block)
{
    item.uri = TRY(requiredPrintable(block, "uri", longestUri));
    item.name = TRY(requiredPrintable(block, "name", longestName));
    item.mime = TRY(optionalPrintable(block, "mimeType", longestMime));
    if (optionalMember(block, "size"))
        item.size = TRY(requiredCount(block, "size"));
    return {};
}

} // namespace

Result<MediaClass> classifyMime(const Capabilities& capabilities, std::string_view mime)
{
    const auto* const type = std::ranges::find(mediaTypes, mime, &MediaType::mime);
    if (type == std::end(mediaTypes))
        return Error::ACPMediaUnsupported;
    // Indexed by the value of MediaClass, so the order must be that of the enumeration: Image 0,
    // Audio 1, Embedded 2. A new class needs its entry here, or the index runs past the end.
    const bool taken[]{capabilities.image, capabilities.audio, capabilities.embeddedContext};
    if (!taken[static_cast<std::size_t>(type->media)])
        return Error::ACPMediaUnsupported;
    return type->media;
}

Result<ContentKind> readContentKind(const json::Value& block)
{
    const auto kind = valueNamed<ContentKind>(TRY(requiredStringMember(block, "type")));
    if (!kind)
        return Error::UnsupportedProviderVariant;
    return *kind;
}

Result<ContentItem> readContentItem(const json::Value& block, Arena& arena)
{
    // An unknown type ends the reading here, before any other member is looked at.
    ContentItem item{.kind = TRY(readContentKind(block))};
    switch (item.kind) {
    // Plain text has no place in a ContentItem, so callers have to sort it out beforehand, for
    // which readContentKind() is there.
    case ContentKind::Text: return Error::InvalidProviderField;
    case ContentKind::Image:
    case ContentKind::Audio:
        item.mime = TRY(requiredPrintable(block, "mimeType", longestMime));
        TRY(takeBinary(item, TRY(requiredStringMember(block, "data")), arena));
        break;
    case ContentKind::Resource: TRY(readResource(item, TRY(requiredObject(block, "resource")), arena)); break;
    case ContentKind::ResourceLink: TRY(readLink(item, block)); break;
    }
    return item;
}

} // namespace korvo::host::acp
