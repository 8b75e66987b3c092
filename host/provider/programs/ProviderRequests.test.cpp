#include "host/provider/programs/ProviderRequests.h"

#include "base/Clock.h"
#include "base/Random.h"
#include "base/testing/StandInAgent.h"
#include "base/EventLoop.h"
#include "host/process/Workers.h"
#include "host/provider/programs/SessionStartRecords.h"
#include "host/request/Answers.h"
#include "host/request/testing/TestCall.h"
#include "host/session/testing/SessionTest.h"

#include <filesystem>

namespace korvo::host {
namespace {

class ProviderRequestsTest : public testing::SessionTest, Answers {
protected:
    // Declared before `workers` and `requests`, which refer to it directly or through each other
    // and so must be destroyed first.
    std::unique_ptr<EventLoop> loop = std::move(EventLoop::open(systemClock()).value());
    ExecutablePins pins;
    // The byte 0xff occurs in no UTF-8 text, so a path with it can't be written as JSON.
    const std::string oddFolder = folder / "\xff";
    std::string reply;
    int replies = 0;
    Workers workers{*loop};
    ProviderRequests requests{{.workers = workers,
                               .answers = *this,
                               .store = *store,
                               .random = systemRandom(),
                               .pins = pins,
                               .host = {},
                               .places = {.home = folder.path(), .path = oddFolder + ':' + folder.path().string()}}};

    void answer(const ReplyAddress&, std::string_view text) override
    {
        reply = text;
        ++replies;
    }
    // Not counted in `replies`: only the text is kept, so that `ask` ends its wait for errors as
    // well.
    void refuse(const ReplyAddress&, Error error, bool, const ErrorDetail&) override { reply = errorName(error); }

    std::string ask(Result<Answer> (ProviderRequests::*handler)(Call&), std::string_view members)
    {
        testing::TestCall call(fmt::format(R"({{"id":"a",{}}})", members));
        // Emptied before the handler runs, as the text of an earlier answer would end the wait
        // below at once.
        reply.clear();
        const auto answered = (requests.*handler)(call);
        // An error found before any work is given out comes back directly, one found by the work
        // through `refuse`. Both give the error's name, so the tests needn't tell them apart.
        if (!answered)
            return std::string(errorName(answered.error()));
        // Throws because the assertions of GoogleTest that end a test can't be used in a function
        // that returns a value.
        while (reply.empty())
            if (!loop->pass(seconds(30)))
                throw std::runtime_error("the loop fails");
        return reply;
    }
};

TEST_F(ProviderRequestsTest, AnswerWithWhatIsInstalled)
{
    korvo::testing::putStandInAgent(folder / "claude", "exit 0\n[--version]\n> 2.1.303 (Claude Code)\nexit 0\n");
    std::filesystem::create_directory(oddFolder);
    korvo::testing::putStandInAgent(oddFolder + "/goose", ""); // no reply could name it
    ASSERT_TRUE(writeStartDefaults(*store, ProviderKind::Claude, ProviderSettings{.model = "opus"}));

    const std::string begin = R"({"id":"a","ok":true,"host":"00000000000000000000000000000000",)";
    const std::string claude = R"({"id":"claude","provider":"claude","executable_name":"claude","arguments":[],)"
                               R"("executable":")" + (folder / "claude") + "\",";
    // The catalogue tells `expected_version` and not `version`, as it starts no program that could
    // say which one it is. Goose lies in the folder that can't be named, and mustn't spoil the
    // reply for the others.
    const std::string all = ask(&ProviderRequests::catalogue, R"("op":"host.catalog")");
    EXPECT_TRUE(all.starts_with(begin + "\"home\":\"" + folder.path().string() + "\",\"providers\":[" + claude +
                                R"("expected_version":"2.1.303","permission_modes":[{"id":"manual",)"))
        << all;

    // The id may come as either member, and the reply has to be the same. The stored settings
    // stand at its end.
    for (const char* const member : {"name", "provider"}) {
        const std::string one = ask(&ProviderRequests::installation,
                                    fmt::format(R"("op":"host.provider","{}":"claude")", member));
        EXPECT_TRUE(one.starts_with(begin + "\"installation\":" + claude + R"("version":"2.1.303",)")) << one;
        EXPECT_TRUE(one.ends_with(R"("start_defaults":{"model":"opus"}})")) << one;
    }
    EXPECT_EQ(ask(&ProviderRequests::installation, R"("op":"host.provider","name":"unheard-of")"), "UnknownProvider");
    // Goose can't be asked without a session, whereas Codex could be but isn't installed here.
    // With an account the same request is refused before anyone looks for the program.
    EXPECT_EQ(ask(&ProviderRequests::models, R"("op":"host.models","name":"goose","path":"/")"),
              "ModelCatalogUnsupported");
    EXPECT_EQ(ask(&ProviderRequests::models, R"("op":"host.models","name":"codex","path":"/")"), "ProviderNotReady");
    EXPECT_EQ(ask(&ProviderRequests::models, R"("op":"host.models","name":"codex","path":"/","account_id":"x")"),
              "UnknownAccount");
}

TEST_F(ProviderRequestsTest, AnswerAllWhoAskTheSameAtOnce)
{
    korvo::testing::putStandInAgent(folder / "claude", "exit 0\n[--version]\n> 2.1.303 (Claude Code)\nexit 0\n");
    constexpr int askers = 100; // more than there is room for work
    // The loop doesn't run between these calls, so the first question is still waiting when the
    // others come. They join it, and none meets the limit on work.
    for (int asker = 0; asker < askers; ++asker) {
        testing::TestCall call(R"({"id":"a","op":"host.provider","name":"claude"})");
        ASSERT_TRUE(requests.installation(call));
    }
    // Only `answer` counts, so every asker must get a finding of its own; a refusal wouldn't bring
    // the number up to 100.
    while (replies < askers)
        ASSERT_TRUE(loop->pass(seconds(30)));
}

} // namespace
} // namespace korvo::host
