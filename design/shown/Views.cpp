/*
 * Prepares the QML engine that the windows share, and opens windows from QML in the program's
 * resources. The constructor chooses a renderer, loads the fonts and registers the models and the
 * theme, all before a view can ask for them. After that, open creates a window with its
 * controllers as initial properties and makes it their parent.
 */
#include "design/shown/Views.h"

#include "design/shown/ThemeShape.h"

#include <QtCore/QDir>
#include <QtCore/QDirIterator>
#include <QtGui/QFontDatabase>
#include <QtQml/QQmlComponent>

namespace korvo::views {
namespace {

// Without a GPU, Qt's own software renderer is far quicker than a program that plays one: it redraws only what changed.
void chooseRenderer()
{
    // A choice made in the environment wins. The renderD* entries are device nodes, which QDir
    // lists only with the System filter.
    const bool isChosen = qEnvironmentVariableIsSet("QT_QUICK_BACKEND") || qEnvironmentVariableIsSet("QSG_RHI_BACKEND");
    if (!isChosen && QDir("/dev/dri").entryList({"renderD*"}, QDir::System).isEmpty())
        QQuickWindow::setGraphicsApi(QSGRendererInterface::Software);
}

} // namespace

Views::Views()
{
    // Qt takes a graphics API only before the first window is made.
    chooseRenderer();
    for (QDirIterator fonts(":/fonts"); fonts.hasNext();)
        QFontDatabase::addApplicationFont(fonts.next());

    engine_.addImportPath(":/");
    for (const Model& model : Models::all())
        model.add(model.name);
    share("Theme", theme);
}

void Views::share(const char* name, QObject* object)
{
    qmlRegisterSingletonInstance("Korvo.Models", 1, 0, name, object);
}

std::unique_ptr<QQuickWindow> Views::open(const char* module, const char* view, Shown shown)
{
    // "Korvo.App.Shell" and "MainWindow" give qrc:/Korvo/App/Shell/MainWindow.qml.
    const QString folder = QString(module).replace('.', '/');
    QQmlComponent component(&engine_, QUrl(QString("qrc:/%1/%2.qml").arg(folder, view)));
    QVariantMap properties;
    for (const auto& [name, object] : shown)
        properties.insert(name, QVariant::fromValue(object));
    // Required properties must have their values during creation; setting them afterwards would be
    // too late.
    std::unique_ptr<QQuickWindow> window(qobject_cast<QQuickWindow*>(component.createWithInitialProperties(properties)));
    // Also reached when the root is not a window. The program ends here, so callers never get
    // null.
    if (!window)
        qFatal("%s", qPrintable(component.errorString()));
    for (const auto& [name, object] : shown)
        object->setParent(window.get()); // after its items, so that it outlives them
    return window;
}

} // namespace korvo::views
