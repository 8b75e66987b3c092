#pragma once

#include "base/JsonRecord.h"
#include "client/defaults/DefaultsFile.h"
#include "client/observe/SocketLoop.h"

#include <functional>
#include <vector>

namespace korvo {

// Small things that the app keeps from one start to the next, by key: what a person chose, what they have seen. A change is
// in the file a moment later, and one by another process is told here. Most of them stand in a `Stored` (Stored.h).
//
// It belongs to the thread that made it; `writer` is another one's, which does the work with files and outlives this.
class Defaults {
public:
    Defaults(const std::filesystem::path& folder, SocketLoop& writer);
    Defaults(const Defaults&) = delete;
    Defaults& operator=(const Defaults&) = delete;
    ~Defaults(); // once all is written

    // None if there is no value, or one of another type.
    template <class Value>
    std::optional<Value> value(std::string_view key) const
    {
        const auto found = values_.find(key);
        if (found == values_.end())
            return std::nullopt;
        Arena arena;
        auto value = json::read<Value>(found->second, arena, {.accept = Accept::UnknownMembers});
        return value ? std::optional(*std::move(value)) : std::nullopt;
    }

    template <class Value>
    void set(std::string_view key, const Value& value)
    {
        if (auto text = json::toText(value))
            change(key, *std::move(text));
    }

    void remove(std::string_view key) { change(key, std::nullopt); }

    // Has `call` hear of the changes that other processes make to a key.
    class Follower {
    public:
        Follower(Defaults& defaults, std::string key, std::function<void()> call);
        Follower(const Follower&) = delete;
        Follower& operator=(const Follower&) = delete;
        ~Follower();

    private:
        friend Defaults;
        Defaults& defaults_;
        const std::string key_;
        const std::function<void()> call_;
    };

private:
    class Watcher;
    struct Home;

    void change(std::string_view key, std::optional<std::string> value);
    void writeSoon();
    void write();
    void takeOver(DefaultsFile::Values found);

    const DefaultsFile file_;
    SocketLoop& writer_;
    const std::shared_ptr<Home> home_;
    std::unique_ptr<Watcher> watcher_; // belongs to the writer
    DefaultsFile::Values values_;
    DefaultsFile::Changes waiting_, underWay_; // to be written; being written
    bool isWritingSoon_ = false;
    std::vector<Follower*> followers_;
};

} // namespace korvo
