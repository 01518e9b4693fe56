#pragma once

#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "base/errors/result.h"

namespace lumeris::pipeline {

/// The settings that a component of this type can't do without.
template <class Config>
Result<Config> Required(const std::optional<Config>& config, std::string_view type) {
  return config ? Result<Config>(*config) : errors::Format("missing configuration for %s", type);
}

/// The components of a list, in its order. The first failure ends the build.
template <class Component, class Config, class Build>
Result<std::vector<std::unique_ptr<Component>>> BuildAll(const std::optional<std::vector<Config>>& configs,
                                                         Build build) {
  std::vector<std::unique_ptr<Component>> components;
  for (const Config& config : configs.value_or(std::vector<Config>())) {
    components.push_back(TRY(build(config)));
  }
  return components;
}

}  // namespace lumeris::pipeline
