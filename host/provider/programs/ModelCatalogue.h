#pragma once

#include "base/Record.h"
#include "base/Result.h"

#include <optional>
#include <string>
#include <vector>

namespace korvo::host {

// A model that an agent program offers, in the program's own words.
struct ProviderModel {
    std::string model;
    std::string name;
    std::string description;
    std::vector<std::string> efforts;
    std::optional<std::string> defaultEffort;
    bool isDefault = false;
    std::optional<std::string> providerId; // who runs it, for programs that offer models of several
    std::vector<std::string> variants;
};

constexpr auto members(Record<ProviderModel>)
{
    return record(required("model", &ProviderModel::model), required("name", &ProviderModel::name),
                  required("description", &ProviderModel::description), required("efforts", &ProviderModel::efforts),
                  optional("default_effort", &ProviderModel::defaultEffort),
                  required("is_default", &ProviderModel::isDefault),
                  optional("provider_id", &ProviderModel::providerId), required("variants", &ProviderModel::variants));
}

using ModelCatalogue = std::vector<ProviderModel>;

inline constexpr std::size_t mostModels = 128;
inline constexpr std::size_t mostOpenCodeModels = 1024;
inline constexpr std::size_t mostModelChoices = 16; // efforts, or variants

// Nothing is added that an app would refuse. `ModelCatalogLimit`, `InvalidModelCatalog`.
Outcome appendCatalogueEntry(ModelCatalogue& catalogue, ProviderModel model, std::size_t limit);

} // namespace korvo::host
