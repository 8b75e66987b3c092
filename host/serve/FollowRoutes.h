#pragma once

#include "base/Identifier.h"

namespace korvo {
class Store;
}

namespace korvo::host {

class Dispatcher;
class EventPages;
class Followers;

// The methods by which clients catch up with what happened, and hear what happens. All of it outlives the dispatcher.
void addFollowRoutes(Dispatcher& on, Followers& followers, const EventPages& pages, Store& store, const HostId& host);

} // namespace korvo::host
