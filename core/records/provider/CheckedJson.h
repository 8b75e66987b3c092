#pragma once

#include "base/JsonReader.h"

#include <memory_resource>
#include <vector>

namespace korvo::core {

// Goes through JSON of any size without building it, and refuses objects that repeat a name, compared unescaped, as
// `DuplicateField`. It keeps the names of open objects only.
class CheckedJson {
public:
    explicit CheckedJson(Arena& arena) : names_(&arena) {}

    // Takes the next value and gives its text as it stands. Throws std::bad_alloc when the arena is full.
    Result<std::string_view> value(json::Reader& reader, std::string_view text);

private:
    Outcome take(json::Reader& reader);
    Outcome takeObject(json::Reader& reader);

    std::pmr::vector<std::string_view> names_; // of all open objects, the innermost one's last
};

} // namespace korvo::core
