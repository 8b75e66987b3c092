/*
 * Runs the host daemon as a child process over a temporary folder and speaks to it in JSON through
 * its socket. `serve` has to come before any request; `stop` and `crash` end the process but keep
 * the folder, so a later `serve` finds the same state. Starting a session stores its `target` as
 * raw JSON, which the later calls paste into their requests. Requests that wait for something
 * repeat themselves until the reply contains the wanted part. Replies are searched as text, with
 * `memberOf` cutting out single values, rather than parsed.
 */
#include "tests/testing/RunningHost.h"

#include "base/Text.h"
#include "tests/testing/AgentScripts.h"

#include <csignal>
#include <filesystem>
#include <fstream>
#include <poll.h>
#include <stdexcept>

namespace korvo::testing {
namespace {

// How long `askUntil` goes on asking. It is looked at between replies and doesn't cut a call
// short.
constexpr std::chrono::seconds patience{30};

} // namespace

// `variable` is a whole entry, "NAME=value". AddressSanitizer refuses to start when another
// library is loaded before its runtime, as a preloaded one is, hence the option that turns this
// check off.
std::vector<std::string> preloading(std::string_view library, std::string_view variable)
{
    return {"LD_PRELOAD=" + builtProgram(library), "ASAN_OPTIONS=verify_asan_link_order=0", std::string(variable)};
}

// Finds the first place where the quoted name is directly followed by a colon, at whatever depth,
// and then counts brackets to find where the value ends. For "a" in {"a":{"b":[1,2]},"c":3} the
// depth rises to 2, the comma between 1 and 2 is passed over, and the comma before "c" stands at
// depth 0 and ends the value: {"b":[1,2]}. A string keeps its quotation marks and escapes.
std::string memberOf(std::string_view json, std::string_view name)
{
    const std::string key = fmt::format("\"{}\":", name);
    const std::size_t start = json.find(key);
    if (start == std::string_view::npos)
        throw std::runtime_error(fmt::format("no member {} in {}", name, json));
    std::string_view value = json.substr(start + key.size());
    int depth = 0;
    bool isInText = false;
    for (std::size_t at = 0; at < value.size(); ++at) {
        const char character = value[at];
        // Steps over the escaped character too, since an escaped quotation mark doesn't end the
        // string.
        if (isInText && character == '\\')
            ++at;
        else if (character == '"')
            isInText = !isInText;
        else if (!isInText && (character == '{' || character == '['))
            ++depth;
        else if (!isInText && (character == '}' || character == ']' || character == ',')) {
            // A closing bracket at depth 0 belongs to the object around the value, so it ends the
            // value just as a comma does.
            if (depth == 0)
                return std::string(value.substr(0, at));
            depth -= character == ',' ? 0 : 1;
        }
    }
    return std::string(value);
}

RunningHost::RunningHost()
{
    // The scripted agents' programs are written into this folder, so it must exist before the
    // first session starts.
    std::filesystem::create_directory(project_);
}

RunningHost::~RunningHost()
{
    // There is no process before the first `serve` or after `stop` and `crash`.
    if (daemon_)
        daemon_->signal(SIGTERM), daemon_->wait(); // so that nothing of its agents is left
}

// Returns once the daemon has said that it listens, so that a request made right afterwards finds
// the socket. HOME lies in the temporary folder, which keeps the daemon away from the home of
// whoever runs the tests.
void RunningHost::serve(std::vector<std::string> options, std::vector<std::string> environment)
{
    std::vector<std::string> command{builtProgram("korvo-host"), "--state-dir", state_};
    command.insert(command.end(), options.begin(), options.end());
    environment.insert(environment.end(), {"LC_ALL=C", "HOME=" + project_});
    daemon_ = std::make_unique<Program>(std::move(command), ProgramSettings{.environment = std::move(environment)});
    daemon_->waitForLine("listening on " + socket());
}

void RunningHost::crash()
{
    // SIGKILL can't be caught, so the daemon gets no chance to tidy up. Waiting makes sure that it
    // is gone before another one is started on the same state.
    daemon_->signal(SIGKILL);
    daemon_->wait();
    daemon_.reset();
}

int RunningHost::stop()
{
    daemon_->signal(SIGTERM);
    const int status = daemon_->wait();
    daemon_.reset();
    return status;
}

// Each call makes a client of its own, which is why the same id "1" will do for every request.
std::string RunningHost::ask(std::string_view members)
{
    return LocalClient(socket()).call(fmt::format(R"({{"id":"1",{}}})", members));
}

// Sends the same request over one client again and again, so it suits requests that change
// nothing.
std::string RunningHost::askUntil(std::string_view members, std::string_view part)
{
    LocalClient client(socket());
    const std::string request = fmt::format(R"({{"id":"1",{}}})", members);
    const auto until = std::chrono::steady_clock::now() + patience;
    while (true) {
        std::string reply = client.call(request);
        if (reply.contains(part))
            return reply;
        // The time is checked after the reply, so there is at least one attempt. The error shows
        // the last reply and what the daemon wrote as errors, which tells a slow host from a
        // broken one.
        if (std::chrono::steady_clock::now() > until)
            throw std::runtime_error(fmt::format("never \"{}\" but\n{}\n{}", part, reply, daemon_->errors()));
        ::poll(nullptr, 0, 5); // leaves the host some of the processor
    }
}

std::string RunningHost::statusUntil(std::string_view part)
{
    return askUntil(fmt::format(R"("op":"session.status","target":{})", target), part);
}

std::string RunningHost::activityUntil(std::string_view part)
{
    return askUntil(fmt::format(R"("op":"session.activity","target":{})", target), part);
}

std::string RunningHost::history()
{
    std::string lines;
    // Goes through the pages: each is asked for after the position that the one before gave as
    // "newer_after", and a page without that member is the last.
    for (std::string after = "0"; !after.empty();) {
        const std::string page = ask(fmt::format(R"("op":"session.events","target":{},"after":{})", target, after));
        constexpr std::string_view member = R"("data_base64":")";
        // Base64 contains no quotation mark, so the next one ends the data. Moving `at` past the
        // member's name lets the next search find the following event rather than this one again.
        for (std::size_t at = page.find(member); at != std::string::npos; at = page.find(member, at)) {
            at += member.size();
            lines += asText(readBase64(std::string_view(page).substr(at, page.find('"', at) - at)).value());
            lines += '\n';
        }
        after = page.contains(R"("newer_after":)") ? memberOf(page, "newer_after") : "";
    }
    return lines;
}

std::vector<pid_t> RunningHost::agents() const
{
    std::vector<pid_t> found;
    for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
        // Entries that aren't processes, such as "self", become 0 and are dropped below. The
        // daemon has the folder in its own command line, through --state-dir, and so has to be
        // left out by its id.
        const pid_t process = std::atoi(entry.path().filename().c_str());
        std::ostringstream line;
        line << std::ifstream(entry.path() / "cmdline").rdbuf(); // of a process that may end meanwhile
        if (process > 0 && line.view().contains(place_.path().string()) && (!daemon_ || process != daemon_->id()))
            found.push_back(process);
    }
    return found;
}

// A refused start has no "target" in its reply, so `memberOf` throws there and the test stops with
// the reply in the message. A later start replaces `target`; for the earlier session a test must
// keep its own copy.
std::string RunningHost::start(std::string_view members)
{
    std::string reply = ask(fmt::format(R"("op":"session.start","command_id":"{}",{})", newCommand(), members));
    target = memberOf(reply, "target");
    return reply;
}

std::string RunningHost::startAcp(std::string_view script, std::string_view more)
{
    // The counter gives each agent a program file of its own, so a second start doesn't overwrite
    // the script of the first. `more` follows the last member directly and therefore has to begin
    // with a comma.
    const std::string program = fmt::format("{}/agent-{}", project_, ++agents_);
    putStandInAgent(program, script);
    return start(fmt::format(R"("provider":"acp","executable":"{}","project":"{}"{})", program, project_, more));
}

std::string RunningHost::startClaude(std::string_view script, std::string_view more)
{
    const std::string program = fmt::format("{}/claude-{}", project_, ++agents_);
    putClaudeCode(program, script);
    return start(fmt::format(R"("provider":"claude","executable":"{}","project":"{}"{})", program, project_, more));
}

std::string RunningHost::tell(std::string_view members)
{
    return tellAs(newCommand(), members);
}

// With the id in the caller's hands, a test can send the same command twice.
std::string RunningHost::tellAs(std::string_view command, std::string_view members)
{
    return ask(fmt::format(R"({},"command_id":"{}","target":{})", members, command, target));
}

core::SessionTarget RunningHost::session() const
{
    const auto id = [this](std::string_view name) {
        const std::string text = memberOf(target, name);
        // Takes off the quotation marks that `memberOf` leaves on a string.
        return text.substr(1, text.size() - 2);
    };
    return {HostId::fromHex(id("host")).value(), SessionId::fromHex(id("session")).value(),
            core::IncarnationId::fromHex(id("incarnation")).value()};
}

std::string_view RunningHost::acpOpening()
{
    // Lines with "<" wait for a request that contains the text, "take" keeps its id, and lines
    // with ">" answer with that id. The session id "native" given here is the one that
    // `acpReopening` expects to be asked for.
    return R"(< "method":"initialize"
              take id id
              > {"jsonrpc":"2.0","id":${id},"result":{"protocolVersion":1,"agentCapabilities":{"loadSession":true}}}
              < "method":"session/new"
              take id id
              > {"jsonrpc":"2.0","id":${id},"result":{"sessionId":"native"}}
)";
}

std::string_view RunningHost::acpReopening()
{
    return R"(< "method":"initialize"
              take id id
              > {"jsonrpc":"2.0","id":${id},"result":{"protocolVersion":1,"agentCapabilities":{"loadSession":true}}}
              < "method":"session/load","params":{"sessionId":"native"
              take id id
              > {"jsonrpc":"2.0","id":${id},"result":{}}
)";
}

} // namespace korvo::testing
