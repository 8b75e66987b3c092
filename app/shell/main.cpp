#include "design/shown/Views.h"
#include "design/shown/WindowLoop.h"

#include <QtGui/QGuiApplication>

int main(int count, char** arguments)
{
    QGuiApplication application(count, arguments);
    korvo::views::WindowLoop loop;
    korvo::views::Views views;
    const auto window = views.open("Korvo.App.Shell", "MainWindow");
    return application.exec();
}
