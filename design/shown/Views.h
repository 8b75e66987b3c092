#pragma once

#include "design/shown/Shown.h"
#include "design/Theme.h"

#include <QtQml/QQmlEngine>
#include <QtQuick/QQuickWindow>

namespace korvo::views {

// The program's views. There is one, for all windows:
//
//     Views views(theme);
//     auto window = views.open("Main", Shows{"sessions", sessions}, Shows{"conversation", conversation});
//
// Each controller becomes the property of that name; its view says `required property var sessions`.
template <class Controller>
struct Shows {
    const char* name;
    Controller& controller;
};

class Views {
public:
    explicit Views(Theme& theme);

    template <class... Controller>
    std::unique_ptr<QQuickWindow> open(const char* view, Shows<Controller>... shows)
    {
        return open(view, {{shows.name, show(shows.controller, nullptr)}...});
    }

private:
    std::unique_ptr<QQuickWindow> open(const char* view, std::initializer_list<std::pair<const char*, QObject*>> shown);

    Texts texts_;
    QQmlEngine engine_;
};

} // namespace korvo::views
