/*
 * Keeps one draft for each session shown and moves the open one's text between the box, the draft
 * and its writer on disk. Work that finishes after a wait goes through change() with a session's
 * id, because another session may be open by then. Messages and queue commands go out through
 * tell(), which sorts the reply into taken, not taken or unknown. After a message whose fate is
 * unknown, the button can't send until check() has found out.
 */
#include "app/composer/Composer.h"

#include "base/Uuid.h"
#include "client/host/ReceiptWord.h"
#include "client/host/Subscription.h"
#include "core/protocol/QueuedCommand.h"
#include "core/protocol/Receipt.h"
#include "localization/texts/composer.h"
#include "localization/texts/session.h"

namespace korvo {
namespace {

using protocol::CommandState;
using protocol::DeliveryTiming;
using protocol::Method;

// In bytes, as size() counts them: a text of exactly 1,048,576 still goes, one byte more is too
// long.
constexpr std::size_t longest = 1'048'576;

bool isBlank(std::string_view text)
{
    return text.find_first_not_of(" \t\r\n") == text.npos;
}

// The host can't have heard of it.
bool hasNeverLeft(Error error)
{
    return error == Error::HostUnavailable || error == Error::HostOfAnotherUser;
}

} // namespace

struct Composer::Command {
    std::string id;
    std::string session;
    core::SessionTarget target;
    Method method{};
    std::string words;
    std::optional<DeliveryTiming> when;
    std::string queued; // the command whose message is taken back
};

// Aims at the session that is open at the moment of the call, so there must be one. The fresh id
// is what a later receipt is asked for by.
Composer::Command Composer::command(Method method, std::string words) const
{
    return {.id = Uuid::draw(systemRandom()).value().lowerText(),
            .session = session_()->id,
            .target = session_()->target,
            .method = method,
            .words = std::move(words)};
}

Composer::Composer(std::shared_ptr<HostClient> host, AppDatabase& database) : host_(std::move(host)), database_(database)
{
    // The first read is what makes typing_ watch the text. No session is open yet, so nothing is
    // kept.
    typed();
}

void Composer::Draft::keep(std::string typed)
{
    text = std::move(typed);
    // Until the saved text has been read, typing stays in memory. Passed on now, it would reach
    // the writer without the saved words in front of it.
    if (isRead)
        writer->type(text);
}

void Composer::typed()
{
    // Only the text is read under the watcher, so a switch of session alone doesn't bring this
    // back.
    const std::string& words = typing_.read([this]() -> const std::string& { return text(); });
    if (session_())
        drafts_[session_()->id].keep(words);
}

Task<> Composer::read(std::string session)
{
    const std::string written = co_await drafts_[session].writer->open();
    change(session, [&](Draft& draft) {
        draft.isRead = true;
        // With "Hel" saved and "lo" typed during the wait, the box gets "Hello". isRead is already
        // set, so change() hands the whole text to the writer.
        draft.text = written + draft.text; // with what was typed meanwhile
    });
}

Task<> Composer::save()
{
    if (session_())
        drafts_[session_()->id].keep(text());
    // Collected first, because a draft added during a wait could rehash the map and spoil an
    // iterator, while pointers to its elements stay good.
    std::vector<DraftWriter*> writers; // others may come meanwhile
    for (auto& [session, draft] : drafts_)
        if (draft.isRead)
            writers.push_back(&*draft.writer);
    // outcome() holds on to a failed write, so the remaining writers still get their turn.
    for (DraftWriter* const writer : writers)
        (void)co_await outcome(writer->saved());
}

void Composer::show(SessionEntryPointer session)
{
    const SessionEntryPointer before = session_();
    const bool isOther = !before || before->id != session->id;
    // Filed under the old id while session_ still names it. After the next assignment, the box
    // counts as the new session's.
    if (before && isOther)
        drafts_[before->id].keep(text());
    session_ = std::move(session);
    if (isOther) {
        Draft& draft = drafts_[session_()->id];
        text = draft.text;
        // Only the first showing opens a writer and reads from disk. Later ones find the draft in
        // memory.
        if (!draft.writer) {
            draft.writer.emplace(database_, session_()->target.session);
            tasks_.start(read(session_()->id));
        }
    }
    std::vector<Waiting> waiting;
    bool holds = session_()->isStopped;
    for (const protocol::QueuedInput& input : session_()->queued) {
        // The host may have shortened a queued text. For a message sent from here the full words
        // are known, and it counts as whole even if the host's copy is cut.
        const auto known = texts_.find(input.command);
        waiting.push_back({input.command, known == texts_.end() ? input.text : known->second,
                           known != texts_.end() || !input.truncated});
        holds = holds || input.state == protocol::QueuedInputState::Held;
    }
    // A stopped session with an empty queue isn't held, since no message waits there.
    isHeld = holds && !waiting.empty();
    queue = std::move(waiting);
    showDraft();
}

void Composer::showDraft()
{
    const Draft& draft = drafts_[session_()->id];
    notice = draft.notice;
    isSending = draft.isSending;
    isUnconfirmed = !draft.unconfirmed.empty();
}

// Applies a change to a session's draft, open or not. For the open one the box has the latest
// text, so that is copied in first and the result is copied back. For another, only the draft and
// its writer change, and the box is left alone.
template <class Change>
void Composer::change(const std::string& session, Change&& change)
{
    Draft& draft = drafts_[session];
    if (isOpen(session))
        draft.text = text();
    change(draft);
    draft.keep(draft.text);
    if (!isOpen(session))
        return;
    text = draft.text;
    showDraft();
}

std::string Composer::placeholder() const
{
    return session_() ? texts::messageAgent(session_()->agent) : "";
}

std::string Composer::limit() const
{
    return text().size() > longest ? texts::messageTooLong() : "";
}

ComposerButton Composer::button() const
{
    const SessionEntryPointer& session = session_();
    // The default button: Send, off, without a reason.
    if (!session)
        return {};
    return ComposerButton::of({.agent = session->agent,
                               .hasText = !isBlank(text()),
                               .isTooLong = text().size() > longest,
                               .isTyping = isTyping(),
                               .isLive = session->isLive,
                               .isWorking = session->isAtWork(),
                               .hasEnded = session->hasEnded(),
                               .isSending = isSending(),
                               .isUnconfirmed = isUnconfirmed()});
}

std::string Composer::does() const
{
    return std::string(nameOf(button().does));
}

bool Composer::canPress() const
{
    return button().isOn;
}

std::string Composer::why() const
{
    return button().why;
}

void Composer::press()
{
    const ComposerButton pressed = button();
    if (!pressed.isOn)
        return;
    if (pressed.does == ComposerButton::Does::Stop)
        stop();
    else
        tasks_.start(deliver(command(Method::SessionMessage, text())));
}

void Composer::stop()
{
    // The button isn't the only way in here, so this checks for itself that there is a turn to
    // stop.
    if (session_() && session_()->isLive && session_()->isAtWork())
        tasks_.start(ask(command(Method::SessionInterrupt)));
}

void Composer::say(std::string trouble)
{
    if (session_())
        change(session_()->id, [&](Draft& draft) { draft.notice = std::move(trouble); });
}

// Whether the host has taken it. If nobody can know, this ends with the error, and the draft remembers a message's command.
Task<bool> Composer::tell(Command command)
{
    const std::string host = command.target.host.text(), run = command.target.incarnation.text();
    const std::string session = command.target.session.text();
    protocol::HostRequest request{.op = command.method,
                                  .commandId = command.id,
                                  .target = protocol::SessionReference{host, session, run}};
    if (!command.words.empty())
        request.data = command.words;
    if (!command.queued.empty())
        request.queued = command.queued;
    request.deliver = command.when;

    Subscription line = host_->follow(); // of its own, so that nothing waits for another reply
    const auto receipt = co_await outcome(line.ask<protocol::Receipt>(request));
    const bool isTaken = receipt && *receipt && (*receipt)->state != nameOf(CommandState::Failed);
    // No reply, and an error that doesn't prove the command stayed here: the host may have it or
    // not. A refusal or the state Failed, by contrast, is a certain no.
    const bool isUnknown = !receipt && !hasNeverLeft(receipt.error());
    change(command.session, [&](Draft& draft) {
        // Only a message is remembered for check(). After an interrupt or an unqueue, the error's
        // words are shown instead.
        if (isUnknown && command.method == Method::SessionMessage) {
            draft.unconfirmed = command.id;
            draft.carried = command.words;
        } else {
            draft.notice = !receipt    ? wordsOf(receipt.error())
                           : !*receipt ? receipt->refusal().words()
                           : isTaken   ? ""
                                       : texts::agentDidntTakeIt();
        }
    });
    // Ends tell() with the error, so that takeBack() can tell "nobody knows" from a plain false.
    if (isUnknown)
        co_await Outcome(receipt.error());
    co_return isTaken;
}

Task<> Composer::deliver(Command command)
{
    // Keeps the button off until the reply is in, so a second press can't send the same text
    // twice.
    change(command.session, [](Draft& draft) { draft.isSending = true; });
    const bool isTaken = (co_await outcome(tell(command))).value_or(false);
    // Stored under the id that the queue uses, which is where show() looks for the full words.
    if (isTaken)
        texts_[protocol::queuedCommand(command.id)] = command.words; // in case it has to wait
    change(command.session, [&](Draft& draft) {
        draft.isSending = false;
        // If "Run it" was sent and the box now says "Run it again", the new words stay. Only an
        // unchanged text is cleared.
        if (isTaken && draft.text == command.words)
            draft.text.clear();
    });
}

Task<> Composer::ask(Command command)
{
    co_await tell(std::move(command));
}

void Composer::check()
{
    if (session_() && isUnconfirmed())
        tasks_.start(readReceipt(session_()->id));
}

Task<> Composer::readReceipt(std::string session)
{
    const std::string command = drafts_[session].unconfirmed;
    const auto receipt =
        co_await outcome(host_->ask<ReceiptWord>({.op = Method::CommandReceipt, .commandId = command}));
    change(session, [&](Draft& draft) {
        // unconfirmed stays set in this case, so sending remains off and check() can be tried
        // again.
        if (!receipt || !*receipt) { // still nobody knows
            draft.notice = !receipt ? wordsOf(receipt.error()) : receipt->refusal().words();
            return;
        }
        const std::string_view state = (*receipt)->state;
        // A message that wasn't found or has failed stays in the box. With unconfirmed cleared, it
        // can be sent again.
        const bool hasArrived = state != ReceiptWord::notFound && state != nameOf(CommandState::Failed);
        draft.unconfirmed.clear();
        draft.notice = hasArrived ? "" : texts::lastDidntArrive();
        if (hasArrived && draft.text == draft.carried) // else something new was written meanwhile
            draft.text.clear();
    });
}

void Composer::sendNow(int place)
{
    // A shortened message is left alone, because taking it back would lose the part that the host
    // didn't tell.
    if (place >= 0 && place < std::ssize(queue()) && queue()[place].isWhole && !isSending())
        tasks_.start(takeBack(command(Method::SessionUnqueue), queue()[place], true));
}

void Composer::edit(int place)
{
    // Stricter than the button's test for text: even a single space in the box prevents this.
    if (place >= 0 && place < std::ssize(queue()) && queue()[place].isWhole && text().empty())
        tasks_.start(takeBack(command(Method::SessionUnqueue), queue()[place], false));
}

// The words are in the box before the queue lets go of them, so they are never nowhere.
Task<> Composer::takeBack(Command unqueue, Waiting message, bool sends)
{
    unqueue.queued = message.id;
    const std::string session = unqueue.session;
    // Made before the first wait, since command() aims at whichever session is open when it is
    // called.
    Command again = command(Method::SessionMessage, message.text);
    again.when = DeliveryTiming::Now;
    std::string before;
    change(session, [&](Draft& draft) {
        // With "Run it" queued and "Thanks" in the box, the box gets "Run it", an empty line and
        // "Thanks", while before keeps "Thanks" alone.
        before = std::exchange(draft.text, draft.text.empty() ? message.text : message.text + "\n\n" + draft.text);
        draft.isSending = true; // or they could be sent from there, too
    });
    const std::string joined = isOpen(session) ? text() : drafts_[session].text;
    const Result<bool> isBack = co_await outcome(tell(std::move(unqueue)));
    const bool isSent = isBack.value_or(false) && sends && (co_await outcome(tell(std::move(again)))).value_or(false);
    // The old text comes back if the message was sent again, or if the host said no and it still
    // waits in the queue. Taken back for editing, or not sent after all, the words stay in the
    // box.
    const bool isElsewhere = isSent || (isBack && !*isBack); // where nobody knows, the words stay here
    change(session, [&](Draft& draft) {
        draft.isSending = false;
        // What the person changed during the wait is not overwritten.
        if (isElsewhere && draft.text == joined)
            draft.text = before;
    });
}

void Composer::remove(int place)
{
    if (place < 0 || place >= std::ssize(queue()))
        return;
    Command unqueue = command(Method::SessionUnqueue);
    // The id is enough to remove a message, so this works for a shortened one, too.
    unqueue.queued = queue()[place].id;
    tasks_.start(ask(std::move(unqueue)));
}

} // namespace korvo
