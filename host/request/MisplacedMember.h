#pragma once

#include <string_view>

namespace korvo::protocol {
struct HostRequest;
}

namespace korvo::host {

using namespace protocol;

// Some members are for a few methods only, and some of their texts have a form. The first member that breaks its rule,
// by its wire name; empty when all is well.
std::string_view misplacedMember(const HostRequest& request);

} // namespace korvo::host
