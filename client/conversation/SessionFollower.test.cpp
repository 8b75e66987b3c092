/*
 * Lets a follower talk to a made-up host that lies, and expects each lie to end as WrongResponse
 * with nothing saved. Liar makes connections whose `send` also produces the answers: an honest one
 * to the greeting, and to other requests the prepared reply and page. Each case has its own
 * database, loop and client, so nothing carries over. The follower has no conversation and only
 * saves.
 */
#include "client/conversation/SessionFollower.h"

#include "base/testing/TemporaryFolder.h"
#include "client/host/HostClient.h"
#include "client/host/testing/Hello.h"
#include "client/store/SavedConversations.h"
#include "core/testing/RecordEvents.h"

#include <gmock/gmock.h>

// What no host does; tests/conversation has the others.
namespace korvo {
namespace {

using namespace core;

const SessionTarget target = targetOf(1, 1);

// `members` goes in as it is, without outer braces. The target can be another session than the one
// that was asked for.
std::string replyTo(std::string_view members, const SessionTarget& session = target)
{
    return fmt::format(R"({{"id":"x",{},"target":{{"host":"{}","session":"{}","incarnation":"{}"}}}})", members,
                       session.host.text(), session.session.text(), session.incarnation.text());
}

// Answers whoever wants to follow a session in the same way each time, and then sends a page.
class Liar final : public HostRoad {
public:
    Liar(std::string reply, std::string page) : reply_(std::move(reply)), page_(std::move(page)) {}

    Task<std::unique_ptr<HostConnection>> connect() override { co_return std::make_unique<Line>(*this); }

private:
    struct Line final : HostConnection {
        explicit Line(const Liar& liar) : liar(liar) {}

        void listen(Listener given) override { listener = std::move(given); }
        void hold(bool) override {}
        void send(ByteVector envelope, std::function<void()> left) override
        {
            left();
            const EnvelopeView request = decodeEnvelopeFrame(envelope).value();
            // The greeting is answered honestly, so that the connection comes about and the lie
            // gets as far as the follower.
            const bool isHello = asText(request.payload).contains(R"("op":"hello")");
            tell(HostMessage::reply, request.correlation, isHello ? std::string(testing::helloReply) : liar.reply_);
            // It carries the request's own correlation, so the page belongs to the subscription
            // that was just answered.
            if (!isHello && !liar.page_.empty())
                tell(HostMessage::events, request.correlation, liar.page_);
        }

        void tell(std::uint8_t kind, const RequestId& to, std::string_view payload)
        {
            std::string bytes(envelopeHeaderLength + payload.size(), '\0');
            encodeEnvelope({.payload = asBytes(payload), .kind = kind, .correlation = to},
                           {reinterpret_cast<Byte*>(bytes.data()), bytes.size()})
                .value();
            // Delivered by the loop later, not from within `send`. The connection may be gone by
            // then, and the weak pointer tells so before `listener` is touched.
            Loop::current().post([this, alive = std::weak_ptr(life), bytes = std::move(bytes)] {
                if (!alive.expired())
                    listener.received(HostMessage(bytes));
            });
        }

        const Liar& liar;
        Listener listener;
        std::shared_ptr<int> life = std::make_shared<int>();
    };

    const std::string reply_;
    const std::string page_;
};

std::string pageOf(std::span<const SessionEvent> events)
{
    return std::string(asText(buildBatch(events)));
}

TEST(SessionFollower, BelievesNoLie)
{
    const std::string accepted = replyTo(R"("ok":true,"cursor":0)");
    // Left open at the end, so that the case adds the number. The cursor is 0, and a reset to 0
    // wouldn't move it.
    const std::string pruned = R"("ok":false,"error":"HistoryPruned","first_retained":1,"reset_after":)";
    // `own` has events 1 and 2. A page with only the last of them leaves out 1, which the follower
    // expects first.
    RecordEvents own(target), others(targetOf(1, 2));
    own.message({messageLine("one")}).message({messageLine("two")});
    others.message({messageLine("one")});
    const struct {
        const char* lie;
        std::string reply;
        std::string page;
    } cases[] = {
        {"to begin again where it began", replyTo(pruned + "0"), ""},
        {"a session that nobody asked for", replyTo(R"("ok":true,"cursor":0)", targetOf(1, 2)), ""},
        {"another place in it", replyTo(R"("ok":true,"cursor":5)"), ""},
        {"another session's events", accepted, pageOf(others.all())},
        {"events behind missing ones", accepted, pageOf(std::span(own.all()).last(1))},
        {"no events", accepted, "nonsense"},
    };
    for (const auto& each : cases) {
        const testing::TemporaryFolder folder;
        SocketLoop loop;
        const auto database = AppDatabase::open(folder / "client/sessions.sqlite").value();
        SavedConversations saved(*database);
        HostClient host(loop, std::make_unique<Liar>(each.reply, each.page));
        SessionFollower follower(target, host, saved, nullptr);

        std::optional<Result<FollowEnd>> end;
        // Begins at 1, so the 0 expected below can only come from the store.
        Result<std::uint64_t> cursor = 1;
        const auto follow = [&]() -> Task<> {
            end = co_await outcome(follower.follow());
            cursor = co_await outcome(saved.cursor(target));
            loop.stop();
        };
        Tasks tasks;
        tasks.start(follow());
        loop.run();
        EXPECT_EQ(end->value(), (FollowEnd{.reason = FollowEnd::Reason::Failed, .error = Error::WrongResponse}))
            << each.lie;
        EXPECT_EQ(cursor.value(), 0u) << each.lie;
    }
}

} // namespace
} // namespace korvo
