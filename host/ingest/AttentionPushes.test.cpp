/*
 * Checks the queueing of pushes against a real store: which devices get a row, when the limit
 * stops it, how generations of trust are told apart, and what a held message leaves behind. The
 * fixture adds devices and raises attentions, whose ids the tests count from 1, and `queue` runs
 * the code in the transaction it needs.
 */
#include "host/ingest/AttentionPushes.h"

#include "host/session/Attention.h"
#include "host/session/testing/SessionTest.h"
#include "host/store/Schema.h"

namespace korvo::host {
namespace {

class AttentionPushes : public testing::SessionTest {
protected:
    // The expiry is compared strictly with the time of queueing, so the default of one second
    // later is the earliest that still counts.
    void addDevice(std::string_view key, int preferences, std::string_view state = "approved",
                   std::int64_t expires = seconds + 1)
    {
        store->execute("INSERT INTO remote_devices VALUES(?1,?1,?2,'control','control',?1,1)", key, state).value();
        store->execute("INSERT INTO push_registrations VALUES(?1,'key','subject','grant',?2,?3,'active')", key, expires,
                       preferences)
            .value();
    }

    // The counter fills the whole key, so that attentions raised in one test have different keys.
    void raise(AttentionTopic topic)
    {
        AttentionKey key;
        key.value.fill(++raised);
        insertAttention(*store, session, topic, key, 1).value();
    }

    std::int64_t queue(const PushAudience& audience = {.olderDevices = true}, std::int64_t after = 0)
    {
        return inTransaction([&] { return queueAttentionPushes(*store, audience, after, seconds); }).value();
    }

    static constexpr std::int64_t seconds = 1'800'000'000;
    const core::SessionTarget session = addSession(1);
    Byte raised = 0;
};

// The ids are 1 question, 2 failed, 3 notify and 4 approval. The approval is handled and notify
// has no bit, which leaves 1 and 2: "all" gets both and "questions" the first, 3 rows together.
// "expired" ends exactly at `seconds` and is already too late.
TEST_F(AttentionPushes, GoToDevicesThatAskedForThem)
{
    addDevice("all", 15);
    addDevice("questions", 1);
    addDevice("revoked", 15, "revoked");
    addDevice("expired", 15, "approved", seconds);
    for (const AttentionTopic topic :
         {AttentionTopic::Question, AttentionTopic::Failed, AttentionTopic::Notify, AttentionTopic::Approval})
        raise(topic);
    store->execute("UPDATE attention SET handled=1 WHERE kind='approval'").value();
    EXPECT_EQ(queue(), 3);
    EXPECT_EQ(rows("SELECT device,attention,created_at=next_at,phase,mode,state FROM push_deliveries ORDER BY "
                   "attention,device"),
              "all|1|1|0|unrouted|pending\nquestions|1|1|0|unrouted|pending\nall|2|1|0|unrouted|pending");
    EXPECT_EQ(queue(), 0) << "each is told once";
    raise(AttentionTopic::Question);
    // The new question is itself the latest, and `after` excludes its own id, so nothing is left
    // to queue.
    EXPECT_EQ(queue({.olderDevices = true}, latestAttention(*store).value()), 0);
    EXPECT_EQ(queue({}), 0);
}

TEST_F(AttentionPushes, StopWhenTooManyWait)
{
    addDevice("all", 15);
    raise(AttentionTopic::Question);
    // The rows take attentions 2 to 4,097, which makes 4,096 pending ones and leaves attention 1
    // free, so that its delivery fails on the limit and not as a duplicate.
    store->runScript("WITH RECURSIVE n(i) AS (SELECT 2 UNION ALL SELECT i+1 FROM n WHERE i<4097) INSERT INTO "
                     "push_deliveries(device,attention,key_id,created_at,next_at) SELECT 'all',i,'key',1,1 FROM n;")
        .value();
    EXPECT_EQ(queue(), 0);
    // Only pending rows count towards the limit: with one expired, 4,095 wait and there is room
    // again.
    store->execute("UPDATE push_deliveries SET state='expired' WHERE attention=2").value();
    EXPECT_EQ(queue(), 1);
}

TEST_F(AttentionPushes, ReachTheDevicesOfATrustGeneration)
{
    createTrustDeviceTables(*store).value();
    store->runScript(
             "CREATE TABLE trust_push_registrations(generation TEXT,device TEXT,key_id TEXT,subject TEXT,grant TEXT,"
             "expires_at INTEGER,preferences INTEGER,state TEXT);"
             "CREATE TABLE trust_push_deliveries(id INTEGER PRIMARY KEY,generation TEXT,device TEXT,attention INTEGER,"
             "key_id TEXT,created_at INTEGER,next_at INTEGER,state TEXT DEFAULT 'pending',UNIQUE(generation,device,"
             "attention));"
             "INSERT INTO trust_devices VALUES('g1','d','d','approved','control','control','c',1);"
             "INSERT INTO trust_push_registrations VALUES('g1','d','key','s','g',9000000000,4,'active');")
        .value();
    raise(AttentionTopic::Finished);
    // "g0" has no registration and adds 0. The device in "g1" asks with preference 4, the bit of
    // 'finished', and adds 1.
    EXPECT_EQ(queue({.generations = {"g0", "g1"}}), 1);
    EXPECT_EQ(rows("SELECT generation,device,attention FROM trust_push_deliveries"), "g1|d|1");
}

TEST_F(AttentionPushes, HeldMessagesGetANotice)
{
    const auto notice = [&](const core::SessionTarget& receiver) {
        return inTransaction([&] { return noticeHeldDelivery(*store, receiver, "task", "message", seconds); });
    };
    notice(session).value();
    EXPECT_EQ(rows("SELECT kind,summary,created_at FROM attention"),
              "notify|A2A delivery held (data)\ntarget: " + session.session.text() +
                  "\ntaskId: task\nmessageId: message|1800000000");
    // No session was added for this target, so the cursor can't be read and no notice is written.
    EXPECT_EQ(notice(target(9)).error(), Error::SessionNotFound);
}

} // namespace
} // namespace korvo::host
