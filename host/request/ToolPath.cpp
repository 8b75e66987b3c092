#include "host/request/ToolPath.h"

namespace korvo::host {
namespace {

constexpr std::string_view pathNames[] = {"file_path", "filePath", "filepath", "path", "notebook_path", "abs_path"};
constexpr std::string_view listNames[] = {"changes", "locations", "content"};
constexpr int deepest = 3;

// What `read` makes of the member with the first of these names, in the object itself or else in what it holds. Empty
// texts and lists are passed over.
template <class Read>
auto firstOf(std::span<const std::string_view> names, const json::Value& object, Read read, int depth = 0)
{
    using Found = decltype(read(object));
    if (depth == deepest)
        return Found();
    for (const std::string_view name : names)
        if (const json::Value* value = object.find(name))
            if (const Found found = read(*value); !found.empty())
                return found;
    for (const json::Member& member : object.members())
        if (const Found found = firstOf(names, member.value, read, depth + 1); !found.empty())
            return found;
    return Found();
}

std::string_view pathIn(const json::Value& object)
{
    const auto text = [](const json::Value& value) { return value.string().value_or(""); };
    return firstOf(pathNames, object, text);
}

} // namespace

std::optional<std::string_view> primaryToolPath(const json::Value& input)
{
    if (const std::string_view path = pathIn(input); !path.empty())
        return path;
    const auto elements = [](const json::Value& value) { return value.elements(); };
    for (const json::Value& entry : firstOf(listNames, input, elements))
        if (const std::string_view path = pathIn(entry); !path.empty())
            return path;
    return std::nullopt;
}

} // namespace korvo::host
