/*
 * Gathers agent, folder and message for a new session and asks the host to start it. look() reads
 * the host's catalogue, which fills the agent menu and the offers in which run() later finds the
 * chosen agent; learnFrom() fills the folder menu from earlier sessions. obstacle() is the gate:
 * start() does nothing while it returns words. run() ends in a notice or in a call of started_.
 */
#include "app/start/NewSession.h"

#include "client/host/Refusal.h"
#include "localization/texts/start.h"

#include <algorithm>

namespace korvo {
namespace {

using protocol::Method;

constexpr std::string_view practice = "practice";
constexpr std::size_t mostFolders = 12;

// These stand in the menu also where they aren't installed.
constexpr std::string_view alwaysOffered[] = {"claude", "codex", "opencode"};

std::string lastPart(const std::string& path)
{
    // Slashes at the end are left out: in "/home/a/korvo/" `end` is 12 and `slash` is 7, which
    // gives "korvo". Without a slash npos + 1 wraps to 0 and the whole name is taken; "/" and ""
    // come back as they are.
    const std::size_t end = path.find_last_not_of('/');
    const std::size_t slash = path.rfind('/', end);
    return end == path.npos ? path : path.substr(slash + 1, end - slash);
}

} // namespace

NewSession::NewSession(std::shared_ptr<HostClient> host, HostCommands& commands,
                       std::function<void(std::string session)> started)
    : host_(std::move(host)), commands_(commands), started_(std::move(started))
{
    agent = std::string(practice);
}

void NewSession::look()
{
    tasks_.start(readCatalogue());
}

Task<> NewSession::readCatalogue()
{
    const auto catalogue = co_await host_->ask<protocol::Catalogue>({.op = Method::HostCatalog});
    // A failed read leaves the menu and the offers as they were.
    if (!catalogue)
        co_return;
    home_ = catalogue->home;
    offered_ = catalogue->providers;

    std::vector<std::shared_ptr<const AgentChoice>> choices;
    const auto add = [&](std::string id, std::string name, bool isInstalled) {
        choices.push_back(std::make_shared<const AgentChoice>(AgentChoice{std::move(id), std::move(name), isInstalled}));
    };
    // Two passes put the installed agents first. Of the others, those named in alwaysOffered
    // follow.
    for (const bool isInstalled : {true, false})
        for (const protocol::OfferedAgent& one : offered_)
            if (one.executable.has_value() == isInstalled && (isInstalled || std::ranges::count(alwaysOffered, one.id) > 0))
                add(one.id, korvo::agentName(one.provider == protocol::ProviderKind::Acp ? "acp:" + one.id : one.id), isInstalled);
    // Practice comes last and is added in any case, so choices.front() below has something to
    // refer to.
    add(std::string(practice), texts::practiceAgent(), true);
    // What the person chose stays, also when look() runs again. If the first choice isn't
    // installed, none is, and the agent stays as it was.
    if (!hasChosen_ && choices.front()->isInstalled)
        agent = choices.front()->id;
    agents = std::move(choices);
}

std::string NewSession::agentName() const
{
    for (const auto& one : agents())
        if (one->id == agent())
            return one->name;
    return texts::practiceAgent();
}

std::string NewSession::folderName() const
{
    return lastPart(folder());
}

std::string NewSession::obstacle() const
{
    // Practice needs neither a folder nor a message.
    if (isPractice())
        return "";
    if (folder().empty())
        return texts::chooseFolderFirst();
    return message().find_first_not_of(" \t\n") == std::string::npos ? texts::sayWhatToDo() : "";
}

void NewSession::choose(std::string id)
{
    hasChosen_ = true;
    agent = std::move(id);
    notice = std::string();
}

void NewSession::moveTo(std::string path)
{
    folder = std::move(path);
    notice = std::string(); // it was about another folder
}

void NewSession::learnFrom(std::span<const SessionEntryPointer> sessions)
{
    std::vector<std::shared_ptr<const FolderChoice>> found;
    for (const SessionEntryPointer& session : sessions) {
        // The first twelve different folders are taken in the order of `sessions`, so the caller's
        // order decides which they are.
        const bool isKnown = std::ranges::any_of(found, [&](const auto& one) { return one->id == session->folder; });
        if (!isKnown && !session->isPractice && !session->folder.empty() && found.size() < mostFolders)
            found.push_back(std::make_shared<const FolderChoice>(FolderChoice{session->folder, lastPart(session->folder)}));
    }
    // A folder that is already set isn't replaced. This reads `found` before it is moved away
    // below.
    if (folder().empty() && !found.empty())
        folder = found.front()->id;
    folders = std::move(found);
}

void NewSession::start()
{
    if (isStarting() || !obstacle().empty())
        return;
    // Set before the coroutine starts, so that a second call during the sending turns back at the
    // check above.
    isStarting = true;
    notice = std::string();
    tasks_.start(run());
}

Task<> NewSession::run()
{
    // An empty message gets this far only in practice, since obstacle() holds back the others.
    const std::string words = message().empty() ? texts::showMeHow() : message();
    std::string path = folder();
    // Only the tilde is replaced: with "/home/a" as home, "~/korvo" becomes "/home/a/korvo".
    if (path.starts_with("~/"))
        path.replace(0, 1, home_);
    protocol::HostRequest request{.op = Method::SessionStart, .data = words};
    const auto offered = std::ranges::find(offered_, agent(), &protocol::OfferedAgent::id);
    std::vector<std::string_view> arguments;
    if (isPractice()) {
        request.practice = true;
    } else if (offered != offered_.end()) {
        request.provider = {offered->provider, nameOf(offered->provider)};
        request.project = path;
        if (offered->executable)
            request.executable = *offered->executable;
        arguments.assign(offered->arguments.begin(), offered->arguments.end());
        if (!arguments.empty())
            request.arguments = arguments;
    }

    const auto sent = co_await outcome(commands_.send(request, {.id = Uuid::draw(systemRandom()).value()}));
    // Cleared before the result is looked at, so the person can try again after a failure as well.
    isStarting = false;
    if (!sent)
        notice = wordsOf(sent.error());
    else if (!sent->reply)
        notice = sent->reply.refusal().words();
    else if (sent->reply->target) {
        // The message is emptied only after the host has named the session; a failed or refused
        // start keeps what was written.
        message = std::string();
        started_(std::string(sent->reply->target->session));
    }
}

} // namespace korvo
