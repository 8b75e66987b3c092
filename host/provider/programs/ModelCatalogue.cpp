/*
 * Adds a model to a catalogue only when its counts and texts pass. The limits come first and give
 * ModelCatalogLimit; labels, repeats and the default effort come next and give
 * InvalidModelCatalog. The entry is moved in last, so a refusal leaves the catalogue as it was.
 */
#include "host/provider/programs/ModelCatalogue.h"

#include "base/Text.h"
#include "host/provider/Members.h"

#include <algorithm>

namespace korvo::host {
namespace {

bool isLabel(std::string_view text, std::size_t longest = 256)
{
    return isPrintable(text, longest) && isUtf8(text);
}

// Looks up each choice among those before it: in low, high, low the third is found at the first
// place, so the list is refused. An empty list passes.
bool areChoices(const std::vector<std::string>& choices)
{
    for (auto each = choices.begin(); each != choices.end(); ++each)
        if (!isLabel(*each) || std::find(choices.begin(), each, *each) != each)
            return false;
    return true;
}

} // namespace

Outcome appendCatalogueEntry(ModelCatalogue& catalogue, ProviderModel model, std::size_t limit)
{
    if (catalogue.size() >= limit || model.efforts.size() > mostModelChoices ||
        model.variants.size() > mostModelChoices)
        return Error::ModelCatalogLimit;
    // The same model may come again under another provider.
    const auto isSame = [&](const ProviderModel& other) {
        return other.model == model.model && other.providerId == model.providerId;
    };
    const bool sound = isLabel(model.model) && isLabel(model.name) &&
                       (model.description.empty() || isLabel(model.description, 4096)) &&
                       (!model.providerId || isLabel(*model.providerId)) && std::ranges::none_of(catalogue, isSame) &&
                       areChoices(model.variants) && areChoices(model.efforts) &&
                       (!model.defaultEffort ||
                        std::ranges::find(model.efforts, *model.defaultEffort) != model.efforts.end());
    if (!sound)
        return Error::InvalidModelCatalog;
    catalogue.push_back(std::move(model));
    return {};
}

} // namespace korvo::host
