// Plays the script that base/testing/StandInAgent.h put at the end of this program's file. That header tells the script's
// language. This is linked statically and without our libraries and sanitizers, to run under any confinement.

#include <csignal>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iostream>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

using Lines = std::span<const std::string>;

[[noreturn]] void giveUp(const std::string& why)
{
    std::cerr << "stand-in agent: " << why << std::endl;
    std::exit(97);
}

std::string ownScript()
{
    std::ifstream self("/proc/self/exe", std::ios::binary);
    std::uint64_t length = 0;
    self.seekg(-static_cast<std::streamoff>(sizeof length), std::ios::end);
    const std::streamoff end = self.tellg();
    self.read(reinterpret_cast<char*>(&length), sizeof length);
    if (!self || length > static_cast<std::uint64_t>(end))
        giveUp("no script");
    std::string script(length, '\0');
    self.seekg(end - static_cast<std::streamoff>(length));
    self.read(script.data(), static_cast<std::streamsize>(length));
    return script;
}

// The lines for a start with these arguments, without comments.
std::vector<std::string> linesFor(const std::string& script, std::span<char*> arguments)
{
    std::map<std::string, std::vector<std::string>> sections;
    std::vector<std::string>* section = &sections[""];
    for (std::size_t at = 0; at < script.size();) {
        const std::size_t end = std::min(script.find('\n', at), script.size());
        std::string line = script.substr(at, end - at);
        at = end + 1;
        line.erase(0, std::min(line.find_first_not_of(' '), line.size()));
        if (line.starts_with('[') && line.ends_with(']'))
            section = &sections[line.substr(1, line.size() - 2)];
        else if (!line.empty() && !line.starts_with('#'))
            section->push_back(std::move(line));
    }
    for (const char* const argument : arguments)
        if (*argument != '\0' && sections.contains(argument))
            return sections[argument];
    return sections[""];
}

// The value of the first member of that name, as it stands there. Texts and whole objects count as one value.
std::string memberOf(const std::string& json, const std::string& name)
{
    const std::string key = '"' + name + "\":";
    std::size_t at = json.find(key);
    if (at == std::string::npos)
        giveUp("no member " + name + " in " + json);
    at = json.find_first_not_of(' ', at + key.size());
    int depth = 0;
    bool inText = false;
    for (std::size_t end = at; end < json.size(); ++end) {
        const char character = json[end];
        if (inText && character == '\\') {
            ++end;
        } else if (character == '"') {
            inText = !inText;
        } else if (!inText) {
            const bool closes = character == '}' || character == ']';
            if (depth == 0 && (closes || character == ','))
                return json.substr(at, end - at);
            depth += (character == '{' || character == '[') - closes;
        }
    }
    return json.substr(at);
}

// One connection to a host and the envelopes on it: 32 bytes of header, then the text.
class HostConnection {
public:
    void open(const std::string& path)
    {
        sockaddr_un address{};
        address.sun_family = AF_UNIX;
        path.copy(address.sun_path, sizeof address.sun_path - 1);
        if (socket_ >= 0)
            ::close(socket_);
        socket_ = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        if (::connect(socket_, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
            giveUp("no host at " + path);
    }

    std::string ask(const std::string& request)
    {
        std::string envelope("KRVE\1\0\0\1", 8);
        for (int shift = 24; shift >= 0; shift -= 8)
            envelope += static_cast<char>(request.size() >> shift);
        envelope.resize(headerLength);
        envelope += request;
        if (::send(socket_, envelope.data(), envelope.size(), MSG_NOSIGNAL) != static_cast<ssize_t>(envelope.size()))
            giveUp("the host doesn't listen");
        const std::string header = receive(headerLength);
        std::size_t length = 0;
        for (std::size_t place = 8; place < 12; ++place)
            length = length << 8 | static_cast<unsigned char>(header[place]);
        return receive(length);
    }

private:
    static constexpr std::size_t headerLength = 32;

    std::string receive(std::size_t length) const
    {
        std::string bytes(length, '\0');
        if (::recv(socket_, bytes.data(), length, MSG_WAITALL) != static_cast<ssize_t>(length))
            giveUp("the host doesn't answer");
        return bytes;
    }

    int socket_ = -1;
};

// Only a process that nobody waits for goes on. The first one stays, since it's the one that the host has started.
void leaveParentAndSession()
{
    const pid_t between = ::fork();
    if (between != 0) {
        ::waitpid(between, nullptr, 0);
        for (;;)
            ::pause();
    }
    ::setsid();
    if (::fork() != 0)
        ::_exit(0);
}

class Player {
public:
    explicit Player(std::span<char*> arguments) : arguments_(arguments.begin(), arguments.end())
    {
        std::string& joined = values_["arguments"];
        for (const char* const argument : arguments)
            joined += (joined.empty() ? "" : " ") + std::string(argument);
    }

    void play(Lines lines)
    {
        while (!lines.empty()) {
            const std::string& line = lines.front();
            lines = lines.subspan(1);
            const std::size_t space = std::min(line.find(' '), line.size());
            const std::string command = line.substr(0, space);
            const std::string rest = line.substr(std::min(space + 1, line.size()));
            if (command == "repeat")
                lines = repeat(rest, lines);
            else
                obey(command, rest);
        }
    }

private:
    void obey(const std::string& command, const std::string& rest)
    {
        if (command == ">")
            write(std::cout, rest);
        else if (command == "!")
            write(std::cerr, rest);
        else if (command == "<")
            read(rest, false);
        else if (command == "<<")
            read(rest, true);
        else if (command == "take")
            values_[rest.substr(0, rest.find(' '))] = memberOf(line_, rest.substr(rest.find(' ') + 1));
        else if (command == "connect")
            host_.open(filledIn(rest));
        else if (command == "ask")
            line_ = host_.ask(filledIn(rest));
        else if (command == "leave")
            leaveParentAndSession();
        else if (command == ">-")
            std::cout << filledIn(rest) << std::flush;
        else if (command == "hush")
            ::shutdown(STDOUT_FILENO, SHUT_WR);
        else if (command == "die")
            ::raise(std::atoi(rest.c_str()));
        else if (command == "become")
            become(rest);
        else if (command == "exit")
            std::exit(std::atoi(rest.c_str()));
        else
            giveUp("no such command: " + command);
    }

    Lines repeat(const std::string& times, Lines lines)
    {
        std::size_t length = 0;
        for (int depth = 1; length < lines.size(); ++length) {
            depth += lines[length].starts_with("repeat ") - (lines[length] == "end");
            if (depth == 0)
                break;
        }
        if (length == lines.size())
            giveUp("repeat without end");
        const long count = times == "forever" ? -1 : std::atol(times.c_str());
        for (long round = 1; count < 0 || round <= count; ++round) {
            values_["count"] = std::to_string(round);
            play(lines.first(length));
        }
        return lines.subspan(length + 1);
    }

    void write(std::ostream& to, const std::string& text)
    {
        to << filledIn(text) << std::endl;
        if (!to)
            std::exit(0); // Nobody listens any more.
    }

    void read(const std::string& part, bool passOver)
    {
        const std::string wanted = filledIn(part);
        do {
            if (!std::getline(std::cin, line_))
                giveUp("the input ended before " + wanted);
        } while (passOver && line_.find(wanted) == std::string::npos);
        if (line_.find(wanted) == std::string::npos)
            giveUp("expected " + wanted + " but got " + line_);
    }

    std::string filledIn(std::string text) const
    {
        for (std::size_t at = 0; (at = text.find("${", at)) != std::string::npos;) {
            const std::size_t end = text.find('}', at);
            if (end == std::string::npos)
                break;
            const std::string value = valueOf(text.substr(at + 2, end - at - 2));
            text.replace(at, end + 1 - at, value);
            at += value.size();
        }
        return text;
    }

    std::string valueOf(const std::string& name) const
    {
        if (const auto value = values_.find(name); value != values_.end())
            return value->second;
        const char* const variable = std::getenv(name.c_str());
        return variable != nullptr ? variable : "";
    }

    void become(std::string program)
    {
        arguments_.insert(arguments_.begin(), program.data());
        arguments_.push_back(nullptr);
        ::execv(program.c_str(), arguments_.data());
        giveUp("no program " + program);
    }

    std::vector<char*> arguments_;
    std::map<std::string, std::string> values_;
    std::string line_;
    HostConnection host_;
};

} // namespace

int main(int count, char** arguments)
{
    const std::span<char*> given(arguments + 1, static_cast<std::size_t>(count - 1));
    const std::vector<std::string> lines = linesFor(ownScript(), given);
    Player(given).play(lines);
    while (std::cin.ignore(4096)) {
    }
}
