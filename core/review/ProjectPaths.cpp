/*
 * Tells whether a path leads out of the project's roots, first by its text and then, if the
 * context has a resolver, by where its links lead. isOutsideProject picks a base for a relative
 * path, isOutsideRoots puts base and path into one Components list and compares it with the roots,
 * and leadsOutside repeats that for the resolved path. For isOutsideRoots, a path that is too deep
 * or climbs above the root is outside.
 */
#include "core/review/ProjectPaths.h"

#include "base/Text.h"

#include <algorithm>
#include <array>

namespace korvo::core {
namespace {

// On macOS `/tmp` and `/var` are links into `/private`, so both spellings are needed: leadsOutside
// compares resolved paths with this list too.
constexpr std::string_view scratchPlaces[] = {
    "/tmp",      "/private/tmp", "/var/folders", "/private/var/folders", "/dev/null", "/dev/stdout", "/dev/stderr",
    "/dev/tty", "/dev/fd",
};

// A path as the names that lead to it from the root, without "." and "..".
class Components {
public:
    // False when there are more than 64, or ".." would leave the root.
    bool add(std::string_view path)
    {
        for (std::size_t begin = 0; begin < path.size();) {
            const std::size_t end = std::min(path.find('/', begin), path.size());
            if (!addOne(path.substr(begin, end - begin)))
                return false;
            begin = end + 1;
        }
        return true;
    }

    bool beginWith(const Components& others, bool ignoreCase) const
    {
        const auto same = [=](std::string_view one, std::string_view other) {
            return ignoreCase ? equalsIgnoringCase(one, other) : one == other;
        };
        // Whole names are compared, so `/work/app` holds `/work/app/src` but not `/work/app2`.
        return others.count_ <= count_ && std::equal(others.names_.begin(), others.names_.begin() + others.count_,
                                                     names_.begin(), same);
    }

private:
    bool addOne(std::string_view name)
    {
        if (name.empty() || name == ".")
            return true;
        // The first test keeps the count from going below zero: `/a/../..` fails at the second
        // `..`.
        if (name == "..")
            return count_ != 0 && count_-- != 0;
        if (count_ == names_.size())
            return false;
        names_[count_++] = name;
        return true;
    }

    std::array<std::string_view, 64> names_;
    std::size_t count_ = 0;
};

std::string_view baseDirectory(const ReviewContext& context)
{
    if (!context.workingDirectory.empty())
        return context.workingDirectory;
    const auto root = std::ranges::find_if_not(context.roots, &std::string_view::empty);
    return root == context.roots.end() ? std::string_view() : *root;
}

bool isOutsideRoots(const ReviewContext& context, std::string_view base, std::string_view path)
{
    Components place;
    // Both go into one list so that `..` in the path can climb out of the base: `/work/app` and
    // `../lib` give `/work/lib`.
    if (!place.add(base) || !place.add(path))
        return true;
    // An empty root is left out, as its empty list would match every path.
    return std::ranges::none_of(context.roots, [&](std::string_view root) {
        Components rootPlace;
        return !root.empty() && rootPlace.add(root) && place.beginWith(rootPlace, context.ignoreCase);
    });
}

// A path can be inside by its name and lead elsewhere through a link.
bool leadsOutside(const ReviewContext& context, std::string_view base, std::string_view path)
{
    std::array<char, 4096> joined;
    std::array<char, 4096> resolved;
    const auto whole = base.empty() ? path : joinPath(base, path, joined);
    const auto real = whole ? context.resolver->resolve(*whole, resolved) : std::nullopt;
    return !real || (!isScratchPath(context, *real) && isOutsideRoots(context, "", *real));
}

} // namespace

bool isOutsideProject(const ReviewContext& context, std::string_view path)
{
    if (path.empty())
        return false;
    if (path[0] == '$' || path[0] == '~')
        return true;
    std::string_view base;
    if (path[0] != '/') {
        if (context.relativePathsOutside)
            return true;
        base = baseDirectory(context);
        // Without a base only the text is left to judge: `..` anywhere in it decides, and the
        // resolver isn't asked.
        if (base.empty())
            return path.contains("..");
    }
    const bool isScratch = base.empty() && isScratchPath(context, path);
    if (!isScratch && isOutsideRoots(context, base, path))
        return true;
    // `/dev/stdout` and its like are often links to whatever the process has open, so resolving
    // them would lead away from the scratch places.
    const bool isDevice = isScratch && path.starts_with("/dev/");
    return context.resolver != nullptr && !isDevice && leadsOutside(context, base, path);
}

bool isScratchPath(const ReviewContext& context, std::string_view path)
{
    return context.scratchInside && !path.contains("..") && std::ranges::any_of(scratchPlaces, [&](auto place) {
               // The name must end there: `/tmp/x` matches, `/tmpfiles` doesn't.
               return path.starts_with(place) && (path.size() == place.size() || path[place.size()] == '/');
           });
}

std::optional<std::string_view> joinPath(std::string_view directory, std::string_view path,
                                         std::span<char, 4096> buffer)
{
    if (directory.size() + 1 + path.size() > buffer.size())
        return std::nullopt;
    auto end = std::ranges::copy(directory, buffer.begin()).out;
    *end++ = '/';
    end = std::ranges::copy(path, end).out;
    return std::string_view(buffer.data(), end - buffer.begin());
}

} // namespace korvo::core
