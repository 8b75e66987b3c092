#pragma once

#include "design/shown/Shown.h"

#include <QtQml/qqml.h>

// The controllers and rows that views may name as types: `import Korvo.Models`.
namespace korvo::views {

struct Model {
    const char* name;
    const QMetaObject* metaObject;
    bool isSingleton = false;
};

const std::vector<Model>& models();

// For qmllint, which then finds a misspelt or missing member of ours before a view is ever opened.
std::string describeModels();

} // namespace korvo::views
