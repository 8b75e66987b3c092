#include "host/platform/Computer.h"

#include "base/FileDescriptor.h"
#include "base/Text.h"

#include <algorithm>
#include <array>
#include <fcntl.h>
#include <sys/statvfs.h>

namespace korvo::host {
namespace {

// The system's files about itself are short; a longer one is cut.
std::string textOf(const std::string& path)
{
    const FileDescriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    std::array<Byte, 8192> content;
    const auto size = file ? readUpTo(file.get(), content) : 0;
    return size ? std::string(asText(Bytes(content).first(*size))) : "";
}

std::string_view trimmed(std::string_view text)
{
    constexpr std::string_view blank = " \t\r\n";
    const std::size_t begin = text.find_first_not_of(blank);
    return begin == std::string_view::npos ? "" : text.substr(begin, text.find_last_not_of(blank) - begin + 1);
}

// The value of NAME="value" in a file such as os-release, whose values are quoted as for a shell.
std::string setting(std::string_view file, std::string_view name)
{
    while (!file.empty()) {
        const std::string_view line = file.substr(0, file.find('\n'));
        file.remove_prefix(std::min(file.size(), line.size() + 1));
        if (!line.starts_with(name) || line.substr(name.size(), 1) != "=")
            continue;
        std::string value;
        char quote = 0;
        const std::string_view written = trimmed(line.substr(name.size() + 1));
        for (std::size_t place = 0; place < written.size(); ++place) {
            const char character = written[place];
            if (character == '\\' && quote != '\'' && place + 1 < written.size())
                value += written[++place];
            else if (quote ? character == quote : character == '"' || character == '\'')
                quote = quote ? 0 : character;
            else
                value += character;
        }
        return value;
    }
    return "";
}

std::string shown(std::string text, std::size_t limit)
{
    std::ranges::replace_if(text, [](char character) { return character >= 0 && character < ' '; }, ' ');
    return isUtf8(text) ? std::string(utf8Prefix(trimmed(text), limit)) : "";
}

std::string firstOf(std::initializer_list<std::string> texts)
{
    const auto found = std::ranges::find_if(texts, [](const std::string& text) { return !trimmed(text).empty(); });
    return found == texts.end() ? "" : *found;
}

std::string hostName(const std::string& root)
{
    const std::string file = textOf(root + "/proc/sys/kernel/hostname");
    std::string_view name = trimmed(file);
    if (name.ends_with(".local"))
        name.remove_suffix(6);
    return std::string(name);
}

} // namespace

HostFacts korvo_host_facts(const std::string& root)
{
    const std::string system = firstOf({textOf(root + "/etc/os-release"), textOf(root + "/usr/lib/os-release")});
    // Computers without DMI have a device tree, whose texts end with a zero byte.
    std::string model = firstOf(
        {textOf(root + "/sys/class/dmi/id/product_name"), textOf(root + "/sys/firmware/devicetree/base/model")});
    std::erase(model, '\0');
    return {
        .model = shown(model, 127),
        .systemName = shown(firstOf({setting(system, "NAME"), "Linux"}), 63),
        // Rolling systems have a build in place of a version.
        .systemVersion = shown(firstOf({setting(system, "VERSION_ID"), setting(system, "BUILD_ID")}), 63),
        .computerName =
            shown(firstOf({setting(textOf(root + "/etc/machine-info"), "PRETTY_HOSTNAME"), hostName(root)}), 127),
        .chassisType = std::atoi(textOf(root + "/sys/class/dmi/id/chassis_type").c_str()),
    };
}

Result<std::string> korvo_host_computer_start()
{
    const FileDescriptor file(::open("/proc/sys/kernel/random/boot_id", O_RDONLY | O_CLOEXEC));
    std::string id(36, '\0');
    if (!file || TRY(readUpTo(file.get(), {reinterpret_cast<Byte*>(id.data()), id.size()})) != id.size())
        return Error::StorageFailed;
    return id;
}

std::optional<DiskSpace> korvo_host_disk(const std::string& path)
{
    struct statvfs disk;
    if (::statvfs(path.c_str(), &disk) != 0)
        return std::nullopt;
    return DiskSpace{.available = std::uint64_t{disk.f_frsize} * disk.f_bavail,
                     .total = std::uint64_t{disk.f_frsize} * disk.f_blocks};
}

} // namespace korvo::host
