#pragma once

#include <functional>
#include <memory>

#include "pkg/tsdb/testdatasource/sims/simulation.h"

namespace lumeris::sims {

/// What a client is told about a kind of simulation.
struct SimulationInfo {
  std::string Type;
  std::string Name;
  std::string Description;
  bool OnlyForward = false;
  data::FramePtr ConfigFields;  ///< One row: the members of the configuration with their defaults.
};
RECORD(SimulationInfo);

struct Kind {
  SimulationInfo Info;
  /// Makes a simulation with the default configuration.
  std::function<std::unique_ptr<Simulation>(const SimulationKey& key)> Create;
};

/// A plane that flies one circle after the other, climbing all the while.
Kind NewFlightSimInfo();

Kind NewSinewaveInfo();

/// A water tank with a pump and a drain, 60 % full at `start`. Each sample moves it on to its time.
Kind NewTankSimInfo(const Time& start);

}  // namespace lumeris::sims
