#pragma once

#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/errors/result.h"
#include "base/logging/logger.h"

namespace lumeris::log {

/// Keys and values in turn, valid for the duration of the call that takes them.
using Record = std::span<const text::Arg>;

/// A place where records go. Every method may be called from any thread at any time.
class Output {
 public:
  virtual ~Output() = default;

  /// Writes the record whole, or fails.
  virtual Result<> Log(Record record) = 0;

  virtual Result<> Reload() { return {}; }
  virtual Result<> Close() { return {}; }
};

/// An output, and the lowest level that it takes from each logger.
struct FilteredOutput {
  std::shared_ptr<Output> Target;
  logging::Level Threshold = logging::Level::Info;
  /// Other thresholds, by the whole name of a logger.
  std::map<std::string, logging::Level, std::less<>> Filters;
};

/// Moves every logger, present and future, onto these outputs and returns those before. A record goes to the outputs
/// in order, up to the first that fails. Records on their way finish where they began, so replaced outputs are never
/// destroyed.
std::vector<FilteredOutput> SetOutputs(std::vector<FilteredOutput> outputs);

/// The first value of the record that is a level.
std::optional<logging::Level> LevelOf(Record record);

}  // namespace lumeris::log
