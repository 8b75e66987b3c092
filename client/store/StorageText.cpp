/*
 * Turns a storage error into text for a person: historyText() words the errors that mean something
 * particular for history and hands the others to storageText(), whose default covers whatever has
 * no text of its own.
 */
#include "client/store/StorageText.h"

#include "localization/texts/storage.h"

namespace korvo {

std::string storageText(Error error)
{
    switch (error) {
    case Error::IncompatibleStorage:
        return texts::savedDataFromAnotherVersion();
    case Error::InvalidArgument:
        return texts::valueNotSaved();
    case Error::WrongHost:
        return texts::notThePairedComputer();
    case Error::StaleGeneration: // a draft that was changed from another text than the one that is there
        return texts::draftChangedElsewhere();
    default:
        return texts::savedDataFailed();
    }
}

std::string historyText(Error error)
{
    switch (error) {
    case Error::StalePlan:
        return texts::historyChanged();
    case Error::HistoryPruned:
        return texts::historyItemUnavailable();
    // Caught here so that InvalidArgument doesn't get storageText()'s wording about a value that
    // wasn't saved.
    case Error::InvalidStoredItem:
    case Error::InvalidArgument:
        return texts::historyInvalid();
    case Error::StorageFlushFailed:
        return texts::historyUnresolved();
    default:
        return storageText(error);
    }
}

} // namespace korvo
