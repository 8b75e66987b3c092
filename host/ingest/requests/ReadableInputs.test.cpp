/*
 * Checks the sharing of the allowance twice: on `ReadableInputs` alone, with inputs sized to the
 * byte, and through the store, where state and row order decide who draws on it.
 */
#include "host/ingest/requests/ReadableInputs.h"

#include "host/session/testing/SessionTest.h"

namespace korvo::host {
namespace {

std::string nested(std::size_t levels)
{
    return std::string(levels, '[') + std::string(levels, ']');
}

std::string text(std::size_t size)
{
    return '"' + std::string(size - 2, 'a') + '"';
}

TEST(ReadableInputs, GoOutWholeWhileThereIsRoom)
{
    ReadableInputs inputs;
    EXPECT_TRUE(inputs.take(nested(29)).value());
    EXPECT_FALSE(inputs.take(nested(30)).value());
    // `nested(29)` is 58 bytes, so 786,374 are left. The next text takes all but 10 of them: 11
    // bytes are refused, 10 fit exactly, and then not even one byte does.
    const std::size_t left = ReadableInputs::mostBytes - nested(29).size();
    EXPECT_TRUE(inputs.take(text(left - 10)).value());
    EXPECT_FALSE(inputs.take(text(11)).value());
    EXPECT_TRUE(inputs.take(text(10)).value()) << "a smaller one that comes later still has room";
    EXPECT_FALSE(inputs.take("1").value());
    EXPECT_EQ(ReadableInputs().take("{").error(), Error::CorruptStorage);
    EXPECT_EQ(ReadableInputs().take("{} {}").error(), Error::CorruptStorage);
}

class WaitingInputs : public testing::SessionTest {};

TEST_F(WaitingInputs, AreJudgedInTheOrderOfTheirRows)
{
    const core::SessionTarget session = addSession(1);
    const auto add = [&](std::string_view id, std::string_view state, std::string_view input) {
        store->execute("INSERT INTO provider_requests(session,incarnation,id,kind,state,input) "
                       "VALUES(?,?,?,'approval',?,?)",
                       session.session.text(), session.incarnation.text(), id, state, input)
            .value();
    };
    // Two of these exceed the allowance: the first leaves 286,432 bytes, too few for the second
    // but plenty for `{}`.
    const std::string large = text(500'000);
    // It has the earliest row, so if settled requests were counted, "first" would find no room.
    add("handled", "handled", large);
    add("first", "uncertain", large);
    add("second", "pending", large);
    add("third", "pending", "{}");
    const auto isReadable = [&](std::string_view id) { return isInputReadable(*store, session, id).value(); };
    EXPECT_TRUE(isReadable("first"));
    EXPECT_FALSE(isReadable("second"));
    EXPECT_TRUE(isReadable("third"));
    EXPECT_FALSE(isReadable("handled"));
    store->execute("UPDATE provider_requests SET state='handled' WHERE id='first'").value();
    EXPECT_TRUE(isReadable("second")) << "room was made";
}

} // namespace
} // namespace korvo::host
