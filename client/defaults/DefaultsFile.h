#pragma once

#include "base/Result.h"

#include <filesystem>
#include <map>
#include <optional>
#include <string>

namespace korvo {

// The folder of what a person sets: KORVO_CONFIG_DIR, else korvo in XDG_CONFIG_HOME, else ~/.config/korvo.
std::filesystem::path configurationFolder();

// defaults.json, one object. Several processes share it: each change is put into what the file holds then, and the file
// is replaced whole.
class DefaultsFile {
public:
    using Values = std::map<std::string, std::string, std::less<>>; // a key's value as JSON
    using Changes = std::map<std::string, std::optional<std::string>, std::less<>>;

    explicit DefaultsFile(const std::filesystem::path& folder);

    const std::filesystem::path& path() const { return path_; }

    // Empty if there is no file. `SyntaxError` if it's damaged, `StorageFailed` if it can't be read.
    Result<Values> read() const;

    // A damaged file is set aside first, as defaults.damaged-TIME.json.
    Outcome change(const Changes& changes) const;

private:
    std::filesystem::path path_;
};

} // namespace korvo
