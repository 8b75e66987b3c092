#include "design/shown/Views.h"

#include "design/shown/ColorShape.h"
#include "design/shown/Models.h"

#include <QtCore/QCoreApplication>
#include <QtCore/QDir>
#include <QtGui/QFontDatabase>
#include <QtQml/QQmlComponent>

namespace korvo::views {

namespace {

// Without a GPU, Qt's own software renderer is far quicker than a program that plays one: it redraws only what changed.
void chooseRenderer()
{
    const bool isChosen = qEnvironmentVariableIsSet("QT_QUICK_BACKEND") || qEnvironmentVariableIsSet("QSG_RHI_BACKEND");
    if (!isChosen && QDir("/dev/dri").entryList({"renderD*"}, QDir::System).isEmpty())
        QQuickWindow::setGraphicsApi(QSGRendererInterface::Software);
}

} // namespace

Views::Views(Theme& theme)
{
    chooseRenderer();
    for (const QString& font : QDir(":/fonts").entryList())
        QFontDatabase::addApplicationFont(":/fonts/" + font);
    Changes::wake = [] { QMetaObject::invokeMethod(qApp, &Changes::deliver, Qt::QueuedConnection); };

    engine_.addImportPath(":/");
    models();
    qmlRegisterSingletonInstance("Korvo.Models", 1, 0, "Theme", show(theme, &engine_));
    qmlRegisterSingletonInstance("Korvo.Models", 1, 0, "Texts", show(texts_, &engine_));
}

std::unique_ptr<QQuickWindow> Views::open(const char* view, std::initializer_list<std::pair<const char*, QObject*>> shown)
{
    QQmlComponent component(&engine_, QUrl(QString("qrc:/Korvo/views/%1.qml").arg(view)));
    QVariantMap properties;
    for (const auto& [name, object] : shown)
        properties.insert(name, QVariant::fromValue(object));
    std::unique_ptr<QQuickWindow> window(qobject_cast<QQuickWindow*>(component.createWithInitialProperties(properties)));
    if (!window)
        qFatal("%s", qPrintable(component.errorString()));
    for (const auto& [name, object] : shown)
        object->setParent(window.get()); // after its items, so that it outlives them
    return window;
}

} // namespace korvo::views
