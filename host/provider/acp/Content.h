#pragma once

#include "host/provider/acp/Capabilities.h"

#include "base/JsonRecord.h"

// Pictures, sound and files that an ACP agent sends. They are stored only when their type is on the list, their size
// within bounds and their text the one canonical form; otherwise what is known of them is kept, with the reason.
namespace korvo::host::acp {

inline constexpr std::size_t longestContent = 524'288;

enum class ContentKind : std::uint8_t { Text, Image, Audio, Resource, ResourceLink };

constexpr auto names(Enumeration<ContentKind>)
{
    using enum ContentKind;
    return enumeration<ContentKind>({{"text", Text},
                                     {"image", Image},
                                     {"audio", Audio},
                                     {"resource", Resource},
                                     {"resource_link", ResourceLink}});
}

enum class OmittedBecause : std::uint8_t { SizeLimit, UnsupportedMime, InvalidEncoding };

constexpr auto names(Enumeration<OmittedBecause>)
{
    using enum OmittedBecause;
    return enumeration<OmittedBecause>(
        {{"size_limit", SizeLimit}, {"unsupported_mime", UnsupportedMime}, {"invalid_encoding", InvalidEncoding}});
}

struct ContentItem {
    using Text = std::optional<std::string_view>;

    std::uint32_t version = 1;
    ContentKind kind{};
    Text mime;
    Text name;
    Text uri;
    std::optional<std::uint64_t> size; // in bytes; of a link as it says
    Text sha256;
    Text base64;
    bool textual = false;
    std::optional<OmittedBecause> omitted;
};

constexpr auto members(Record<ContentItem>)
{
    return record(required("version", &ContentItem::version),
                  required("kind", &ContentItem::kind),
                  optional("mime", &ContentItem::mime),
                  optional("name", &ContentItem::name),
                  optional("uri", &ContentItem::uri),
                  optional("size", &ContentItem::size),
                  optional("sha256", &ContentItem::sha256),
                  optional("base64", &ContentItem::base64),
                  required("textual", &ContentItem::textual),
                  optional("omitted", &ContentItem::omitted));
}

enum class MediaClass : std::uint8_t { Image, Audio, Embedded };

// `ACPMediaUnsupported` for a type that isn't on the list, or that this agent doesn't take.
Result<MediaClass> classifyMime(const Capabilities& capabilities, std::string_view mime);

Result<ContentKind> readContentKind(const json::Value& block);

// Every kind but text. Errors are those of Members.h, for a block that is malformed as such.
Result<ContentItem> readContentItem(const json::Value& block, Arena& arena);

} // namespace korvo::host::acp
