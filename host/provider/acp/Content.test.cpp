/*
 * Feeds single ACP content blocks, as JSON text, through readContentItem and compares the stored
 * item's JSON character by character. Each case pairs a block with either that JSON or the name of
 * the expected error, so one table covers three outcomes: an item with its bytes, an item whose
 * bytes were left out for a stated reason, and a block that is refused altogether.
 */
#include "host/provider/acp/Content.h"

#include "base/JsonRecord.h"

#include <gtest/gtest.h>

namespace korvo::host::acp {
namespace {

// Folds both outcomes into one string, so that a case can expect either JSON or an error name such
// as "MissingProviderField". The arena outlives the parsed block and the item, and the result is a
// string of its own. A block that isn't JSON at all is a mistake in the test, hence the plain
// value().
std::string read(std::string_view block)
{
    Arena arena;
    const auto item = readContentItem(json::parse(block, arena).value(), arena);
    return item ? json::toText(*item).value() : std::string(errorName(item.error()));
}

TEST(AcpContent, IsStoredOnlyWhenItIsWhatItSays)
{
    const std::string digest = "6e340b9cffb37a989ca544e6bb780a2c78901d3fb33738768511a30617afa01d"; // of one zero byte
    // The tail shared by the image and audio cases that are kept: "AA==" decodes to one zero byte,
    // so the size is 1 and the digest is the one above.
    const std::string one = R"("size":1,"sha256":")" + digest + R"(","base64":"AA==","textual":false})";
    const std::pair<std::string, std::string> cases[]{
        {R"({"type":"image","mimeType":"image/png","data":"AA=="})",
         R"({"version":1,"kind":"image","mime":"image/png",)" + one},
        {R"({"type":"audio","mimeType":"audio/wav","data":"AA=="})",
         R"({"version":1,"kind":"audio","mime":"audio/wav",)" + one},
        // Bits that belong to no byte, another class, no list entry, nothing at all, no Base64
        {R"({"type":"image","mimeType":"image/png","data":"AB=="})",
         R"({"version":1,"kind":"image","mime":"image/png","size":1,"textual":false,"omitted":"invalid_encoding"})"},
        {R"({"type":"image","mimeType":"audio/wav","data":"AA=="})",
         R"({"version":1,"kind":"image","mime":"audio/wav","size":1,"textual":false,"omitted":"unsupported_mime"})"},
        {R"({"type":"resource","resource":{"uri":"a:b","mimeType":"image/PNG","blob":"AA=="}})",
         R"({"version":1,"kind":"resource","mime":"image/PNG","uri":"a:b","size":1,"textual":false,)"
         R"("omitted":"unsupported_mime"})"},
        {R"({"type":"image","mimeType":"image/png","data":""})",
         R"({"version":1,"kind":"image","mime":"image/png","size":0,"textual":false,"omitted":"size_limit"})"},
        {R"({"type":"image","mimeType":"image/png","data":"AAA"})",
         R"({"version":1,"kind":"image","mime":"image/png","textual":false,"omitted":"invalid_encoding"})"},
        {R"({"type":"resource","resource":{"uri":"a:b","mimeType":"text/plain","text":")" + std::string(600'000, 'x') +
             R"("}})",
         R"({"version":1,"kind":"resource","mime":"text/plain","uri":"a:b","size":600000,"textual":false,)"
         R"("omitted":"size_limit"})"},
        {R"({"type":"resource","resource":{"uri":"a:b","text":"\u0000"}})",
         R"({"version":1,"kind":"resource","mime":"application/octet-stream","uri":"a:b","size":1,"sha256":")" + digest +
             R"(","base64":"AA==","textual":true})"},
        {R"({"type":"resource_link","uri":"a:b","name":"N","size":5})",
         R"({"version":1,"kind":"resource_link","name":"N","uri":"a:b","size":5,"textual":false})"},
        {R"({"type":"resource_link","uri":"a:b","name":"N","size":-5})", "InvalidProviderField"},
        {R"({"type":"resource_link","uri":"a\n","name":"N"})", "InvalidProviderField"},
        {R"({"type":"resource","resource":{"uri":"a:b","text":"x","blob":"AA=="}})", "InvalidProviderField"},
        {R"({"type":"resource","resource":7})", "InvalidProviderMessage"},
        {R"({"type":"image","mimeType":"image/png"})", "MissingProviderField"},
        {R"({"type":"text","text":"x"})", "InvalidProviderField"},
    };
    // A failure prints only the first 200 characters of the block, because one of them holds
    // 600000.
    for (const auto& [block, item] : cases)
        EXPECT_EQ(read(block), item) << block.substr(0, 200);
}

} // namespace
} // namespace korvo::host::acp
