/*
 * Starts the desktop client: it finds the program's place on disk, chooses the language, builds
 * storage, settings and App, opens the main window and runs Qt's event loop. The locals of main
 * are built from those above them and destroyed in reverse, so their order matters. Commands reach
 * the window as function names that are invoked on it. Once the loop has ended, close() runs a
 * second, short one in which App can finish its work.
 */
#include "app/App.h"
#include "app/SavedData.h"
#include "app/session/views/ShownSession.h"
#include "base/HostFolder.h"
#include "client/defaults/Settings.h"
#include "client/log/FirstFrame.h"
#include "design/Appearance.h"
#include "design/Desktop.h"
#include "design/shown/Views.h"
#include "design/shown/WindowLoop.h"
#include "localization/Language.h"
#include "navigation/Commands.h"

#include <QtCore/QEventLoop>
#include <QtCore/QTimer>
#include <QtGui/QAccessible>
#include <QtGui/QGuiApplication>

using namespace korvo;

namespace {

// Who listens to a screen or steers it by other means needs longer to take a decision back.
class Assistance : QAccessible::ActivationObserver {
public:
    explicit Assistance(Decisions& decisions) : decisions_(decisions)
    {
        // The observer hears of changes alone, so the state that already holds is applied here
        // first.
        accessibilityActiveChanged(QAccessible::isActive());
        QAccessible::installActivationObserver(this);
    }
    ~Assistance() { QAccessible::removeActivationObserver(this); }

private:
    void accessibilityActiveChanged(bool isActive) override { decisions_.undoTime = isActive ? 20'000 : 4'000; }

    Decisions& decisions_;
};

// What was typed and decided a moment ago isn't lost with the window.
void close(App& app)
{
    QEventLoop end;
    // The coroutine reaches its captures through this lambda object, so the lambda is a named
    // local that lasts until the loop has ended.
    const auto closeApp = [&]() -> Task<> {
        (void)co_await outcome(app.close());
        end.quit();
    };
    Tasks tasks;
    // Two seconds are the limit: the loop ends then even if app.close() is still waiting for
    // something.
    QTimer::singleShot(2'000, &end, &QEventLoop::quit);
    // The zero timer starts closing from inside end.exec(). A quit() before exec() has no effect,
    // so a close that finished at once would otherwise wait out the two seconds.
    QTimer::singleShot(0, &end, [&] { tasks.start(closeApp()); });
    end.exec();
}

} // namespace

int main(int count, char** arguments)
{
    appBegins();
    // For /opt/korvo/bin/korvo this is /opt/korvo/bin, whatever the working directory, and the
    // languages are looked for in /opt/korvo/share/korvo/languages.
    const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    speak(Languages(program.parent_path() / "share/korvo/languages").choose(preferredLocales()));

    QGuiApplication application(count, arguments);
    views::WindowLoop loop;
    const std::string host = makeHostFolder().value_or("");
    const std::string data = std::filesystem::path(host).parent_path() / "client";
    LoopThread storage;
    SavedData saved(storage, data + "/sessions.sqlite");
    LoopThread client; // ends before what it saves to
    Defaults defaults(configurationFolder(), client);
    Settings settings(defaults);
    Surroundings surroundings;
    const Desktop desktop(surroundings, client);

    views::Views views;
    const Appearance appearance(settings, surroundings, views.surroundings, views.theme);
    views.share("Settings", settings);
    Commands commands;
    views.share("Commands", commands);

    const HostStart start{.program = program / "korvo-host", .arguments = {"--default-state-dir"}, .log = data + "/host.log"};
    App app(client, saved, {.hostSocket = host + "/host.sock", .host = start});
    const auto window = views.open("Korvo.App.Shell", "MainWindow", views::Shows{"app", app});
    QObject::connect(window.get(), &QQuickWindow::frameSwapped, window.get(), firstFrameIsShown, Qt::SingleShotConnection);

    // The command keeps a reference to `window` and the bare `function` pointer, so the window
    // must outlast the offers and the names must be literals.
    const auto offer = [&](const char* command, const char* function) {
        return commands.offer(command, [&window, function] { QMetaObject::invokeMethod(window.get(), function); });
    };
    const Commands::Offer offers[] = {
        offer("file.newSession", "newSession"),
        offer("file.quickOpen", "search"),
        offer("session.focusComposer", "write"),
        offer("client.window.fullscreen.toggle", "toggleFullScreen"),
        offer("client.close", "close"),
        commands.offer("session.stop", [&app] { app.screen.composer.stop(); }),
    };

    // Declared after `app`, so it stops observing before the decisions it writes to are destroyed.
    const Assistance assistance(app.screen.decisions());
    const int result = application.exec();
    close(app);
    return result;
}
