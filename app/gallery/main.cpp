// Shows the examples that stand beside the components, *.gallery.qml in the checkout where it is started:
//
//     korvo-gallery                          in a window; a changed page is seen at once
//     korvo-gallery pictures FOLDER [NAME…]  as pictures, without a screen: light, dark, and with large text
//
// QT_SCALE_FACTOR=2 makes the pictures those of a screen with small pixels.

#include "app/gallery/views/Gallery.h"
#include "design/shown/Views.h"
#include "design/shown/WindowLoop.h"

#include <QtCore/QDir>
#include <QtCore/QDirIterator>
#include <QtCore/QFileSystemWatcher>
#include <QtGui/QGuiApplication>
#include <QtQml/QQmlComponent>
#include <fmt/format.h>

#include <algorithm>

namespace korvo {
namespace {

// Looks below the folder where the program was started, so elsewhere the list is empty. Each id is
// the file's absolute URL, which the QML engine loads and run turns back into a path to watch.
std::vector<std::shared_ptr<const GalleryPage>> findPages()
{
    std::vector<std::shared_ptr<const GalleryPage>> pages;
    for (const char* folder : {"design", "content", "app"})
        for (QDirIterator files(folder, {"*.gallery.qml"}, QDir::Files, QDirIterator::Subdirectories); files.hasNext();)
            pages.push_back(std::make_shared<GalleryPage>(
                QUrl::fromLocalFile(QFileInfo(files.next()).absoluteFilePath()).toString().toStdString()));
    // The iterator promises no order, and the gallery opens with the first page.
    std::ranges::sort(pages, {}, [](const auto& page) { return page->name(); });
    return pages;
}

struct Look {
    const char* name;
    bool isDark;
    double textScale;
};
// A page gets one picture for each look: Buttons gives Buttons-light.png, Buttons-dark.png and
// Buttons-large.png.
constexpr Look looks[] = {{"light", false, 1}, {"dark", true, 1}, {"large", false, 2}};

// Takes the pages named, or all if names is empty, and returns the program's exit code. A page
// that can't be created ends it with 1; pictures saved before that stay.
int takePictures(views::Views& views, const QString& folder, const QStringList& names)
{
    QDir().mkpath(folder);
    for (const auto& page : findPages()) {
        const QString name = QString::fromStdString(page->name());
        if (!names.isEmpty() && !names.contains(name))
            continue;
        for (const auto& [look, isDark, textScale] : looks) {
            // The look is set and delivered before the page is created, so that the page begins in
            // it.
            views.surroundings.isDark = isDark;
            views.surroundings.textScale = textScale;
            Changes::deliver();
            QQmlComponent component(&views.engine(), QUrl(QString::fromStdString(page->id)));
            // Declared before the object, so it is destroyed after it: the page is shown in the
            // window, but the unique_ptr owns it.
            QQuickWindow window;
            const std::unique_ptr<QObject> object(component.create());
            auto* const item = qobject_cast<QQuickItem*>(object.get());
            if (!item) {
                fmt::print(stderr, "{}\n", component.errorString().toStdString());
                return 1;
            }
            item->setParentItem(window.contentItem());
            window.resize(qRound(item->width()), qRound(item->height()));
            window.show();
            for (int round = 0; round < 4; ++round) // words settle, then what stands below them
                QCoreApplication::processEvents(), window.grabWindow();
            // The size may have changed while the words settled, so the window is fitted once
            // more.
            window.resize(qRound(item->width()), qRound(item->height()));
            QCoreApplication::processEvents();
            const QString file = QString("%1/%2-%3.png").arg(folder, name, look);
            window.grabWindow().save(file);
            fmt::print("{}\n", file.toStdString());
        }
    }
    return 0;
}

int run(int count, char** arguments)
{
    // Needs no screen, so it is done before there is an application.
    if (count > 1 && std::string_view(arguments[1]) == "models") {
        fmt::print("{}", views::describeModels());
        return 0;
    }
    const bool takes = count > 2 && std::string_view(arguments[1]) == "pictures";
    // Qt chooses its platform when the application is made, so this has to come first. Whoever has
    // set a platform keeps it, and then the backend isn't touched either.
    if (takes && !qEnvironmentVariableIsSet("QT_QPA_PLATFORM")) {
        qputenv("QT_QPA_PLATFORM", "offscreen");
        qputenv("QT_QUICK_BACKEND", "software");
    }
    QGuiApplication application(count, arguments);
    views::WindowLoop loop;
    views::Views views;
    if (takes) {
        views.surroundings.wantsLessMotion = true; // so that they are the same each time
        // Skips the program, the word and the folder: "pictures out Buttons" leaves Buttons.
        return takePictures(views, arguments[2], application.arguments().mid(3));
    }

    Gallery gallery(findPages(), views.theme);
    if (gallery.pages().empty()) {
        fmt::print(stderr, "Start this in a checkout: there is no *.gallery.qml here.\n");
        return 1;
    }
    QFileSystemWatcher watcher;
    for (const auto& page : gallery.pages())
        watcher.addPath(QUrl(QString::fromStdString(page->id)).toLocalFile());
    QObject::connect(&watcher, &QFileSystemWatcher::fileChanged, [&](const QString& path) {
        watcher.addPath(path); // editors put a new file in its place
        // The engine would otherwise go on using the page as it was first loaded. The cache has to
        // be empty before version tells of the change.
        views.engine().clearComponentCache();
        gallery.version = gallery.version() + 1;
    });
    const auto window = views.open("Korvo.App.Gallery", "GalleryWindow", views::Shows{"gallery", gallery},
                                   views::Shows{"surroundings", views.surroundings});
    return application.exec();
}

} // namespace
} // namespace korvo

int main(int count, char** arguments)
{
    return korvo::run(count, arguments);
}
