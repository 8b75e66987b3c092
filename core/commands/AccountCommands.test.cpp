/*
 * Calls the C function for cancelling a login attempt through its raw pointers and lengths, and
 * compares status and text together. A helper supplies separate buffers for the ordinary cases.
 * The last checks place the pointers by hand, so that memory regions overlap or the length pointer
 * is null.
 */
#include "base/Bytes.h"
#include "core/korvo_core.h"

#include <gmock/gmock.h>

namespace korvo::core {
namespace {

struct Command {
    korvo_status status;
    std::string text;
    friend bool operator==(const Command&, const Command&) = default;
};

Command cancel(std::string_view id, std::string_view account, std::string_view attempt, std::size_t capacity = 1'000,
               std::size_t scratchLength = 524'288)
{
    ByteVector scratch(scratchLength);
    Command command{0, std::string(capacity, '.')};
    // Starts at a value other than 0, so that an empty text in the result shows that the call
    // itself set the length.
    std::size_t written = 9;
    command.status = korvo_native_account_cancel_for_attempt(
        asBytes(id).data(), id.size(), asBytes(account).data(), account.size(), asBytes(attempt).data(), attempt.size(),
        scratch.data(), scratch.size(), reinterpret_cast<Byte*>(command.text.data()), capacity, &written);
    // A length of 0 has to mean that the output wasn't touched, so the dots must still be there.
    EXPECT_TRUE(written != 0 || command.text == std::string(capacity, '.'));
    command.text.resize(written);
    return command;
}

TEST(AccountCancelCommand, NamesTheAttempt)
{
    constexpr std::string_view expected = R"({"id":"A-1","command_id":"A-1","op":"host.accounts.cancel",)"
                                          R"("account_id":"account","login_attempt":"try_2"})";
    EXPECT_EQ(cancel("A-1", "account", "try_2"), (Command{0, std::string(expected)}));
    const std::string longest(64, 'z');
    // Both capacities are exact fits: 88 fixed bytes plus four identifiers, since `id` appears
    // twice. That is 88 + 4 * 64 = 344, and 88 + 4 * 1 = 92 below.
    EXPECT_EQ(cancel(longest, longest, longest, 344).text.size(), 344u);
    EXPECT_EQ(cancel("a", "b", "c", 92).text.size(), 92u);
}

TEST(AccountCancelCommand, IsRefusedWithItsReason)
{
    for (const std::string& bad : {std::string(), std::string(65, 'a'), std::string("a.b"), std::string("a b"),
                                   std::string("a\"b"), std::string("\xC3\xA4")}) {
        EXPECT_EQ(cancel(bad, "b", "c"), (Command{KORVO_INVALID_ARGUMENT, ""}));
        EXPECT_EQ(cancel("a", bad, "c"), (Command{KORVO_INVALID_ARGUMENT, ""}));
        EXPECT_EQ(cancel("a", "b", bad), (Command{KORVO_INVALID_ARGUMENT, ""}));
    }
    // One byte less than the 92 that are needed.
    EXPECT_EQ(cancel("a", "b", "c", 91), (Command{KORVO_TOO_SHORT, ""}));
    EXPECT_EQ(cancel("a", "b", "c", 0), (Command{KORVO_TOO_SHORT, ""}));
    // The output would do here, but 60 bytes of scratch can't hold the command. The caller gets
    // the same status for both.
    EXPECT_EQ(cancel("a", "b", "c", 92, 60), (Command{KORVO_TOO_SHORT, ""}));

    std::array<Byte, 200> memory{'a'};
    std::size_t written = 9;
    const auto call = [&](Byte* scratch, Byte* output, std::size_t* length) {
        return korvo_native_account_cancel_for_attempt(memory.data(), 1, memory.data(), 1, memory.data(), 1, scratch,
                                                       50, output, 50, length);
    };
    // The scratch memory covers byte 0, where the identifiers lie.
    EXPECT_EQ(call(memory.data(), memory.data() + 100, &written), KORVO_INVALID_ARGUMENT);
    // The scratch memory ends with byte 149 and the output begins with it: one shared byte is
    // enough for a refusal.
    EXPECT_EQ(call(memory.data() + 100, memory.data() + 149, &written), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(call(memory.data() + 50, memory.data() + 100, nullptr), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(written, 9u) << "the checks of the arguments come before it is set";
}

} // namespace
} // namespace korvo::core
