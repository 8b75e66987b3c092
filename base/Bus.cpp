/*
 * Runs an sd-bus client on an `EventLoop` and translates between D-Bus messages and `BusValue`.
 * The loop calls `process` when the descriptor is ready or the timer fires; it lets sd-bus do all
 * its pending work, which runs the `receive` callbacks, and then `wait` tells the loop what to
 * wake for next. `call` and `listen` queue messages outside that cycle and so end with `wait`
 * themselves. Reading recurses from `readAll` through `readValue` into containers, and `Writer`
 * does the reverse for arguments.
 */
#include "base/Bus.h"

#include <cerrno>
#include <limits>
#include <poll.h>
#include <systemd/sd-bus.h>

namespace korvo {
namespace {

template <auto end>
struct EndWith {
    void operator()(auto* object) const { end(object); }
};
using Slot = std::unique_ptr<sd_bus_slot, EndWith<sd_bus_slot_unref>>;
using Message = std::unique_ptr<sd_bus_message, EndWith<sd_bus_message_unref>>;

// `Wire` must have exactly the size that sd-bus writes for `type`; `Value` is the alternative of
// `BusValue` that it is kept as.
template <char type, class Wire, class Value = Wire>
BusValue readPlain(sd_bus_message* message)
{
    Wire value{};
    return sd_bus_message_read_basic(message, type, &value) > 0 ? BusValue(static_cast<Value>(value)) : BusValue();
}

template <char type>
BusValue readText(sd_bus_message* message)
{
    // The text belongs to the message, so it is copied before the message goes.
    const char* text = nullptr;
    return sd_bus_message_read_basic(message, type, &text) > 0 ? BusValue(std::string(text)) : BusValue();
}

BusList readAll(sd_bus_message* message);

BusTable readTable(sd_bus_message* message)
{
    BusTable table;
    while (sd_bus_message_enter_container(message, 'e', nullptr) > 0) {
        BusList entry = readAll(message);
        sd_bus_message_exit_container(message);
        if (entry.size() != 2)
            continue;
        // Keys of a table are texts here, so a numeric key 7 is found as "7". If a key comes
        // twice, the first entry stays.
        if (const auto* key = entry[0].as<std::string>())
            table.emplace(*key, std::move(entry[1]));
        else if (const auto number = entry[0].number())
            table.emplace(fmt::format("{}", *number), std::move(entry[1]));
    }
    return table;
}

BusValue readContainer(sd_bus_message* message, char type, const char* contents)
{
    if (sd_bus_message_enter_container(message, type, contents) <= 0)
        return {};
    BusValue value;
    // D-Bus writes a dictionary as an array of entries: for `a{sv}` the type is 'a' and the
    // contents are `{sv}`.
    if (type == 'a' && *contents == '{') {
        value = readTable(message);
    } else {
        BusList list = readAll(message);
        // A variant is unwrapped to its one value, while an array and a struct both become a list.
        if (type == 'v')
            value = list.empty() ? BusValue() : std::move(list.front());
        else
            value = std::move(list);
    }
    sd_bus_message_exit_container(message);
    return value;
}

BusValue readValue(sd_bus_message* message, char type, const char* contents)
{
    switch (type) {
    // sd-bus stores a boolean as an int, and would write past a `bool`.
    case 'b': return readPlain<'b', int, bool>(message);
    // There is no alternative of 8 or 16 bits, so small numbers are widened to 32 with their sign
    // kept.
    case 'y': return readPlain<'y', std::uint8_t, std::uint32_t>(message);
    case 'n': return readPlain<'n', std::int16_t, std::int32_t>(message);
    case 'q': return readPlain<'q', std::uint16_t, std::uint32_t>(message);
    case 'i': return readPlain<'i', std::int32_t>(message);
    case 'u': return readPlain<'u', std::uint32_t>(message);
    case 'x': return readPlain<'x', std::int64_t>(message);
    case 't': return readPlain<'t', std::uint64_t>(message);
    case 'd': return readPlain<'d', double>(message);
    case 's': return readText<'s'>(message);
    case 'o': return readText<'o'>(message);
    case 'g': return readText<'g'>(message);
    case 'a':
    case 'r':
    case 'v': return readContainer(message, type, contents);
    // The value has to be stepped over, or `readAll` would peek at the same one again and again.
    default: sd_bus_message_skip(message, nullptr); return {};
    }
}

// What is left of the message, or of the container that was entered.
BusList readAll(sd_bus_message* message)
{
    BusList values;
    char type = 0;
    const char* contents = nullptr;
    // Peeking gives 0 at the end of the entered container, not only of the message, which is what
    // lets the containers nest.
    while (sd_bus_message_peek_type(message, &type, &contents) > 0)
        values.push_back(readValue(message, type, contents));
    return values;
}

class Writer {
public:
    explicit Writer(sd_bus_message* message) : message_(message) {}

    void operator()(std::monostate) const {}
    void operator()(bool value) const { sd_bus_message_append(message_, "b", int{value}); }
    void operator()(std::int32_t value) const { sd_bus_message_append(message_, "i", value); }
    void operator()(std::uint32_t value) const { sd_bus_message_append(message_, "u", value); }
    void operator()(std::int64_t value) const { sd_bus_message_append(message_, "x", value); }
    void operator()(std::uint64_t value) const { sd_bus_message_append(message_, "t", value); }
    void operator()(double value) const { sd_bus_message_append(message_, "d", value); }
    void operator()(const std::string& value) const { sd_bus_message_append(message_, "s", value.c_str()); }

    void operator()(const BusList& list) const
    {
        // The element type is declared before any element is known, so an empty list is still a
        // valid array of texts.
        sd_bus_message_open_container(message_, 'a', "s");
        for (const BusValue& value : list)
            std::visit(*this, value);
        sd_bus_message_close_container(message_);
    }

    void operator()(const BusTable& table) const
    {
        // Indexed by the alternative held, so the order must follow that of `BusValue`: an
        // `int32_t` has index 2 and gives "i". A new alternative needs its entry at the same
        // place.
        constexpr const char* types[] = {"s", "b", "i", "u", "x", "t", "d", "s", "as", "a{sv}"};
        sd_bus_message_open_container(message_, 'a', "{sv}");
        for (const auto& [key, value] : table) {
            sd_bus_message_open_container(message_, 'e', "sv");
            (*this)(key);
            sd_bus_message_open_container(message_, 'v', types[value.index()]);
            std::visit(*this, value);
            // Closes the variant, then the entry; containers have to be closed from the inside
            // out.
            sd_bus_message_close_container(message_);
            sd_bus_message_close_container(message_);
        }
        sd_bus_message_close_container(message_);
    }

private:
    sd_bus_message* message_;
};

Error errorOf(sd_bus_message* reply)
{
    const int number = sd_bus_message_get_errno(reply);
    // These names are compared first; other errors are told apart by the errno that sd-bus assigns
    // to them. An error a service made up itself ends as `InvalidResponse`.
    if (sd_bus_message_is_method_error(reply, SD_BUS_ERROR_SERVICE_UNKNOWN) ||
        sd_bus_message_is_method_error(reply, SD_BUS_ERROR_NAME_HAS_NO_OWNER) ||
        sd_bus_message_is_method_error(reply, SD_BUS_ERROR_UNKNOWN_METHOD) ||
        sd_bus_message_is_method_error(reply, SD_BUS_ERROR_UNKNOWN_INTERFACE) ||
        sd_bus_message_is_method_error(reply, SD_BUS_ERROR_UNKNOWN_OBJECT))
        return Error::MethodNotFound;
    if (number == EACCES || number == EPERM)
        return Error::AccessDenied;
    if (number == ETIMEDOUT)
        return Error::Expired;
    return number == ECONNRESET || number == ENOTCONN ? Error::Disconnected : Error::InvalidResponse;
}

} // namespace

std::optional<double> BusValue::number() const
{
    return std::visit(
        [](const auto& value) -> std::optional<double> {
            // A bool counts as well, as 0 or 1. Integers beyond 2^53 may lose their last digits in
            // a double.
            if constexpr (std::is_arithmetic_v<std::remove_cvref_t<decltype(value)>>)
                return static_cast<double>(value);
            else
                return std::nullopt;
        },
        *this);
}

const BusValue* BusValue::find(std::string_view key) const
{
    // A value that isn't a table gives the same answer as a missing key, so lookups can't tell the
    // two apart.
    const auto* table = as<BusTable>();
    if (!table)
        return nullptr;
    const auto place = table->find(key);
    return place == table->end() ? nullptr : &place->second;
}

struct Bus::Connection {
    struct Call {
        // sd-bus hands a callback one pointer, so a call carries its own way back to the list that
        // holds it.
        Connection& connection;
        Reply reply;
        std::list<Call>::iterator place;
        // Releasing the slot cancels the callback, so a call that is destroyed can't be answered
        // any more.
        Slot slot;
    };
    struct Listener {
        Heard heard;
        Slot slot;
    };

    explicit Connection(EventLoop& eventLoop, sd_bus* opened)
        : loop(eventLoop), bus(opened), timer(loop.timer([this] { process(); }))
    {}

    void process();
    void wait();

    EventLoop& loop;
    // Members go in reverse order: timer and watch first, then the slots in both lists, and the
    // bus they belong to last.
    const std::unique_ptr<sd_bus, EndWith<sd_bus_close_unref>> bus;
    // A list, because sd-bus keeps the addresses of its elements while others come and go.
    std::list<Call> calls;
    std::list<Listener> listeners;
    EventLoop::Watch watch;
    EventLoop::Timer timer;
};

void Bus::Connection::process()
{
    int done = 0;
    // One call handles at most one step. Messages already read into sd-bus's queue don't make the
    // descriptor readable again, so stopping early would leave them lying.
    while ((done = sd_bus_process(bus.get(), nullptr)) > 0) {
    }
    if (done >= 0)
        return wait();
    watch.end(); // the bus is gone
    timer.cancel();
    // The calls are moved out first, so that a reply which makes a new call doesn't change the
    // list being walked.
    for (std::list<Call> left = std::move(calls); Call& call : left)
        call.reply(Error::Disconnected);
}

void Bus::Connection::wait()
{
    const int wanted = sd_bus_get_events(bus.get());
    // Writing is waited for only while sd-bus has output left. A socket is writable nearly all the
    // time and would keep waking the loop.
    watch.want(wanted > 0 && (wanted & POLLOUT) ? Readiness::readable | Readiness::writable : Readiness::readable);
    std::uint64_t microseconds = 0; // on the clock that the loop goes by
    // sd-bus gives the largest number when there is no deadline, which fails this test and cancels
    // the timer. The bound also keeps the product within an int64: 5,000,000 microseconds become
    // 5,000,000,000 nanoseconds.
    if (sd_bus_get_timeout(bus.get(), &microseconds) > 0 &&
        microseconds < std::uint64_t{std::numeric_limits<std::int64_t>::max()} / 1000)
        timer.at(static_cast<std::int64_t>(microseconds * 1000));
    else
        timer.cancel();
}

Bus::Bus(std::unique_ptr<Connection> connection) : connection_(std::move(connection)) {}
Bus::~Bus() = default;

Result<std::unique_ptr<Bus>> Bus::open(EventLoop& loop, Which which)
{
    sd_bus* opened = nullptr;
    if ((which == Which::session ? sd_bus_open_user(&opened) : sd_bus_open_system(&opened)) < 0)
        return Error::Disconnected;
    // Owns the bus from here on, so it is closed if the watch below can't be made.
    auto connection = std::make_unique<Connection>(loop, opened);
    // The plain pointer holds because the connection stays at one place on the heap and the watch
    // is its own member.
    connection->watch = TRY(loop.watch(sd_bus_get_fd(opened), Readiness::readable,
                                       [self = connection.get()](Readiness) { self->process(); }));
    // Opening only begins the handshake; this asks the loop for what sd-bus needs to carry it on.
    connection->wait();
    return std::unique_ptr<Bus>(new Bus(std::move(connection)));
}

void Bus::call(const Place& place, const std::string& method, const BusList& arguments, Reply reply)
{
    const auto receive = [](sd_bus_message* message, void* data, sd_bus_error*) {
        auto& calls = static_cast<Connection::Call*>(data)->connection.calls;
        std::list<Connection::Call> call;
        // Takes the call out of the shared list before its reply runs, so that the reply may make
        // calls of its own. The call ends with this local list.
        call.splice(call.end(), calls, static_cast<Connection::Call*>(data)->place);
        call.front().reply(sd_bus_message_is_method_error(message, nullptr) ? Result<BusList>(errorOf(message))
                                                                             : readAll(message));
        return 0;
    };
    sd_bus* bus = connection_->bus.get();
    sd_bus_message* made = nullptr;
    // On failure the reply runs before `call` returns, so a caller must be ready for it at once.
    if (sd_bus_message_new_method_call(bus, &made, place.service.c_str(), place.object.c_str(),
                                       place.interface.c_str(), method.c_str()) < 0)
        return reply(Error::Disconnected);
    const Message message(made);
    for (const BusValue& argument : arguments)
        std::visit(Writer(made), argument);

    auto& calls = connection_->calls;
    const auto call = calls.emplace(calls.end(), Connection::Call{*connection_, std::move(reply), {}, {}});
    // The iterator exists only once the element is in the list, and the element must be there
    // before sd-bus is given its address.
    call->place = call;
    sd_bus_slot* slot = nullptr;
    if (sd_bus_call_async(bus, &slot, made, receive, &*call, 0) < 0) {
        // Moved out first, since erasing destroys the call and its reply with it.
        Reply refused = std::move(call->reply);
        calls.erase(call);
        return refused(Error::Disconnected);
    }
    call->slot.reset(slot);
    connection_->wait();
}

void Bus::listen(const Place& place, const std::string& signal, Heard heard)
{
    const auto receive = [](sd_bus_message* message, void* data, sd_bus_error*) {
        static_cast<Connection::Listener*>(data)->heard(readAll(message));
        return 0;
    };
    // The listener goes into the list first because sd-bus keeps its address. Nothing removes it
    // before the connection ends.
    Connection::Listener& listener = connection_->listeners.emplace_back(std::move(heard), Slot());
    sd_bus_slot* slot = nullptr;
    if (sd_bus_match_signal_async(connection_->bus.get(), &slot, place.service.c_str(), place.object.c_str(),
                                  place.interface.c_str(), signal.c_str(), receive, nullptr, &listener) >= 0)
        listener.slot.reset(slot);
    connection_->wait();
}

} // namespace korvo
