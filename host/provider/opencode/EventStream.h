#pragma once

#include <string>
#include <string_view>

namespace korvo::host::opencode {

// Takes the data out of a stream of server-sent events: a line for each. However long one is, no more of it is held
// than came last.
class EventStream {
public:
    void add(std::string_view bytes, std::string& lines);

private:
    enum class Place { Name, Space, Data, Other };

    void addRest(std::string_view rest, std::string& lines); // of a line, or a piece of it

    Place place_ = Place::Name;
    std::size_t matched_ = 0; // of the name
};

} // namespace korvo::host::opencode
