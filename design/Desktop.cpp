/*
 * Listens to the settings portal and the power profiles on one thread and hands the result to
 * surroundings that belong to another. The listener gathers raw values, turns them into wishes and
 * stores these in a home that both sides share, then posts a task to the owner's loop that copies
 * them into the properties. The constructor waits a limited time for the first wishes. The
 * destructor first cuts the home off from the surroundings, then has the listener destroyed on its
 * own loop.
 */
#include "design/Desktop.h"

#include "base/Bus.h"

#include <condition_variable>
#include <latch>
#include <mutex>

namespace korvo {
namespace {

// Plain values, so they can cross threads and be compared, unlike the properties they end up in.
struct Wishes {
    bool isDark = false;
    bool wantsContrast = false;
    bool wantsLessMotion = false;
    bool savesPower = false;
    double textScale = 1;

    bool operator==(const Wishes&) const = default;
};

const Bus::Place portal{"org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
                        "org.freedesktop.portal.Settings"};

// Newer and older releases of the same service.
const Bus::Place powerProfiles[] = {
    {"org.freedesktop.UPower.PowerProfiles", "/org/freedesktop/UPower/PowerProfiles",
     "org.freedesktop.UPower.PowerProfiles"},
    {"net.hadess.PowerProfiles", "/net/hadess/PowerProfiles", "net.hadess.PowerProfiles"},
};

constexpr const char* common = "org.freedesktop.appearance";
constexpr const char* gnome = "org.gnome.desktop.interface";
constexpr const char* gnomeAccess = "org.gnome.desktop.a11y.interface";

// What the portal said, by group and key. GNOME's own keys count where it has no common one.
class PortalSettings {
public:
    void set(const std::string& group, const std::string& key, const BusValue& value) { values_[{group, key}] = value; }

    Wishes wishes() const
    {
        // A common key that is present decides alone: contrast 0 gives false even if GNOME's
        // high-contrast is true.
        const auto contrast = number(common, "contrast");
        const auto motion = number(common, "reduced-motion");
        return {.isDark = scheme() == 1,
                .wantsContrast = contrast ? *contrast == 1 : is(gnomeAccess, "high-contrast", true),
                .wantsLessMotion = motion ? *motion == 1 : is(gnome, "enable-animations", false),
                .textScale = std::clamp(number(gnome, "text-scaling-factor").value_or(1), 0.5, 3.0)};
    }

private:
    const BusValue* find(const char* group, const char* key) const
    {
        const auto place = values_.find({group, key});
        return place == values_.end() ? nullptr : &place->second;
    }
    std::optional<double> number(const char* group, const char* key) const
    {
        const BusValue* value = find(group, key);
        return value ? value->number() : std::nullopt;
    }
    bool is(const char* group, const char* key, const BusValue& wanted) const
    {
        const BusValue* value = find(group, key);
        return value && *value == wanted;
    }
    double scheme() const // 1 is dark, 2 light
    {
        // GNOME's answer turns into 1 or 0 here. It is asked only if the common key has no number;
        // a common 0 stands and isn't dark.
        return number(common, "color-scheme").value_or(is(gnome, "color-scheme", "prefer-dark"));
    }

    std::map<std::pair<std::string, std::string>, BusValue> values_;
};

} // namespace

// Where the listener brings what it has heard.
struct Desktop::Home {
    Loop& loop;
    Surroundings* surroundings; // none once their owner is gone

    // Guards the wishes and isAnswered, which the listener's thread writes and the owner's thread
    // reads, and the pointer above.
    std::mutex mutex;
    std::condition_variable answered;
    bool isAnswered = false;
    Wishes wishes;

    // Runs on the owner's thread, as it sets properties that others there follow.
    void take()
    {
        const std::scoped_lock lock(mutex);
        if (!surroundings)
            return;
        surroundings->isDark = wishes.isDark;
        surroundings->wantsContrast = wishes.wantsContrast;
        surroundings->wantsLessMotion = wishes.wantsLessMotion;
        surroundings->savesPower = wishes.savesPower;
        surroundings->textScale = wishes.textScale;
    }
};

class Desktop::Listener {
public:
    Listener(EventLoop& loop, std::shared_ptr<Home> home) : home_(std::move(home))
    {
        if (auto bus = Bus::open(loop, Bus::Which::session)) {
            session_ = *std::move(bus);
            askPortal();
        } else {
            // Without a session bus no answer will come, so the plain wishes count as one and the
            // constructor needn't wait out its patience.
            beginToTell();
        }
        if (auto bus = Bus::open(loop, Bus::Which::system)) {
            system_ = *std::move(bus);
            for (const Bus::Place& place : powerProfiles)
                askForPower(place);
        }
    }

private:
    void askPortal()
    {
        // Listening starts before the question is asked, so that no change in between is lost.
        // Such a change is kept, but told only with the answer.
        session_->listen(portal, "SettingChanged", [this](const BusList& change) {
            if (change.size() == 3 && change[0].as<std::string>() && change[1].as<std::string>()) {
                settings_.set(*change[0].as<std::string>(), *change[1].as<std::string>(), change[2]);
                tell();
            }
        });
        session_->call(portal, "ReadAll", {BusList{common, gnome, gnomeAccess}}, [this](const Result<BusList>& reply) {
            // A failed, empty or odd reply leaves no groups. It still counts as an answer, or
            // tell() would stay silent for good.
            const BusTable* groups = reply && !reply->empty() ? reply->front().as<BusTable>() : nullptr;
            for (const auto& [group, keys] : groups ? *groups : BusTable())
                if (const BusTable* table = keys.as<BusTable>())
                    for (const auto& [key, value] : *table)
                        settings_.set(group, key, value);
            beginToTell();
        });
    }

    void askForPower(const Bus::Place& place)
    {
        const Bus::Place properties{place.service, place.object, "org.freedesktop.DBus.Properties"};
        const auto take = [this](const BusValue* profile) {
            // No profile in a signal, or a service that doesn't answer, leaves the last known
            // state alone. Both services write the same flag, so one that is absent can't undo
            // what the other said.
            if (!profile)
                return;
            savesPower_ = *profile == BusValue("power-saver");
            tell();
        };
        system_->listen(properties, "PropertiesChanged", [take](const BusList& change) {
            // The second part of this signal is the table of changed properties.
            take(change.size() > 1 ? change[1].find("ActiveProfile") : nullptr);
        });
        system_->call(properties, "Get", {place.interface, "ActiveProfile"}, [take](const Result<BusList>& reply) {
            take(reply && !reply->empty() ? &reply->front() : nullptr);
        });
    }

    void beginToTell()
    {
        hasAnswer_ = true;
        tell();
    }

    // Only once the portal has said something: whoever waits takes the first that is told for all of it.
    void tell()
    {
        if (!hasAnswer_)
            return;
        Wishes wishes = settings_.wishes();
        wishes.savesPower = savesPower_;
        {
            const std::scoped_lock lock(home_->mutex);
            // The exchange comes first, so the first answer always goes through, even if it equals
            // the plain wishes; later ones only if something differs.
            if (std::exchange(home_->isAnswered, true) && wishes == home_->wishes)
                return;
            home_->wishes = wishes;
        }
        home_->answered.notify_one();
        // The task holds the home itself, not the listener, so it may still run after both the
        // listener and the desktop are gone.
        home_->loop.post([home = home_] { home->take(); });
    }

    const std::shared_ptr<Home> home_;
    PortalSettings settings_;
    bool hasAnswer_ = false;
    bool savesPower_ = false;
    // Declared last and so destroyed first, while the fields that their handlers write to still
    // exist.
    std::unique_ptr<Bus> session_, system_;
};

Desktop::Desktop(Surroundings& surroundings, SocketLoop& listener, std::chrono::milliseconds patience)
    : loop_(listener), home_(new Home{.loop = Loop::current(), .surroundings = &surroundings})
{
    // The listener is made on the loop where its handlers will run.
    loop_.post([this] { listener_ = std::make_unique<Listener>(loop_.events(), home_); });
    {
        std::unique_lock lock(home_->mutex);
        // The condition covers an answer that came before the wait, and wakings without cause.
        home_->answered.wait_for(lock, patience, [this] { return home_->isAnswered; });
    }
    // After a timeout this takes the plain wishes; the late answer arrives through the loop.
    home_->take();
}

Desktop::~Desktop()
{
    {
        const std::scoped_lock lock(home_->mutex);
        // A take() that is still queued on the owner's loop now finds nothing to write to.
        home_->surroundings = nullptr;
    }
    // The task refers to this object and to the latch, so both must stay until it has run. The
    // listener's loop must therefore still be running, and this can't be called from its thread.
    std::latch done(1);
    loop_.post([&] {
        listener_.reset();
        done.count_down();
    });
    done.wait();
}

} // namespace korvo
