#pragma once

#include "design/shown/Shown.h"

#include <QtQml/qqml.h>

#include <initializer_list>
#include <vector>

// The controllers and rows that views name as types. A room with views has them in its Models.cpp:
//
//     const Models models{model<Composer>("Composer"), model<ThreadRow>("ThreadData")};
//
// and its views say `import Korvo.Models` and `required property Composer composer`.
namespace korvo::views {

struct Model {
    const char* name;
    const QMetaObject& (*metaObject)();
    void (*add)(const char* name);
    bool isSingleton = false;
};

template <class Type>
Model model(const char* name)
{
    return {name, []() -> const QMetaObject& { return *shownType<Type>().metaObject; }, [](const char* name) {
                qmlRegisterUncreatableType<ShownAs<Type>>("Korvo.Models", 1, 0, name, "It's made in C++.");
            }};
}

class Models {
public:
    Models(std::initializer_list<Model> models);

    static const std::vector<Model>& all();
};

// For qmllint, which then finds a misspelt or missing member of ours before a view is ever opened.
std::string describeModels();

} // namespace korvo::views
