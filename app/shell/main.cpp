#include "app/App.h"
#include "app/SavedData.h"
#include "app/thread/views/ShownThread.h"
#include "base/HostFolder.h"
#include "client/defaults/Settings.h"
#include "client/log/FirstFrame.h"
#include "design/Appearance.h"
#include "design/Desktop.h"
#include "design/shown/Views.h"
#include "design/shown/WindowLoop.h"
#include "localization/Language.h"

#include <QtGui/QGuiApplication>

using namespace korvo;

int main(int count, char** arguments)
{
    appBegins();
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

    App app(client, saved.conversations(), {.hostSocket = host + "/host.sock",
                                            .host = {.program = program / "korvo-host",
                                                     .arguments = {"--default-state-dir"},
                                                     .environment = {},
                                                     .log = data + "/host.log"}});
    const auto window = views.open("Korvo.App.Shell", "MainWindow", views::Shows{"app", app});
    QObject::connect(window.get(), &QQuickWindow::frameSwapped, window.get(), firstFrameIsShown, Qt::SingleShotConnection);
    return application.exec();
}
