/*
 * Tests that a creation record ties a state directory to one host. The first test makes a real
 * store, writes journals that differ from the true one in a single member, and opens the state and
 * the store as a daemon would. The second writes raw JSON beside the directory and looks only at
 * what the reader says. In both, `Error::Unexpected` stands for success, so that one comparison
 * covers both outcomes.
 */
#include "host/state/HostCreation.h"

#include "base/testing/SeededRandom.h"
#include "base/testing/TemporaryFolder.h"
#include "host/platform/StateEntries.h"
#include "host/state/HostState.h"
#include "host/store/Meta.h"

#include <fstream>
#include <gtest/gtest.h>
#include <sys/stat.h>

namespace korvo::host {
namespace {

namespace fs = std::filesystem;

class HostCreation : public ::testing::Test {
protected:
    // As if the store's host had just been made in the place of another one.
    HostCreationRecord recordOf(const StateDirectory& state, const HostIdentity& identity)
    {
        // The real stamp is needed: with made-up numbers `verifyHostCreation` would refuse before
        // the store is looked at.
        const StateStamp stamp = korvo_host_state_stamp(state.folder.folder(), StampKind::privateDirectory).value();
        return {
            .operation = {{7}},
            .stateDirectory = state.claim.path(),
            .originalHost = {{1}},
            .originalPublicKey = {{1}},
            .phase = HostCreationPhase::complete,
            .directoryDevice = stamp.fileSystem,
            .directoryInode = stamp.inode,
            .host = identity.identifier,
            .publicKey = HostKeyRecord{identity.publicKey},
        };
    }

    StateDirectory openState()
    {
        return openStateDirectory(StateClaim::take(folder / "state").value(), Missing::create, Agents::allowed).value();
    }

    // Goes through both stages, since some mismatches show before the directory is opened and
    // others only once the store is inspected. State and store are closed again on return, so it
    // can be called repeatedly.
    Error opening()
    {
        StateReport report;
        auto state = openHostState({.path = folder / "state", .identityLocks = folder / "locks"}, report);
        if (!state)
            return state.error();
        const auto store = openHostStore(state->folder(), {.inspect = state->storeInspector()});
        return store ? Error::Unexpected : store.error();
    }

    korvo::testing::TemporaryFolder folder;
    korvo::testing::SeededRandom random;
};

TEST_F(HostCreation, IsOnlyServedWithTheHostThatItMade)
{
    HostCreationRecord record;
    {
        // This scope ends before any journal is written: the directory's claim must be free when
        // `openingWith` takes it.
        const StateDirectory state = openState();
        const HostStore store = openHostStore(state.folder, {}).value();
        record = recordOf(state, store.identity);
        // The store's half of the link. Without it even the unchanged record would be refused.
        ASSERT_TRUE(writeMetaText(*store.connection, "host_creation", record.operation.text()));
    }
    // Starts from the true record each time, so changes don't add up. The claim is a temporary and
    // is released before `opening` needs it.
    const auto openingWith = [&](auto change) {
        HostCreationRecord changed = record;
        change(changed);
        EXPECT_TRUE(writeCreationJournal(StateClaim::take(folder / "state").value(), changed, random));
        return opening();
    };
    EXPECT_EQ(openingWith([](HostCreationRecord&) {}), Error::Unexpected);
    EXPECT_EQ(openingWith([](HostCreationRecord& it) { it.phase = HostCreationPhase::preparing; }),
              Error::HostCreationPending);
    // Found from the directory's stamp alone, before the store is opened.
    EXPECT_EQ(openingWith([](HostCreationRecord& it) { ++*it.directoryInode; }), Error::HostCreationChanged);
    // The directory fits here, so it is the store's "host_creation" text that gives the mismatch
    // away.
    EXPECT_EQ(openingWith([](HostCreationRecord& it) { it.operation = {}; }), Error::HostCreationChanged);
    // The operation fits as well; these two reach the comparison with the store's identity.
    EXPECT_EQ(openingWith([](HostCreationRecord& it) { it.host = HostId{{9}}; }), Error::HostCreationChanged);
    EXPECT_EQ(openingWith([](HostCreationRecord& it) { it.publicKey = HostKeyRecord{{9}}; }),
              Error::HostCreationChanged);

    // Without its store no other host is made in its place.
    EXPECT_EQ(openingWith([](HostCreationRecord&) {}), Error::Unexpected);
    // The directory itself stays, so its inode still fits the record. The refusal must come later,
    // and must not leave a fresh store behind.
    for (const char* name : {"state/host.sqlite", "state/host.sqlite-wal", "state/host.sqlite-shm"})
        fs::remove(folder / name);
    EXPECT_NE(opening(), Error::Unexpected);
    EXPECT_FALSE(fs::exists(folder / "state/host.sqlite"));
}

TEST_F(HostCreation, RefusesRecordsThatNoHostWrites)
{
    const StateClaim claim = StateClaim::take(folder / "state").value();
    // Sixteen bytes of an identifier take 32 hex digits, the 32 bytes of a key take 64.
    const std::string id(32, 'a');
    const std::string key(64, 'a');
    // `more` is pasted in behind the fixed members, so it brings its own leading comma.
    const auto errorFor = [&](const std::string& more, std::string_view path = "state") {
        // Must be the name that `journalName` builds, or the reader would find no record and every
        // case would pass as success.
        const std::string name = folder / claim.recordName().c_str() + ".creation";
        std::ofstream(name) << R"({"version":1,"operation_id":")" + id + R"(","state_directory":")" +
                                   folder / path.data() + R"(","original_host":")" + id +
                                   R"(","original_public_key":")" + key + "\"" + more + "}";
        ::chmod(name.c_str(), 0600);
        const auto record = readHostCreationRecord(claim);
        return record ? Error::Unexpected : record.error();
    };
    const std::string other(32, 'b');
    // The smallest sound record: while preparing, neither directory nor host has to be known.
    EXPECT_EQ(errorFor(R"(,"phase":"preparing")"), Error::Unexpected);
    EXPECT_EQ(errorFor(R"(,"phase":"preparing")", "copy"), Error::InvalidHostCreation);
    // Half a pair: an inode without its device, then a host without its key.
    EXPECT_EQ(errorFor(R"(,"phase":"preparing","directory_inode":1)"), Error::InvalidHostCreation);
    EXPECT_EQ(errorFor(R"(,"phase":"preparing","host":")" + other + "\""), Error::InvalidHostCreation);
    // Complete, but with neither directory nor host.
    EXPECT_EQ(errorFor(R"(,"phase":"complete")"), Error::InvalidHostCreation);
    // The key differs from the original one, so the equal identifier alone must be enough.
    EXPECT_EQ(errorFor(R"(,"phase":"preparing","host":")" + id + R"(","public_key":")" + std::string(64, 'b') + "\""),
              Error::InvalidHostCreation)
        << "the host that was to be replaced";
    // Neither value gets as far as `isSound`. The bad identifier is renamed to the record's error,
    // the bad key isn't.
    EXPECT_EQ(errorFor(R"(,"phase":"preparing","host":"x","public_key":")" + key + "\""), Error::InvalidHostCreation);
    EXPECT_EQ(errorFor(R"(,"phase":"preparing","host":")" + other + R"(","public_key":"x")"), Error::InvalidDevice);
    EXPECT_EQ(errorFor(R"(,"phase":"begun")"), Error::InvalidEnumTag);
    // A member that the record doesn't know is an error, not something to skip.
    EXPECT_EQ(errorFor(R"(,"phase":"preparing","owner":1)"), Error::UnknownField);
}

} // namespace
} // namespace korvo::host
