#pragma once

// A thread, for whoever hands it to a view.
#include "app/requests/views/ShownRequests.h"
#include "app/thread/Thread.h"
#include "content/views/ContentShapes.h"
