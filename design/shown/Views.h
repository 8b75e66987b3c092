#pragma once

#include "design/Theme.h"
#include "design/shown/Models.h"

#include <QtQml/QQmlEngine>
#include <QtQuick/QQuickWindow>

namespace korvo::views {

// The program's views. There is one, for all windows, on the thread with the `WindowLoop`:
//
//     Views views;
//     views.theme.name = AppTheme::BakerBeach; // `Theme` in every view, with `import Korvo.Models`
//     views.share("Sounds", sounds);           // so is this
//     auto window = views.open("Korvo.App.Shell", "MainWindow", Shows{"sessions", sessions});
//
// Each controller becomes the property of that name; its view says `required property Sessions sessions`.
template <class Controller>
struct Shows {
    const char* name;
    Controller& controller;
};

class Views {
public:
    Views();

    template <class Type>
    void share(const char* name, Type& object)
    {
        share(name, show(object, &engine_));
    }
    void share(const char* name, QObject* object);

    template <class... Controller>
    std::unique_ptr<QQuickWindow> open(const char* module, const char* view, Shows<Controller>... shows)
    {
        return open(module, view, {{shows.name, show(shows.controller, nullptr)}...});
    }

    QQmlEngine& engine() { return engine_; }

    Surroundings surroundings;
    Theme theme{surroundings};

private:
    using Shown = std::initializer_list<std::pair<const char*, QObject*>>;
    std::unique_ptr<QQuickWindow> open(const char* module, const char* view, Shown shown);

    QQmlEngine engine_;
};

} // namespace korvo::views
