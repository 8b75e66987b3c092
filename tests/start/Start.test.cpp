/*
 * Starts korvo-host as its own process with chosen arguments, language and environment, and judges
 * it by exit status, output, socket replies and the files it leaves. A daemon that serves is
 * waited for until it listens and then ended with a signal; a refused one ends by itself, with
 * status 1 for a refusal and 2 for wrong usage. The tests share one layout: the state directory
 * lies in a temporary folder and the store key beside it, not inside. Several tests start the
 * daemon more than once on the same state, so the order of starts and stops matters.
 */
#include "base/testing/MessageBus.h"
#include "base/testing/Program.h"
#include "base/testing/TemporaryFolder.h"
#include "core/testing/LocalClient.h"

#include <csignal>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

// The daemon as a person starts it: what it leaves, what it says, and what it refuses.
namespace korvo {
namespace {

namespace fs = std::filesystem;
using testing::LocalClient;
using testing::Program;

using Words = std::vector<std::string>;

// The state directory isn't created here: its path is only named, and the first daemon makes it.
class Start : public ::testing::Test {
protected:
    // Puts the program in front of the arguments and the language behind the environment. It
    // doesn't wait for anything, so it serves commands that end at once as well as the daemon.
    std::unique_ptr<Program> run(Words arguments, const std::string& language = "C",
                                 std::vector<std::string> environment = {})
    {
        arguments.insert(arguments.begin(), testing::builtProgram("korvo-host"));
        environment.push_back("LC_ALL=" + language);
        return std::make_unique<Program>(std::move(arguments), testing::ProgramSettings{.environment = environment});
    }

    std::unique_ptr<Program> serve(std::vector<std::string> environment = {})
    {
        auto daemon = run({"--state-dir", state}, "C", std::move(environment));
        daemon->waitForLine("listening on " + state + "/host.sock");
        return daemon;
    }

    // Returns the exit status, which is 0 when the daemon took the signal as a request to stop.
    static int stop(Program& daemon, int signal = SIGTERM)
    {
        daemon.signal(signal);
        return daemon.wait();
    }

    // Cuts the identifier out of the reply to hello. The text searched for, "host":", is 8
    // characters long, so the 32 digits begin at host + 8. Without it the result is empty and the
    // caller's comparison of the size fails.
    std::string hostIdentifier()
    {
        const std::string reply = LocalClient(state + "/host.sock").call(R"({"id":"1","op":"hello"})");
        EXPECT_TRUE(reply.starts_with(R"({"id":"1","ok":true,)")) << reply;
        const std::size_t host = reply.find(R"("host":")");
        return host == std::string::npos ? "" : reply.substr(host + 8, 32);
    }

    // Looks next to the state directory, where the key file lies under a name that varies behind
    // its prefix. Returns an empty string if there is none.
    std::string storeKeyFile()
    {
        for (const auto& entry : fs::directory_iterator(place.path()))
            if (entry.path().filename().string().starts_with(".korvo-store-key-"))
                return entry.path();
        return {};
    }

    // Maps the path of every regular file to its bytes, so comparing two results finds files that
    // were added, removed or changed. Folders and sockets aren't in it: a new empty folder would
    // go unnoticed.
    static std::map<std::string, std::string> contentOf(const fs::path& folder)
    {
        std::map<std::string, std::string> content;
        for (const auto& entry : fs::recursive_directory_iterator(folder))
            if (entry.is_regular_file())
                content[entry.path()] = {std::istreambuf_iterator<char>(std::ifstream(entry.path()).rdbuf()), {}};
        return content;
    }

    testing::TemporaryFolder place;
    const std::string state = place / "state";
};

TEST_F(Start, MakesAHostThatStopsCleanlyAndComesBack)
{
    std::string first;
    for (const int signal : {SIGTERM, SIGINT, SIGHUP}) {
        auto daemon = serve();
        const std::string host = hostIdentifier();
        EXPECT_EQ(host.size(), 32);
        // In the first round the identifier is compared with itself; the later rounds compare with
        // the first, so it has to survive a restart.
        EXPECT_EQ(first.empty() ? host : first, host);
        first = host;
        EXPECT_EQ(stop(*daemon, signal), 0) << daemon->errors();
    }

    // A list of what may stay, not of what must: an absent file passes, an unknown one fails.
    // host.sock isn't in it, so the daemon has to remove its socket when it stops.
    const std::set<std::string> expected = {"host.sqlite",     "host.lock",        "host.authority",   "host.processes",
                                            "host.lifecycle",  "host.diagnostics", "host.store-check", "host.store",
                                            "processes",       "assets"};
    for (const auto& entry : fs::directory_iterator(state))
        EXPECT_TRUE(expected.contains(entry.path().filename())) << entry.path();
    // Besides the state directory, the key file is the only thing that may lie in the folder
    // around it.
    const std::string key = storeKeyFile();
    for (const auto& entry : fs::directory_iterator(place.path()))
        EXPECT_TRUE(entry.path() == key || entry.path() == state) << entry.path();
}

TEST_F(Start, WantsAnAgreementBeforeAnythingElse)
{
    auto daemon = serve();
    // One client for the whole exchange, because the agreement belongs to the connection. The same
    // api.list goes through at first, is refused after a hello that failed, and goes through again
    // after one that succeeded.
    LocalClient client(state + "/host.sock");
    const struct {
        const char* request;
        const char* reply;
    } exchange[] = {
        {R"({"id":"1","op":"api.list"})", R"({"id":"1","ok":true)"}, // old clients never said hello
        {R"({"id":"2","op":"hello","compatibility":{"required":["voice"]}})",
         R"({"id":"2","ok":false,"error":"RequiredCapabilityUnavailable")"},
        {R"({"id":"3","op":"api.list"})", R"({"id":"3","ok":false,"error":"NegotiationRequired")"},
        {R"({"id":"4","op":"hello"})", R"({"id":"4","ok":true)"},
        {R"({"id":"5","op":"api.list"})", R"({"id":"5","ok":true)"},
    };
    for (const auto& [request, reply] : exchange)
        EXPECT_TRUE(client.call(request).starts_with(reply)) << request;
}

TEST_F(Start, SaysWhyItCant)
{
    // The mode is set in a second step because the umask cuts the one a folder is created with:
    // under 022, 0777 would become 0755 and "shared" wouldn't be open to everyone.
    const auto folder = [&](const char* name, mode_t mode = 0700) {
        const std::string path = place / name;
        fs::create_directory(path);
        ::chmod(path.c_str(), mode);
        return path;
    };
    const auto file = [](const std::string& path) {
        std::ofstream(path) << "text";
        ::chmod(path.c_str(), 0600);
        return path;
    };
    // The folders below each have one thing wrong with them. A link to a good folder is refused as
    // a state directory, and so is a good folder whose host.store is a link.
    fs::create_symlink(folder("target"), place / "link");
    fs::create_symlink(file(place / "file"), folder("unsafe") + "/host.store");
    file(folder("restoring") + "/host.restore-pending");
    file(folder("rotating") + "/host.rotation-ready");
    file(folder("damaged") + "/host.store");
    folder("shared", 0777);
    // Has to run through the whole list: HostAlreadyRunning, here and in the languages below,
    // comes about only while this daemon uses the state.
    auto daemon = serve();

    // The error is the fixed code at the end of the message, the part a piece of the sentence
    // before it. For ListenerFailed the folder's name has 100 characters; "/host.sock" adds 10,
    // and those 110 alone exceed the 108 bytes Linux has for a socket's path.
    const struct {
        std::string_view error;
        std::string_view part; // of the explanation
        Words arguments;
    } cases[] = {
        {"InvalidStateDirectory", "must be an absolute path", {"--state-dir", "state"}},
        {"FileNotFound", "does not exist; create it", {"--state-dir", place / "missing/state"}},
        {"UnsafeStateDirectory", "is a symbolic link", {"--state-dir", place / "link"}},
        {"UnsafeStateDirectory", "is a file, not a folder", {"--state-dir", place / "file"}},
        {"UnsafeStateDirectory", "Others can open or change", {"--state-dir", folder("open", 0755)}},
        {"UnsafeStateFile", "the folder that holds the state directory", {"--state-dir", place / "shared/state"}},
        {"UnsafeStateFile", "unsafe/host.store must be a regular file", {"--state-dir", place / "unsafe"}},
        {"HostAlreadyRunning", "already using /", {"--state-dir", state}},
        {"BackupRestoreIncomplete", "Run restore again", {"--state-dir", place / "restoring"}},
        {"StoreRotationIncomplete", "Run rotate-keys again", {"--state-dir", place / "rotating"}},
        {"StoreHeaderInvalid", "host.store is damaged", {"--state-dir", place / "damaged"}},
        {"ListenerFailed", "the path is short enough", {"--state-dir", place / std::string(100, 's').c_str()}},
        {"InvalidProviderExecutable", "once per provider", {"--state-dir", state, "--provider-executable", "claude=x"}},
        {"FileNotFound", "/schemas (", {"check-provider-schema", place / "schemas"}},
        {"InvalidStoreKeyCommand", "Use korvo-host", {"store-key", "export", "--state-dir", state, "--file", "key"}},
        {"RelayNotInThisBuild", "could not start", {"--state-dir", place / "new", "--relay", "https://relay"}},
        {"RotateKeysNotInThisBuild", "could not start", {"rotate-keys", "--state-dir", place / "new"}},
    };
    for (const auto& [error, part, arguments] : cases) {
        auto refused = run(arguments);
        EXPECT_EQ(refused->wait(), 1) << error;
        EXPECT_TRUE(refused->errors().contains(part)) << refused->errors();
        // The code stands in brackets at the very end, followed by the line break, so it can be
        // found whatever language the sentence is in.
        EXPECT_TRUE(refused->errors().ends_with(fmt::format(" ({})\n", error))) << refused->errors();
    }
    // Two of the cases name this folder. Their refusal has to come before anything is created.
    EXPECT_FALSE(fs::exists(place / "new"));

    // Collects whole messages in a set, which keeps equal ones once. If one language fell back to
    // another's text, 9 would be left instead of 10.
    std::set<std::string> said;
    for (const char* language : {"de", "en", "es", "fr", "it", "ja", "ko", "pt", "zh_CN", "zh_TW"}) {
        auto refused = run({"--state-dir", state}, language);
        EXPECT_EQ(refused->wait(), 1);
        EXPECT_TRUE(refused->errors().ends_with(" (HostAlreadyRunning)\n")) << refused->errors();
        said.insert(refused->errors());
    }
    EXPECT_EQ(said.size(), 10);

    hostIdentifier(); // It served on undisturbed.
    EXPECT_EQ(stop(*daemon), 0);
}

TEST_F(Start, TakesRoomForManyFiles)
{
    // The shell sets the limit and is then replaced through exec, so the process identifier and
    // the signals are the daemon's. With sh -c, the first word after the script is $0, here the
    // program, and the next is $1, the state directory.
    const auto runWithin = [&](const std::string& limit) {
        return std::make_unique<Program>(Words{"/bin/sh", "-c", "ulimit " + limit + R"( && exec "$0" --state-dir "$1")",
                                               testing::builtProgram("korvo-host"), state},
                                         testing::ProgramSettings{.environment = {"LC_ALL=C"}});
    };
    // -S lowers only the soft limit, so the daemon may raise it again up to the hard one.
    auto daemon = runWithin("-S -n 256");
    daemon->waitForLine("listening on " + state);
    rlimit files{};
    ASSERT_EQ(::prlimit(daemon->id(), RLIMIT_NOFILE, nullptr, &files), 0);
    // It takes as much as it may, up to 10240: a hard limit of 4096 gives 4096, one of 1048576
    // gives 10240.
    EXPECT_EQ(files.rlim_cur, std::min<rlim_t>(files.rlim_max, 10'240));
    EXPECT_EQ(stop(*daemon), 0);

    // Without -S the hard limit falls too, and an ordinary process can't raise that again. The
    // daemon has to say so instead of running with 255.
    auto refused = runWithin("-n 255");
    EXPECT_EQ(refused->wait(), 1);
    EXPECT_EQ(refused->errors(), "korvo-host ran out of file descriptors; raise the limit (ulimit -n) and start again. "
                                 "(ProcessFdQuotaExceeded)\n");
}

TEST_F(Start, ShowsTheUsageForWrongWords)
{
    // No words at all, an unknown command, one word too many after --help, and two folders where
    // one is taken.
    const Words wrong[] = {{}, {"serve"}, {"--help", "me"}, {"check-provider-schema", "a", "b"}};
    for (const Words& words : wrong) {
        // The variable is set but empty, and the hint about the session still has to come: its
        // being there is enough.
        auto refused = run(words, "C", {"KORVO_AGENT="});
        EXPECT_EQ(refused->wait(), 2);
        EXPECT_TRUE(refused->errors().starts_with("You are inside a Korvo session.")) << refused->errors();
        EXPECT_TRUE(refused->errors().contains("\nusage: korvo-host --state-dir")) << refused->errors();
    }
    EXPECT_EQ(run({"--version"})->readToEnd(), "korvo-host 0.1.5 (build 9, protocol 1)\n");

    const std::string help = run({"--help"})->readToEnd();
    EXPECT_TRUE(help.starts_with("usage: korvo-host --state-dir"));
    EXPECT_TRUE(help.contains("\n  --state-dir DIR               a private folder (mode 0700) you own;"));
    EXPECT_TRUE(help.ends_with("\n  --help, --version             print this, or the version, and exit\n"));
    // Compares only the number of lines, so a translation that lost or gained an option's line
    // shows without its text being repeated here.
    EXPECT_EQ(std::ranges::count(run({"--help"}, "ja")->readToEnd(), '\n'), std::ranges::count(help, '\n'));
}

TEST_F(Start, LooksAtProgramsWithoutTheNetwork)
{
    // Python raises PermissionError when the socket is denied, and the script turns that into 7.
    // Had the socket opened, it would end with 0, and any other exception gives 1; so 7 proves
    // both the denial and that the probe passes on the program's status.
    const std::string script = "import socket\n"
                               "try: socket.socket()\n"
                               "except PermissionError: exit(7)\n";
    EXPECT_EQ(run({"offline-provider-probe", "/usr/bin/python3", "-c", script})->wait(), 7);

    auto refused = run({"offline-provider-probe", "/no/such/program"});
    // A program that can't be started gets a status of its own, apart from those the programs
    // above return.
    EXPECT_EQ(refused->wait(), 150);
    EXPECT_TRUE(refused->errors().ends_with(" (ProviderProbeFailed)\n")) << refused->errors();
}

TEST_F(Start, TakesItsKeyBack)
{
    // Starts once so that there is a state with a key, and stops before the key is handled.
    stop(*serve());
    const std::string exported = place / "exported";
    // Joins the output and the errors, so one string shows either the JSON of a success or the
    // code of a refusal.
    const auto storeKey = [&](const std::string& action) {
        auto command = run({"store-key", action, "--state-dir", state, "--file", exported});
        return command->readToEnd() + command->errors();
    };
    EXPECT_TRUE(storeKey("export").starts_with(R"({"version":1,"action":"export","provider":"key-file","key_id":")"));
    EXPECT_EQ(fs::file_size(exported), 32);
    // The second export finds the file of the first and must not write over it.
    EXPECT_TRUE(storeKey("export").ends_with("(StoreKeyFileExists)\n"));

    const std::string keyFile = storeKeyFile();
    fs::remove(keyFile);
    // Taken just before the start that is refused. The comparison after it shows that a missing
    // key leaves the state's files as they were, with no new store begun over the old one.
    const auto before = contentOf(state);
    auto refused = run({"--state-dir", state});
    EXPECT_EQ(refused->wait(), 1);
    EXPECT_TRUE(refused->errors().contains("should be in " + keyFile)) << refused->errors();
    EXPECT_EQ(contentOf(state), before);

    EXPECT_TRUE(storeKey("import").contains(R"("action":"import")"));
    EXPECT_EQ(stop(*serve()), 0);

    // Has the right length of 32 bytes but isn't the key of this store, so the refusal has to come
    // from comparing keys and not from the size.
    std::ofstream(exported) << std::string(32, 'x');
    EXPECT_TRUE(storeKey("import").ends_with("(StoreKeyMismatch)\n"));
}

TEST_F(Start, MovesItsKeyToTheKeyring)
{
    const testing::MessageBus bus;
    const testing::Keyring keyring(bus);
    // This start isn't given the bus, so the key begins as a file, which the commands below then
    // move.
    stop(*serve());
    for (int time = 0; time < 2; ++time) { // the second time it is there already
        auto move = run({"store-key", "move-to-keyring", "--state-dir", state}, "C", bus.environment());
        EXPECT_TRUE(move->readToEnd().contains(R"("provider":"secret-service")")) << move->errors();
    }
    // With no key file left, the daemon can start only with the key from the keyring. If the move
    // has already taken the file away, the path is empty and remove does nothing.
    fs::remove(storeKeyFile());
    EXPECT_EQ(stop(*serve(bus.environment())), 0);
}

} // namespace
} // namespace korvo
