/*
 * Turns the counters of a store connection into JSON, with the timed calls of its statements in
 * one nested object and the waits and transaction steps beside it.
 */
#include "host/view/StoreReport.h"

namespace korvo {

// The names and the counts of failures go out as two separate members, so the order of one has to
// match the other.
void writeJson(json::Writer& writer, const StoreStatistics::Timed& calls)
{
    writer.beginObject();
    writer.member("success", TimedAttempts(calls.success)).member("failed", TimedAttempts(calls.failed));
    writer.member("failure_names", StoreStatistics::failureNames).member("failure_counts", calls.failureCounts);
    writer.endObject();
}

void host::writeConnection(json::Writer& writer, const StoreStatistics& statistics, bool open)
{
    // Opens two objects at once, the connection and its statements, which is why two are ended
    // below.
    writer.beginObject().key("statements").beginObject();
    writer.member("coverage", "owned_queries_constructor_checks_and_exec_excluded").member("enabled", open);
    writer.member("prepare", statistics.prepare).member("step", statistics.step);
    writer.member("finalize", statistics.finalize).member("rows", statistics.rows);
    writer.member("completed", statistics.completed).member("active_statements", statistics.activeStatements);
    writer.member("peak_active_statements", statistics.peakActiveStatements);
    writer.member("bound_bytes", statistics.boundBytes).member("work", statistics.work);
    writer.endObject();
    // The statements are closed by now, so these belong to the connection. The wait for the lock
    // is written as plain attempts, without names of failures.
    writer.member("lock_wait", TimedAttempts(statistics.writerWait)).member("begin_sql", statistics.begin);
    writer.member("commit_sql", statistics.commit).member("commit_certification", statistics.certify);
    writer.endObject();
}

} // namespace korvo
