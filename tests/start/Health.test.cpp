#include "base/JsonRecord.h"
#include "base/testing/Program.h"
#include "base/testing/TemporaryFolder.h"
#include "core/testing/LocalClient.h"

#include <csignal>
#include <gtest/gtest.h>

// What the real daemon tells of itself: in `stats`, in its log, and after a crash.
namespace korvo {
namespace {

using testing::LocalClient;
using testing::Program;

class Health : public ::testing::Test {
protected:
    std::unique_ptr<Program> serve(std::vector<std::string> environment = {})
    {
        environment.push_back("LC_ALL=C");
        auto daemon = std::make_unique<Program>(
            std::vector<std::string>{testing::builtProgram("korvo-host"), "--state-dir", state},
            testing::ProgramSettings{.environment = environment});
        daemon->waitForLine("listening on " + state + "/host.sock");
        return daemon;
    }

    // `stats`, with its health.
    const json::Value& ask(LocalClient& client)
    {
        reply = client.call(R"({"id":"s","op":"stats"})");
        report = json::parse(reply, arena).value();
        return *report.find("health");
    }

    static std::string textOf(const json::Value* value) { return value ? json::toText(*value).value() : "absent"; }

    testing::TemporaryFolder place;
    const std::string state = place / "state";
    std::vector<Byte> memory = std::vector<Byte>(1 << 22);
    Arena arena{memory};
    std::string reply;
    json::Value report;
};

TEST_F(Health, CountsWhatItWasAsked)
{
    auto daemon = serve({"KORVO_HOST_LOG=requests"});
    LocalClient client(state + "/host.sock");
    LocalClient other(state + "/host.sock");
    for (const char* request : {R"({"id":"1","op":"hello"})", R"({"id":"2","op":"hello"})",
                                R"({"id":"3","op":"api.describe"})", R"({"id":"4","op":"no.such"})", "nonsense"})
        client.call(request);
    other.call(R"({"id":"5","op":"api.list"})");

    const json::Value& health = ask(client);
    EXPECT_EQ(textOf(health.find("errors")),
              R"({"total":3,"other":0,"by_error":{"InvalidRequest":2,"UnknownOperation":1}})");
    EXPECT_EQ(textOf(health.find("pid")), std::to_string(daemon->id()));
    EXPECT_EQ(textOf(health.find("last_crash")), "absent");
    EXPECT_EQ(textOf(health.find("queues")->find("clients")), "2");
    EXPECT_EQ(textOf(health.find("store")->find("bytes")),
              std::to_string(std::filesystem::file_size(state + "/host.sqlite")));

    const json::Value& metrics = *report.find("metrics");
    const auto names = metrics.find("operation_names")->elements();
    std::map<std::string, std::string> counts;
    for (std::size_t method = 0; method < names.size(); ++method) {
        const std::string count = textOf(metrics.find("operation_latency")->elements()[method].find("count"));
        if (count != "0")
            counts[std::string(*names[method].string())] = count;
    }
    EXPECT_EQ(counts, (std::map<std::string, std::string>{{"hello", "2"}, {"api.describe", "1"}, {"api.list", "1"}}));

    daemon->waitForError(R"("operation":"stats")");
    daemon->signal(SIGTERM);
    EXPECT_EQ(daemon->wait(), 0);
    const std::string& log = daemon->errors();
    for (const auto& [operation, times] : {std::pair("hello", 2), {"api.describe", 2}, {"api.list", 1}, {"stats", 1}}) {
        int found = 0;
        const std::string member = fmt::format(R"("operation":"{}","correlation":")", operation);
        for (std::size_t at = 0; (at = log.find(member, at)) != log.npos; ++at)
            ++found;
        EXPECT_EQ(found, times) << operation << " in " << log; // a failure has a second line
    }
    EXPECT_TRUE(log.contains(R"("failure":"invalid_request","value":0,"error":"InvalidRequest","micros":)")) << log;
}

TEST_F(Health, TellsOfTheLastCrash)
{
    constexpr std::string_view notice =
        "Previous host shutdown was unclean. Review diagnostics with korvo doctor --bundle.\n";
    const auto serveUntil = [&](int signal) {
        auto daemon = serve();
        LocalClient client(state + "/host.sock");
        const std::string crash = textOf(ask(client).find("last_crash"));
        daemon->signal(signal);
        daemon->wait();
        return std::pair(crash, daemon->errors().contains(notice));
    };
    EXPECT_EQ(serveUntil(SIGKILL), std::pair(std::string("absent"), false));

    const auto [killed, killedNoticed] = serveUntil(SIGSEGV);
    EXPECT_TRUE(killedNoticed);
    EXPECT_TRUE(killed.ends_with(R"("build":9,"subsystem":"host","fault":"unclean_shutdown"})")) << killed;

    const auto [crashed, crashNoticed] = serveUntil(SIGTERM);
    EXPECT_TRUE(crashNoticed);
    EXPECT_TRUE(crashed.ends_with(R"("fault":"fatal_signal","signal":11})")) << crashed;

    EXPECT_EQ(serveUntil(SIGTERM), std::pair(crashed, false)) << "it ended in order, and the crash is still known";

    serveUntil(SIGKILL);
    std::filesystem::remove(state + "/host.diagnostics"); // as if it was killed before it listened
    EXPECT_TRUE(serveUntil(SIGTERM).second);
}

} // namespace
} // namespace korvo
