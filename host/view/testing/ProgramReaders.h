#pragma once

#include "base/Identifier.h"

#include <string>
#include <string_view>

// As AppReaders.h, for what a host tells of its agent programs: why the app would refuse the reply, or nothing.
namespace korvo::host::testing {

std::string faultOfCatalogue(std::string_view reply, const HostId& host);
std::string faultOfInstallation(std::string_view reply, const HostId& host, std::string_view asked);
std::string faultOfModels(std::string_view reply, const HostId& host, std::string_view program,
                          std::string_view folder);

} // namespace korvo::host::testing
