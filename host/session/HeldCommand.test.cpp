/*
 * Checks held commands against a real store: which ones are refused as their device's row changes,
 * and what is left in the tables after one has failed. The changes to the device build on each
 * other, so their order matters.
 */
#include "host/session/HeldCommand.h"

#include "host/session/testing/SessionTest.h"
#include "host/store/Meta.h"

namespace korvo::host {
namespace {

// Starts with one approved device that may control. Its row carries the same key as `phone`, or
// the lookup would find nothing and each command from it would be refused.
class HeldCommands : public testing::SessionTest {
protected:
    HeldCommands()
    {
        phone.key.fill(1);
        store->execute("INSERT INTO remote_devices VALUES(?1,'Phone','approved','control','control',?1,1)",
                       hexText(phone.key))
            .value();
    }

    // Demands that exactly one row changes; a statement that hits nothing would otherwise leave
    // the next check without meaning.
    void change(Sql sql) { EXPECT_EQ(store->execute(sql).value(), 1); }

    RemoteDevice phone{.isAuthenticated = true};
};

TEST_F(HeldCommands, RunOnlyAsLongAsTheirDeviceMaySteer)
{
    const auto refusal = [&](const HeldCommand& command) {
        const Outcome verdict = recheckHeldCommand(*store, command);
        return verdict ? "" : errorName(verdict.error());
    };
    EXPECT_EQ(refusal({.id = "a"}), "");
    EXPECT_EQ(refusal({.id = "a", .isWithdrawn = true}), "PermissionDenied");

    EXPECT_EQ(refusal({.id = "a", .issuer = phone}), "");
    change("UPDATE remote_devices SET permission='view'");
    EXPECT_EQ(refusal({.id = "a", .issuer = phone}), "PermissionDenied");
    // Gives the permission back while revoking, so that the refusal can come only from the state.
    change("UPDATE remote_devices SET permission='control',state='revoked'");
    EXPECT_EQ(refusal({.id = "a", .issuer = phone}), "PermissionDenied");
    change("DELETE FROM remote_devices");
    EXPECT_EQ(refusal({.id = "a", .issuer = phone}), "PermissionDenied");
}

TEST_F(HeldCommands, FailWithAllThatWasKeptForThem)
{
    const core::SessionTarget session = addSession(1);
    inTransaction([&] { return insertCommand(*store, command("a", session)); }).value();
    // The command and the entry are both there before the failure, so their later state shows what
    // failHeldCommand did.
    writeMetaText(*store, "workspace", "{}").value();

    EXPECT_TRUE(failHeldCommand(*store, {.id = "a", .workspaceKey = "workspace"}));
    EXPECT_EQ(rows("SELECT state FROM commands WHERE id='a'"), "failed");
    // value() takes the result apart first, so false means that there is no entry, not that
    // reading failed.
    EXPECT_FALSE(readMetaText(*store, "workspace").value());
}

} // namespace
} // namespace korvo::host
