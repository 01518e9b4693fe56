#pragma once

#include <map>
#include <mutex>

#include "base/cache/lru_map.h"
#include "base/http/handler.h"
#include "pkg/infra/log/log.h"
#include "pkg/tsdb/testdatasource/sims/kinds.h"
#include "plugin-sdk/backend/data.h"
#include "plugin-sdk/backend/stream.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::sims {

/// Runs simulations and shows them to queries, resource calls and live streams, which all see the same one under the
/// same key. The first to name a key starts its simulation. Without a UID it runs for as long as the engine. Of those
/// with a UID the 1,000 used last go on, and any that a stream shows.
class SimulationEngine {
 public:
  explicit SimulationEngine(tasks::Clock& clock);

  /// Answers queries whose model has, under "sim", the key, the configuration to start with, and what to show.
  Result<backend::QueryDataResponse> QueryData(const Context& ctx, const backend::QueryDataRequest& request);

  /// Lists the kinds under "/sims". "/sim/KEY" is the state of a simulation, whose configuration a POST changes.
  void GetSimulationHandler(http::ResponseWriter& writer, http::Request& request);

  // The paths of the streams are "sim/KEY".

  Result<backend::SubscribeStreamResponse> SubscribeStream(const backend::SubscribeStreamRequest& request);
  Result<> RunStream(const Context& ctx, const backend::RunStreamRequest& request, backend::StreamSender& sender);

 private:
  /// Finds the simulation, or starts it with the configuration.
  Result<std::shared_ptr<Simulation>> Lookup(const SimulationState& state);
  Result<std::shared_ptr<Simulation>> GetSimFromPath(std::string_view path);
  Result<std::shared_ptr<Simulation>> Start(const SimulationState& state) const;
  Result<std::string> ListKinds() const;

  tasks::Clock& clock;
  const log::Logger logger;
  const std::vector<Kind> registry;
  std::mutex mutex;
  std::map<std::string, std::weak_ptr<Simulation>> running;  ///< By their keys, with some that have ended.
  std::vector<std::shared_ptr<Simulation>> withoutUID;
  cache::LruMap<std::shared_ptr<Simulation>> withUID;
};

}  // namespace lumeris::sims
