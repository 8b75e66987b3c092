/* The header is for C compilers too: this file has one read it, with all its warnings. */
#include "core/korvo_core.h"
