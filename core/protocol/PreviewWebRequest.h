#pragma once

#include "base/Record.h"
#include "base/Result.h"

namespace korvo::json {
struct Input;
class Writer;
} // namespace korvo::json

// A web request that the host makes to a port of its own computer, for a client that previews it.
namespace korvo::protocol {

enum class WebMethod : std::uint8_t { Get, Head, Post, Put, Patch, Delete, Options };

constexpr auto names(Enumeration<WebMethod>)
{
    return enumeration<WebMethod>({{"GET", WebMethod::Get},
                                   {"HEAD", WebMethod::Head},
                                   {"POST", WebMethod::Post},
                                   {"PUT", WebMethod::Put},
                                   {"PATCH", WebMethod::Patch},
                                   {"DELETE", WebMethod::Delete},
                                   {"OPTIONS", WebMethod::Options}});
}

struct WebHeaderField {
    std::string_view name;
    std::string_view value;
};

constexpr auto members(Record<WebHeaderField>)
{
    return record(required("name", &WebHeaderField::name), required("value", &WebHeaderField::value));
}

// The length of the body that follows: plain digits, unlike other numbers of a request.
struct BodyLength {
    std::uint32_t bytes = 0;
};

Outcome readJson(const json::Input& input, BodyLength& into);
void writeJson(json::Writer& writer, BodyLength length);

struct PreviewWebRequest {
    static constexpr std::size_t mostHeaders = 128;

    WebMethod method = WebMethod::Get;
    std::string_view path;
    std::span<const WebHeaderField> headers; // as sent, repeated names and all
    BodyLength bodyLength;
};

constexpr auto members(Record<PreviewWebRequest>)
{
    return record(required("method", &PreviewWebRequest::method), required("path", &PreviewWebRequest::path),
                  optional("headers", &PreviewWebRequest::headers, atMost(PreviewWebRequest::mostHeaders)),
                  optional("body_length", &PreviewWebRequest::bodyLength));
}

} // namespace korvo::protocol
