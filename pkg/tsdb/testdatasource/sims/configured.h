#pragma once

#include <mutex>

#include "base/json/json.h"
#include "pkg/tsdb/testdatasource/sims/kinds.h"
#include "plugin-sdk/data/field_config.h"

namespace lumeris::sims {

/// What all kinds of simulations have in common: the configuration, which is a described record, and the lock around
/// it and around what they remember.
template <class Config>
class ConfiguredSimulation : public Simulation {
 public:
  explicit ConfiguredSimulation(SimulationKey key) : key(std::move(key)) {}

  SimulationState GetState() const final {
    const std::lock_guard lock(mutex);
    return {.Key = key, .Config = {MUST(json::Marshal(config))}};
  }

  std::optional<std::vector<data::Value>> GetValues(const Time& time) final {
    const std::lock_guard lock(mutex);
    return Sample(config, time);
  }

  Result<> SetConfig(std::string_view changes) final {
    TRY(json::Validate(changes));
    const std::lock_guard lock(mutex);
    Config changed = config;
    const Result<> read = json::Unmarshal(changes, changed);
    TRY(Check(changed));
    config = changed;
    return read;
  }

 private:
  /// Both are called with the lock held.
  virtual std::optional<std::vector<data::Value>> Sample(const Config& config, const Time& time) = 0;
  virtual Result<> Check(const Config& /*config*/) const { return {}; }

  const SimulationKey key;
  mutable std::mutex mutex;
  Config config;
};

/// A member of a configuration with its default.
template <data::Cell C>
data::FieldPtr ConfigField(std::string name, C value, std::string_view unit = "") {
  data::FieldPtr field = data::NewField<C>(std::move(name), {}, {value});
  if (!unit.empty()) {
    field->EnsureConfig().Unit = unit;
  }
  return field;
}

}  // namespace lumeris::sims
