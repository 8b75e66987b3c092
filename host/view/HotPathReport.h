#pragma once

#include "base/JsonWriter.h"

namespace korvo {
struct StoreStatistics;
}

namespace korvo::host {

class RequestFigures;
struct ServiceFigures;

// What the steps of the host's main paths cost, as one object: each list of names stands beside the numbers that it
// explains. `store` is the event loop's connection.
void writeHotPath(json::Writer& writer, const RequestFigures& requests, const ServiceFigures& services,
                  const StoreStatistics& store);

} // namespace korvo::host
