#pragma once

#include "base/Bytes.h"

#include <array>

namespace korvo::host::claude {

// Names the content block of a message: the same for its streamed pieces and for the whole.
std::array<char, 64> contentKey(std::string_view message, std::uint32_t index);

// Names a message: ids of messages repeat between conversations and their sub-agents.
std::array<Byte, 32> messageDigest(std::string_view session, std::string_view parentTool, std::string_view message);

// Names what one line brought of a message: `block` is its place in that line.
std::array<Byte, 32> deliveryDigest(std::string_view event, std::uint32_t block);

} // namespace korvo::host::claude
