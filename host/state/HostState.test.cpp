#include "host/state/HostState.h"

#include "base/testing/Flushes.h"
#include "base/testing/TemporaryFolder.h"
#include "host/platform/StateEntries.h"

#include <csignal>
#include <fstream>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace korvo::host {
namespace {

namespace fs = std::filesystem;
using korvo::testing::Flushes;
using ::testing::HasSubstr;
using ::testing::StartsWith;

// Another process that does with a state directory what the daemon does: opens it and its store, waits, stops. It says in
// one line what became of each step.
class Daemon {
public:
    // It is killed in place of the flush that comes after `flushes` others.
    explicit Daemon(HostStateSettings settings, int flushes = -1)
    {
        int toDaemon[2];
        int fromDaemon[2];
        if (::pipe2(toDaemon, O_CLOEXEC) != 0 || ::pipe2(fromDaemon, O_CLOEXEC) != 0)
            throw std::runtime_error("no pipe");
        process_ = ::fork();
        FileDescriptor commands(toDaemon[0]);
        FileDescriptor lines(fromDaemon[1]);
        orders_ = FileDescriptor(toDaemon[1]);
        output_ = ::fdopen(fromDaemon[0], "r");
        if (process_ != 0)
            return;
        orders_.reset();
        std::atomic<int> left = flushes;
        const Flushes deadly([&](int file) {
            if (left-- == 0)
                ::kill(::getpid(), SIGKILL);
            return Flushes::reallyFlush(file);
        });
        run(settings, commands.get(), lines.get());
        ::_exit(0);
    }

    ~Daemon()
    {
        kill();
        std::fclose(output_);
    }
    Daemon(const Daemon&) = delete;
    Daemon& operator=(const Daemon&) = delete;

    std::string line()
    {
        std::array<char, 4096> line;
        return std::fgets(line.data(), line.size(), output_) ? line.data() : "";
    }

    // With as many agents left running.
    std::string stop(char agents = 0)
    {
        (void)writeAll(orders_.get(), {reinterpret_cast<const Byte*>(&agents), 1});
        std::string said = line();
        wait();
        return said;
    }

    void kill()
    {
        if (process_ > 0)
            ::kill(process_, SIGKILL);
        wait();
    }

    void wait()
    {
        if (process_ > 0)
            ::waitpid(std::exchange(process_, -1), nullptr, 0);
    }

private:
    static void run(const HostStateSettings& settings, int commands, int lines)
    {
        const auto say = [&](const std::string& text) { (void)writeAll(lines, asBytes(text + '\n')); };
        StateReport report;
        auto state = openHostState(settings, report);
        if (!state)
            return say(fmt::format("{} {}", errorName(state.error()), report.runningFrom + report.missingKeyFile));
        if (state->nothingToEnd())
            return say("nothing to end");

        SchemaCheck check = SchemaCheck::full;
        auto store = openHostStore(state->folder(), {.inspect = [&](Database& database, const StoreKeyMaterial& keys) {
                                       auto asked = state->storeInspector()(database, keys);
                                       check = asked.value_or(check);
                                       return asked;
                                   }});
        if (!store)
            return say(std::string(errorName(store.error())));
        const Outcome marked = state->markRunning(store->identity);
        if (!marked)
            return say(std::string(errorName(marked.error())));
        say(fmt::format("{} {}", store->identity.identifier.text(), check == SchemaCheck::quick ? "quick" : "full"));

        Byte agents = 0;
        if (::read(commands, &agents, 1) != 1)
            return;
        store = Error::Closed;
        std::vector<core::IncarnationId> left(agents);
        for (Byte agent = 0; agent < agents; ++agent)
            left[agent].value[0] = agent;
        const Outcome stopped = state->recordStop(left);
        say(stopped ? "stopped" : std::string(errorName(stopped.error())));
    }

    pid_t process_ = -1;
    FileDescriptor orders_;
    FILE* output_ = nullptr;
};

class StateDirectories : public ::testing::Test {
protected:
    HostStateSettings at(const char* name, StateUse use = StateUse::serve)
    {
        return {.path = folder / name, .use = use, .identityLocks = folder / "locks", .patience = {}};
    }

    // The host of this directory, after it has run and stopped.
    std::string makeHost(const char* name, char agents = 0)
    {
        Daemon daemon(at(name));
        const std::string said = daemon.line();
        EXPECT_EQ(daemon.stop(agents), "stopped\n");
        return said.substr(0, 32);
    }

    void copy(const char* from, const char* to)
    {
        fs::copy(folder / from, folder / to, fs::copy_options::recursive);
    }

    void put(const std::string& path, std::string_view content = "x")
    {
        std::ofstream(path, std::ios::binary) << content;
        ASSERT_EQ(::chmod(path.c_str(), 0600), 0);
    }

    std::set<std::string> entries(const char* name)
    {
        std::set<std::string> names;
        for (const auto& entry : fs::directory_iterator(folder / name))
            names.insert(entry.path().filename());
        return names;
    }

    korvo::testing::TemporaryFolder folder;
};

TEST_F(StateDirectories, KeepTheirHostAndSpareACleanOneTheFullCheck)
{
    Daemon first(at("state"));
    const std::string said = first.line();
    ASSERT_THAT(said, HasSubstr(" full"));
    const std::string host = said.substr(0, 32);
    EXPECT_EQ(first.stop(), "stopped\n");
    EXPECT_THAT(entries("state"), ::testing::ElementsAre("host.lifecycle", "host.lock", "host.processes", "host.sqlite",
                                                         "host.store", "host.store-check", "processes"));
    EXPECT_EQ(entries("locks").size(), 0u);
    EXPECT_EQ(entries("").size(), 3u) << "the state directory, the locks and the key";

    Daemon second(at("state"));
    EXPECT_EQ(second.line(), host + " quick\n");
    second.kill();
    Daemon third(at("state"));
    EXPECT_EQ(third.line(), host + " full\n");
    EXPECT_EQ(third.stop(2), "stopped\n");
    EXPECT_EQ(Daemon(at("state")).line(), host + " quick\n") << "after a stop that left agents running";
}

} // namespace
} // namespace korvo::host
