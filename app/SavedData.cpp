/*
 * Opens the database on the store's thread and closes it there, with a new temporary folder to
 * fall back on; the constructor and destructor wait for each step in onStore().
 */
#include "app/SavedData.h"

#include <cstdlib>
#include <filesystem>
#include <future>

namespace korvo {

SavedData::SavedData(SocketLoop& store, const std::string& path) : store_(store)
{
    onStore([&] {
        auto database = AppDatabase::open(path);
        if (!database) {
            opened_ = database.error();
            std::string folder = std::filesystem::temp_directory_path() / "korvo-XXXXXX";
            temporary_ = ::mkdtemp(folder.data()) ? folder : "";
            database = AppDatabase::open(temporary_ + "/sessions.sqlite");
        }
        database_ = std::move(database.value());
    });
    conversations_ = std::make_unique<SavedConversations>(*database_);
}

SavedData::~SavedData()
{
    // The database has to be closed before its temporary folder is removed below.
    onStore([&] { database_.reset(); });
    if (!temporary_.empty())
        std::filesystem::remove_all(temporary_);
}

// Blocks the caller until the work has run, so the work may use the caller's locals by reference.
// Called on the store's own thread, it would wait forever.
void SavedData::onStore(const std::function<void()>& work)
{
    std::promise<void> done;
    store_.post([&] {
        work();
        done.set_value();
    });
    done.get_future().get();
}

} // namespace korvo
