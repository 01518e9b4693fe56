#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/value.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::sims {

/// What tells running simulations apart.
struct SimulationKey {
  std::string Type;
  double TickHZ = 0;  ///< How many times in a second a live stream shows it.
  std::string UID;    ///< Optional, for several of one type and rate.

  /// "flight/10hz" or "flight/10hz/UID", the rate with two decimals at most. Keys with one text are the same.
  std::string String() const;
};
RECORD(SimulationKey);

struct SimulationState {
  SimulationKey Key;
  json::Raw Config;
};
RECORD(SimulationState);

/// A small model of something that changes with time. Safe to use from any thread.
class Simulation {
 public:
  virtual ~Simulation() = default;

  virtual SimulationState GetState() const = 0;

  /// A cell for each field of its frame, or nothing when it can't look back to that time.
  virtual std::optional<std::vector<data::Value>> GetValues(const Time& time) = 0;

  /// A frame with so many rows, all of them zero.
  virtual data::FramePtr NewFrame(int64_t rows) const = 0;

  /// Takes a JSON object with the members that change. One of the wrong type is an error, but the others are kept.
  virtual Result<> SetConfig(std::string_view changes) = 0;
};

}  // namespace lumeris::sims
