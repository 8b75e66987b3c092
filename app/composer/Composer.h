#pragma once

#include "app/composer/ComposerButton.h"
#include "client/host/HostClient.h"
#include "client/journal/DraftWriter.h"
#include "client/observe/Property.h"
#include "services/sessions/SessionEntry.h"

#include <unordered_map>

namespace korvo {

// Where the person writes to the open session: the text, the messages that wait for the agent, and the button. What is typed
// for a session stays its own, whichever is open, and is there again when the app is. On the window's thread.
class Composer {
public:
    Composer(std::shared_ptr<HostClient> host, AppDatabase& database);

    struct Waiting {
        std::string id; // of its command
        std::string text;
        bool isWhole = false; // else the host has told only its beginning

        bool operator==(const Waiting&) const = default;
    };

    Property<std::string> text;
    Property<bool> isTyping; // an input method holds letters
    Property<std::string, Composer> notice;   // what went wrong last
    Property<bool, Composer> isSending;
    Property<bool, Composer> isUnconfirmed;   // whether the last message arrived; it isn't sent again
    Property<std::vector<Waiting>, Composer> queue;
    Property<bool, Composer> isHeld;          // the queue waits for the person

    void show(SessionEntryPointer session); // the open one, whenever it changes

    std::string placeholder() const;
    std::string limit() const; // in words, when the text is longer than that
    std::string does() const;  // what the button does
    bool canPress() const;
    std::string why() const;

    void press(); // the button, or Return
    void stop();  // the agent's turn
    void check(); // whether the last message arrived

    void sendNow(int place); // of the queue
    void edit(int place);    // back into the box, which must be empty
    void remove(int place);

    void say(std::string trouble); // of the open session

    Task<> save(); // ends when all that was typed is on disk

    using Shown = Members<&Composer::text, &Composer::isTyping, &Composer::notice, &Composer::isSending,
                          &Composer::isUnconfirmed, &Composer::queue, &Composer::isHeld, &Composer::placeholder,
                          &Composer::limit, &Composer::does, &Composer::canPress, &Composer::why, &Composer::press,
                          &Composer::stop, &Composer::check, &Composer::sendNow, &Composer::edit, &Composer::remove>;

private:
    struct Command;
    struct Draft { // of a session that isn't open, and what is known of its last message
        std::string text;
        std::string notice;
        std::string unconfirmed; // the command that carried it
        std::string carried;     // its words
        bool isSending = false;
        std::optional<DraftWriter> writer;
        bool isRead = false; // what was typed before is in the text

        void keep(std::string typed);
    };

    ComposerButton button() const;
    Task<bool> tell(Command command);
    Task<> deliver(Command command);
    Task<> ask(Command command);
    Task<> readReceipt(std::string session);
    Task<> takeBack(Command command, Waiting message, bool sends);
    Command command(protocol::Method method, std::string words = "") const;

    template <class Change>
    void change(const std::string& session, Change&& change);
    void showDraft();
    void typed();
    Task<> read(std::string session);
    bool isOpen(const std::string& session) const { return session_() && session_()->id == session; }

    const std::shared_ptr<HostClient> host_;
    AppDatabase& database_;
    Property<SessionEntryPointer, Composer> session_;
    std::unordered_map<std::string, Draft> drafts_;      // by session
    std::unordered_map<std::string, std::string> texts_; // of queued messages that were sent from here, by command
    Watcher typing_{[this] { typed(); }};
    Tasks tasks_;
};

} // namespace korvo
