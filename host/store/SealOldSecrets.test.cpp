/*
 * Checks how sealOldSecrets turns the readable secrets of an existing database into sealed text.
 * The fixture migrates a database, adds the trust tables and holds the keys and the random source
 * that the sealing takes. The tests write plain rows or meta values, run the sealing on the open
 * store and then judge the result by opening a value under the context of its row, by reading the
 * column as it stands, or by searching the raw pages for the secret.
 */
#include "host/store/SealOldSecrets.h"

#include "base/testing/SeededRandom.h"
#include "host/store/Meta.h"
#include "host/store/Schema.h"
#include "host/store/SealedPlaces.h"
#include "host/store/testing/StoreTest.h"

#include <sqlite3.h>

namespace korvo::host {
namespace {

class SealOldSecrets : public testing::StoreTest {
protected:
    void SetUp() override
    {
        // The migration comes first, as the trust tables are added to the store that it returns.
        store = migrateSchema(database, SchemaCheck::full).value();
        createTrustDeviceTables(*store).value();
        // The command has the id under which the first test stores its admin result.
        store->execute("INSERT INTO commands(id,digest,session,incarnation,op,state) "
                       "VALUES('invite',X'','','','','')").value();
    }

    void invite(Sql insert, std::string_view id, std::string_view psk) { store->execute(insert, id, psk).value(); }

    std::string text(Sql select, std::string_view row)
    {
        auto found = store->prepare(select, row).value();
        EXPECT_TRUE(found.step().value()) << row;
        // Copied, because the column's bytes belong to the statement, which ends with this method.
        return std::string(found.columnText(0));
    }

    std::string opened(std::string_view context, std::string_view sealed)
    {
        // An error comes back as its name, so a failed comparison prints why the value didn't
        // open.
        const auto plain = openSealedText(keys, context, sealed);
        return plain ? std::string(plain->text()) : std::string(errorName(plain.error()));
    }

    // The pages as they are behind the cipher.
    std::string pages()
    {
        sqlite3_int64 size = 0;
        // With no flags SQLite hands out a copy that the caller owns and must give back through
        // sqlite3_free. It holds whole pages, so bytes left in unused space are searched too,
        // which no SELECT would show.
        unsigned char* bytes = sqlite3_serialize(store->handle(), "main", &size, 0);
        std::string copy(reinterpret_cast<const char*>(bytes), static_cast<std::size_t>(size));
        sqlite3_free(bytes);
        return copy;
    }

    static constexpr Sql insertRemote = "INSERT INTO remote_invites(id,psk,permission,expires_at) VALUES(?,?,'',0)";
    static constexpr Sql insertTrust =
        "INSERT INTO trust_invites(generation,id,psk,permission,expires_at) VALUES('g',?,?,'',0)";
    static constexpr Sql selectRemote = "SELECT psk FROM remote_invites WHERE id=?";
    static constexpr Sql selectTrust = "SELECT psk FROM trust_invites WHERE id=?";
    static constexpr Sql selectResult = "SELECT result FROM admin_results WHERE command=?";

    const StoreKeyMaterial keys = deriveStoreKeyMaterial(testing::pageKey(1));
    korvo::testing::SeededRandom random;
    std::unique_ptr<Store> store;
};

TEST_F(SealOldSecrets, NothingStaysReadable)
{
    // Keys are sealed as bytes, not as their digits: 64 times 'a' opens below as 32 bytes of 0xaa.
    const std::string remoteSecret(64, 'a'), remotePsk(64, 'b'), trustPsk(64, 'c');
    const std::string answer = R"({"ok":true,"invitation":{"psk":"dddddddd"}})";
    writeMetaText(*store, "remote_secret", remoteSecret).value();
    invite(insertRemote, "one", remotePsk);
    invite(insertTrust, "two", trustPsk);
    store->execute("INSERT INTO admin_results VALUES('invite','',?)", answer).value();

    // The second round meets values that are sealed already. Sealed once more, they would open to
    // a text beginning with "krvs1:" and not to the secret.
    for (int start = 0; start < 2; ++start) {
        host::sealOldSecrets(*store, keys, random).value();
        EXPECT_EQ(opened(remoteSecretContext, *readMetaText(*store, "remote_secret").value()), std::string(32, '\xaa'));
        EXPECT_EQ(opened("remote_invites/one", text(selectRemote, "one")), std::string(32, '\xbb'));
        EXPECT_EQ(opened("trust_invites/two", text(selectTrust, "two")), std::string(32, '\xcc'));
        // The answer is sealed as the text it is. Its context has 14 + 32 = 46 bytes however long
        // the command's id is, as 16 bytes of a digest stand for the id.
        EXPECT_EQ(opened(adminResultContext("invite"), text(selectResult, "invite")), answer);
        EXPECT_EQ(readMetaText(*store, "store_scrub").value(), "0");
    }
    const std::string left = pages();
    for (const std::string& secret : {remoteSecret, remotePsk, trustPsk, std::string("dddddddd")})
        EXPECT_EQ(left.find(secret), std::string::npos) << secret;
}

TEST_F(SealOldSecrets, TakesAsManyInvitationsAsThereAreAndNothingElse)
{
    const std::string key(64, '7'), upperCase(64, 'A'), zeros(64, '0');
    for (int number = 0; number < 40; ++number)
        invite(insertRemote, fmt::format("{:02}", number), key);
    invite(insertRemote, "upper", upperCase);
    invite(insertRemote, "zeros", zeros);

    host::sealOldSecrets(*store, keys, random).value();
    // Of 42 rows 40 are sealed; the other two keep their text without making the call fail.
    EXPECT_EQ(store->queryInteger("SELECT COUNT(*) FROM remote_invites WHERE psk GLOB 'krvs1:*'").value(), 40);
    EXPECT_EQ(text(selectRemote, "upper"), upperCase);
    EXPECT_EQ(text(selectRemote, "zeros"), zeros);
    EXPECT_EQ(pages().find(key), std::string::npos) << "left where a row stood before";
}

TEST_F(SealOldSecrets, DamagedRowsStopTheStartUnchanged)
{
    const std::string key(64, '7');
    invite(insertRemote, "a good one", key);
    // This id has 33 characters. Its context would have 15 + 33 = 48 bytes, within the 64 that
    // sealing takes, so that limit isn't what refuses the row.
    invite(insertRemote, std::string(33, 'x'), key);
    EXPECT_EQ(host::sealOldSecrets(*store, keys, random).error(), Error::CorruptStorage);
    // The good row was there first and is still plain: a refusal leaves no half-done work.
    EXPECT_EQ(text(selectRemote, "a good one"), key);

    // Without the damaged row, the next error can come only from the meta value.
    store->execute("DELETE FROM remote_invites").value();
    writeMetaText(*store, "remote_secret", "not a key").value();
    EXPECT_EQ(host::sealOldSecrets(*store, keys, random).error(), Error::CorruptStorage);
    EXPECT_EQ(readMetaText(*store, "remote_secret").value(), "not a key");
}

TEST_F(SealOldSecrets, LogThatIsStillReadKeepsTheMark)
{
    writeMetaText(*store, "store_scrub", "1").value();
    {
        const auto reader = Store::open(database, Store::Access::readOnly).value();
        // A statement that has given a row and isn't finished keeps its read transaction open,
        // here until the end of the block.
        auto reading = reader->prepare("SELECT * FROM meta").value();
        ASSERT_TRUE(reading.step().value());
        // Without a wait, the call fails at once instead of standing until the reader is gone.
        sqlite3_busy_timeout(store->handle(), 0);
        EXPECT_EQ(host::sealOldSecrets(*store, keys, random).error(), Error::StorageFailed);
    }
    EXPECT_EQ(readMetaText(*store, "store_scrub").value(), "1");
    // The mark that the failure left makes the next call finish the work, now that nobody reads.
    host::sealOldSecrets(*store, keys, random).value();
    EXPECT_EQ(readMetaText(*store, "store_scrub").value(), "0");
}

} // namespace
} // namespace korvo::host
