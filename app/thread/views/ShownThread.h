#pragma once

// A thread, for whoever hands it to a view.
#include "app/thread/Thread.h"
#include "content/views/ContentShapes.h"
