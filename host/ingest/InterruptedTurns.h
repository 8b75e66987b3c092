#pragma once

#include "host/ingest/Ingestion.h"

namespace korvo::host {

// At the daemon's start, once it is known which agents still run: a session that ended meanwhile, with a turn open,
// gets a last record that says so, which closes what the turn had left open. No saved command is sent again. Doing it
// again changes nothing. A session that can't be written, or whose records are damaged, stays as it is: the host starts
// all the same.
Outcome closeInterruptedTurns(const Ingestion& ingestion, Moment now);

} // namespace korvo::host
