#pragma once

// The open session, for whoever hands it to a view.
#include "app/composer/views/ShownComposer.h"
#include "app/session/SessionScreen.h"
#include "app/thread/views/ShownThread.h"
