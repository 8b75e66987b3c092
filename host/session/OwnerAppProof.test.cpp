/*
 * Plays the owner's app with keys made by OpenSSL and takes it through challenge and answer
 * against a real store. Access and OwnerAppProof share one rule here, so the tests can see what a
 * proof changes for a later request. They cover enrolment, proving again on a new connection,
 * refusals, and replacing a key where another device could object.
 */
#include "host/session/OwnerAppProof.h"

#include "base/Random.h"
#include "base/Text.h"
#include "host/platform/Peers.h"
#include "host/request/OwnerConfirmations.h"
#include "host/request/testing/TestCall.h"
#include "host/session/Access.h"
#include "host/session/SessionProcesses.h"
#include "host/session/testing/SessionTest.h"

#include <openssl/ec.h>
#include <openssl/evp.h>

namespace korvo::host {
namespace {

using testing::TestCall;

// The owner's app with a key of its own.
class App {
public:
    std::string key() const
    {
        // An uncompressed P-256 point: one leading byte, then two coordinates of 32 bytes.
        std::array<Byte, 65> point;
        std::size_t size = 0;
        EVP_PKEY_get_octet_string_param(key_.get(), "pub", point.data(), point.size(), &size);
        return hexText(point);
    }

    std::string sign(Bytes message) const
    {
        const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> signing(EVP_MD_CTX_new(), EVP_MD_CTX_free);
        // The hashing happens in here, so the message goes in whole and not as a digest.
        EVP_DigestSignInit(signing.get(), nullptr, EVP_sha256(), nullptr, key_.get());
        std::array<Byte, 80> encoded;
        std::size_t size = encoded.size();
        EVP_DigestSign(signing.get(), encoded.data(), &size, message.data(), message.size());
        // d2i_ECDSA_SIG moves the pointer that it is given, so it gets a copy.
        const Byte* place = encoded.data();
        const std::unique_ptr<ECDSA_SIG, decltype(&ECDSA_SIG_free)> pair(
            d2i_ECDSA_SIG(nullptr, &place, static_cast<long>(size)), ECDSA_SIG_free);
        std::array<Byte, 64> signature;
        // OpenSSL's signature is DER of varying length, while the host takes two numbers of 32
        // bytes. Padding keeps a short number from shifting the other.
        BN_bn2binpad(ECDSA_SIG_get0_r(pair.get()), signature.data(), 32);
        BN_bn2binpad(ECDSA_SIG_get0_s(pair.get()), signature.data() + 32, 32);
        return hexText(signature);
    }

private:
    // Made anew for each App, so two of them stand for two different keys.
    std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key_{EVP_EC_gen("P-256"), EVP_PKEY_free};
};

class OwnerAppProofTest : public testing::SessionTest {
protected:
    // What a whole proof on a connection of its own comes to.
    std::string prove(const App& app, Requester& requester, std::string_view more = {})
    {
        // A call has a requester of its own. The one with the challenge therefore has to go on to
        // the second call, and what comes of that back to the caller.
        TestCall asks(R"({"id":"a","op":"owner.app.prove"})", requester);
        const std::string reply = testing::textOf(proof.prove(asks));
        // The word and the three characters `":"` make 12; the 32 bytes after them are 64 digits.
        const std::string challenge = reply.substr(reply.find("challenge") + 12, 64);
        const auto self = korvo_host_self_identity().value();
        // Put together apart from the host's own code, so that a change of the layout there fails
        // here. Eight hex digits are the four bytes of a big-endian number.
        const std::string message = fmt::format(
            "{}{}{}{:08x}{:08x}", hexText(asBytes("korvo.owner-app-proof.v2")), hexText(asBytes(host.text())), challenge,
            static_cast<std::uint32_t>(self.id), static_cast<std::uint32_t>(self.started));
        TestCall proves(fmt::format(R"({{"id":"a","op":"owner.app.prove","app_key":"{}","app_signature":"{}"{}}})",
                                    app.key(), app.sign(readHex(message).value()), more),
                        asks.requester);
        const std::string answer = testing::textOf(proof.prove(proves));
        requester = proves.requester;
        return answer;
    }

    // Stands for a request that needs the owner, and gives Access's verdict. The requester is
    // copied back because what is remembered in it matters to the next call.
    std::string rename(Requester& requester)
    {
        TestCall call(R"({"id":"a","op":"host.rename","command_id":"c"})", requester);
        const Outcome verdict = access.check(call);
        requester = call.requester;
        return verdict ? "ok" : std::string(errorName(verdict.error()));
    }

    const HostId host = target(1).host;
    SessionProcesses sessions;
    OwnerConfirmations confirmations;
    bool isGenuine = true;
    // Asks `isGenuine` at each check, so a test can turn the program into a wrong one midway.
    OwnerAppRule rule{.isEnforced = true, .isOwnerApp = [this](const Requester&) { return isGenuine; }};
    // Built from what is declared above, and the proof from this, so the order of these members
    // matters.
    Access access{{*store, host, sessions, confirmations, rule}};
    OwnerAppProof proof{{*store, host, systemRandom(), access, rule}};
};

TEST_F(OwnerAppProofTest, OnceTheAppHasAKeyItHasToShowThatItHoldsIt)
{
    const App app;
    Requester first;
    EXPECT_EQ(rename(first), "ok") << "no key yet: the right program is enough";
    EXPECT_EQ(prove(app, first), R"({"id":"a","ok":true,"state":"enrolled"})");
    EXPECT_EQ(rename(first), "ok");

    // A new connection remembers nothing, though the key is stored by now.
    Requester second;
    EXPECT_EQ(rename(second), "OwnerProofRequired");
    EXPECT_EQ(prove(app, second), R"({"id":"a","ok":true,"state":"proven"})");
    EXPECT_EQ(rename(second), "ok") << "who asks first and proves second isn't locked out";

    // A new rule knows of no key, as after a restart, and has to learn of it from the store.
    OwnerAppRule restarted;
    ASSERT_TRUE(loadOwnerAppKey(*store, restarted));
    EXPECT_TRUE(restarted.hasKey);
}

TEST_F(OwnerAppProofTest, RefusesWhatProvesNothing)
{
    const App app;
    Requester requester;
    const std::string key = app.key();
    const auto ask = [&](std::string_view key, std::string_view signature) {
        TestCall call(fmt::format(R"({{"id":"a","op":"owner.app.prove","app_key":"{}","app_signature":"{}"}})", key,
                                  signature),
                      requester);
        return testing::textOf(proof.prove(call));
    };
    EXPECT_EQ(ask(key, app.sign(asBytes("anything"))), "OwnerProofRequired") << "without a challenge";
    // 64 bytes where 65 are needed, and next the right length with a capital digit. The signature
    // is well formed both times, so the key alone is at fault.
    EXPECT_EQ(ask(key.substr(2), std::string(128, '1')), "InvalidRequest");
    EXPECT_EQ(ask("0A" + key.substr(2), std::string(128, '1')), "InvalidRequest");
    isGenuine = false;
    EXPECT_EQ(prove(app, requester), "OwnerProofRequired") << "another program with a key of its own";
    // The signature was good, so this shows that the program is checked before the key is stored.
    EXPECT_EQ(rows("SELECT count(*) FROM owner_app_key"), "0");

    // Refused on the first call already, so no challenge is drawn for it.
    TestCall stray(R"({"id":"a","op":"owner.app.prove"})", {.limited = true});
    EXPECT_EQ(testing::textOf(proof.prove(stray)), "OwnerProofRequired");
}

TEST_F(OwnerAppProofTest, AnotherKeyNeedsTheOwnersWordWhereADeviceCanGiveIt)
{
    Requester requester;
    prove(App(), requester);
    // From here on there is an approved device, so a new key is no longer free to take.
    store->execute("INSERT INTO remote_devices VALUES('d','Phone','approved','control','control','e',1)").value();
    const App other;
    // This key's signature is good; the refusal comes from asking for the owner's word. With the
    // process and its start filled in, the same request gets as far as needing a confirmation.
    EXPECT_EQ(prove(other, requester), "OwnerProofRequired");
    const auto self = korvo_host_self_identity().value();
    requester.process = self.id;
    requester.processStart = self.started;
    const std::string id(32, 'a');
    EXPECT_EQ(prove(other, requester, fmt::format(R"(,"owner_confirmation":"{}")", id)), "OwnerConfirmationRequired");
    // Now mayTakeKey lets the key through without looking for devices.
    rule.isEnforced = false;
    EXPECT_EQ(prove(other, requester), R"({"id":"a","ok":true,"state":"replaced"})");
}

} // namespace
} // namespace korvo::host
