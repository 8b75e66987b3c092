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
    LoopThread client;
    Defaults defaults(configurationFolder(), client);
    Settings settings(defaults);
    Surroundings surroundings;
    const Desktop desktop(surroundings, client);

    views::Views views;
    const Appearance appearance(settings, surroundings, views.surroundings, views.theme);
    views.share("Settings", settings);
    const auto window = views.open("Korvo.App.Shell", "MainWindow");
    QObject::connect(window.get(), &QQuickWindow::frameSwapped, window.get(), firstFrameIsShown, Qt::SingleShotConnection);
    return application.exec();
}
