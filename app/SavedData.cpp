#include "app/SavedData.h"

#include <future>

namespace korvo {

SavedData::SavedData(SocketLoop& store, const std::string& path) : store_(store)
{
    onStore([&] {
        auto database = AppDatabase::open(path);
        opened_ = database ? Outcome() : database.error();
        if (database)
            database_ = std::move(*database);
    });
    if (database_)
        conversations_ = std::make_unique<SavedConversations>(*database_);
}

SavedData::~SavedData()
{
    onStore([&] { database_.reset(); });
}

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
