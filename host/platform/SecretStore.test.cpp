/*
 * Runs the secret store against a real keyring service on a message bus. The first two tests make
 * a Keyring that lasts as long as the test, one leaving it open and one locking it over the bus;
 * the last makes none and expects the store to say so. What they check are the answers, as callers
 * choose their next step by them.
 */
#include "host/platform/SecretStore.h"

#include "base/testing/MessageBus.h"

#include <gtest/gtest.h>

namespace korvo::host {
namespace {

// Differs from storeKeyService, so the tests never touch the item that goes by that name.
constexpr const char* service = "sh.quib.korvo.test";

SecretBytes text(std::string_view characters)
{
    return SecretBytes(asBytes(characters));
}

class SecretStore : public ::testing::Test {
protected:
    // Fetched for the test without a keyring too.
    const korvo::testing::MessageBus& bus = korvo::testing::MessageBus::ofThisProcess();
};

TEST_F(SecretStore, KeepsOneTextForEachAccount)
{
    const korvo::testing::Keyring keyring(bus);
    SecretBytes found;
    ASSERT_TRUE(korvo_host_secret_available());
    EXPECT_EQ(korvo_host_secret_read(service, "one", found), SecretAnswer::missing);
    EXPECT_EQ(korvo_host_secret_write(service, "one", text("first")), SecretAnswer::done);
    EXPECT_EQ(korvo_host_secret_write(service, "two", text("other")), SecretAnswer::done);
    // The same service and account as the first write, so this must replace that text and not add
    // a second item.
    EXPECT_EQ(korvo_host_secret_write(service, "one", text("second")), SecretAnswer::done);
    EXPECT_EQ(korvo_host_secret_read(service, "one", found), SecretAnswer::done);
    EXPECT_EQ(found.text(), "second");
    // The account exists, but under another service, whose name is compared as the schema's.
    EXPECT_EQ(korvo_host_secret_read("sh.quib.korvo.elsewhere", "one", found), SecretAnswer::missing);

    EXPECT_EQ(korvo_host_secret_delete(service, "one"), SecretAnswer::done);
    // Nothing is left to find by now, and that counts as done.
    EXPECT_EQ(korvo_host_secret_delete(service, "one"), SecretAnswer::done);
    EXPECT_EQ(korvo_host_secret_read(service, "one", found), SecretAnswer::missing);
    EXPECT_EQ(korvo_host_secret_read(service, "two", found), SecretAnswer::done);
}

// gnome-keyring would ask for a password, and wait for somebody to give it.
TEST_F(SecretStore, AsksNobodyToUnlockIt)
{
    const korvo::testing::Keyring keyring(bus);
    // Must come before the lock: without an item the read below would say `missing`, not `locked`.
    ASSERT_EQ(korvo_host_secret_write(service, "one", text("first")), SecretAnswer::done);
    // "ao" and "1" announce an array with one object path, the collection to lock.
    korvo::testing::Program lock({"busctl", "--user", "call", "org.freedesktop.secrets", "/org/freedesktop/secrets",
                                  "org.freedesktop.Secret.Service", "Lock", "ao", "1",
                                  "/org/freedesktop/secrets/collection/login"},
                                 {.environment = bus.environment()});
    // The lock has to be in place before the calls below, so the program is waited for.
    ASSERT_EQ(lock.wait(), 0) << lock.errors();

    SecretBytes found;
    EXPECT_EQ(korvo_host_secret_read(service, "one", found), SecretAnswer::locked);
    EXPECT_EQ(korvo_host_secret_write(service, "one", text("second")), SecretAnswer::locked);
    // A new item needs an open collection just as a replaced one does.
    EXPECT_EQ(korvo_host_secret_write(service, "two", text("new")), SecretAnswer::locked);
    EXPECT_EQ(korvo_host_secret_delete(service, "one"), SecretAnswer::locked);
    // The write above was refused, so there is no such item, and the search finds that out even in
    // a locked keyring.
    EXPECT_EQ(korvo_host_secret_delete(service, "two"), SecretAnswer::done);
}

TEST_F(SecretStore, SaysThatThereIsNone)
{
    SecretBytes found;
    EXPECT_FALSE(korvo_host_secret_available());
    // `failed` and not `missing`: without a service nobody knows whether the item exists.
    EXPECT_EQ(korvo_host_secret_read(service, "one", found), SecretAnswer::failed);
}

} // namespace
} // namespace korvo::host
