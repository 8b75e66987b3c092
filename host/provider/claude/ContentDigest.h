#pragma once

#include "base/Bytes.h"

#include <array>

namespace korvo::host::claude {

// Names the content block of a message: the same for its streamed pieces and for the whole.
std::array<char, 64> contentKey(std::string_view message, std::uint32_t index);

// Names a conversation that a session was bound to.
std::array<Byte, 32> bindingDigest(std::string_view session, std::uint32_t index);

} // namespace korvo::host::claude
