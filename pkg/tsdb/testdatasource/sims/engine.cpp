/*
 * Keeps the running simulations and serves them to queries, HTTP calls and live streams. All three
 * end in Lookup, which finds a simulation by the text of its key or starts it; queries bring the
 * key in their model, the others have GetSimFromPath read it from a path. The map of weak pointers
 * finds simulations, while the list and the LRU map, together with whoever is using one, keep them
 * alive. One mutex guards these three containers; the simulations are used after it is released
 * and have to do their own locking.
 */
#include "pkg/tsdb/testdatasource/sims/engine.h"

#include <algorithm>

#include "base/http/reply.h"
#include "base/json/json.h"
#include "base/tasks/ticker.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/tsdb/testdatasource/answers.h"
#include "pkg/tsdb/testdatasource/reply_json.h"
#include "plugin-sdk/data/frame_json.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::sims {

// The text is the identity of a simulation, so rates that agree to two decimals share one. Zeros
// go first, then the point: 10 becomes "10.00", "10.", "10", and 0.5 becomes "0.5".
std::string SimulationKey::String() const {
  const std::string decimals = text::FormatFixed(TickHZ, 2);
  const std::string_view rate = text::TrimRight(text::TrimRight(decimals, "0"), ".");
  return text::Concat(Type, "/", rate, "hz", UID.empty() ? "" : "/", UID);
}

DESCRIBE(SimulationKey, FIELD(Type, .json = "type"), FIELD(TickHZ, .json = "tick"),
         FIELD(UID, .json = "uid,omitempty"));

DESCRIBE(SimulationState, FIELD(Key, .json = "key"), FIELD(Config, .json = "config"));

DESCRIBE(SimulationInfo, FIELD(Type, .json = "type"), FIELD(Name, .json = "name"),
         FIELD(Description, .json = "description"), FIELD(OnlyForward, .json = "forward"),
         FIELD(ConfigFields, .json = "config"));

namespace {

// The key and configuration are embedded, so in JSON they stand beside "last" and "stream", and
// Lookup can take the query as a state.
struct SimulationQuery : SimulationState {
  bool Last = false;  ///< Only the sample at the end of the time range.
  bool Stream = false;
};
DESCRIBE(SimulationQuery, EMBEDDED(SimulationState), FIELD(Last, .json = "last"), FIELD(Stream, .json = "stream"));

struct SimulationQueryWrapper {
  SimulationQuery Sim;
};
DESCRIBE(SimulationQueryWrapper, FIELD(Sim, .json = "sim"));

/// Adds the samples that the query asks for.
Result<> AppendSamples(Simulation& simulation, const backend::DataQuery& query, bool last,
                       testdatasource::Budget& budget, data::Frame& frame) {
  const auto append = [&](const Time& time) -> Result<> {
    // The row is charged before sampling, so a time without a sample uses up budget too and a long
    // range can't run on for free.
    TRY(budget.TakeRow(static_cast<int64_t>(frame.Fields.size())));
    if (std::optional<std::vector<data::Value>> row = simulation.GetValues(time)) {
      frame.AppendRow(*std::move(row));
    }
    return {};
  };
  if (last) {
    return append(query.TimeRange.To);
  }
  const testdatasource::Steps range(query);
  // Caps the samples at twice the query's maximum of data points, however small the step.
  const int64_t samples = range.Count(testdatasource::TwiceMaxDataPoints(query));
  int64_t time = range.From;
  for (int64_t sample = 0; sample < samples; ++sample, time += range.Step) {
    TRY(append(Time::FromUnixMilli(time).UTC()));
  }
  return {};
}

/// A sample as the only row; what can't be sampled stays as it was.
void SetFrameRow(data::Frame& frame, Simulation& simulation, const Time& time) {
  // Row 0 has to exist, so callers make the frame with NewFrame(1).
  if (std::optional<std::vector<data::Value>> row = simulation.GetValues(time)) {
    frame.SetRow(0, *std::move(row));
  }
}

}  // namespace

SimulationEngine::SimulationEngine(tasks::Clock& clock)
    : clock(clock),
      logger(log::New("tsdb.sims")),
      registry{NewFlightSimInfo(), NewSinewaveInfo(), NewTankSimInfo(clock.Now())} {}

Result<std::shared_ptr<Simulation>> SimulationEngine::Lookup(const SimulationState& state) {
  constexpr double SlowestHZ = 1.0 / 60;
  constexpr double FastestHZ = 50;
  constexpr size_t LongestUID = 256;
  constexpr size_t MaxWithUID = 1000;
  if (!(state.Key.TickHZ >= SlowestHZ)) {  // Which is also so for NaN.
    return errors::New("frequency is too slow");
  }
  if (state.Key.TickHZ > FastestHZ) {
    return errors::New("frequency is too fast");
  }
  if (state.Key.Type.empty()) {
    return errors::New("missing simulation type");
  }
  if (state.Key.UID.size() > LongestUID) {
    return errors::New("simulation uid is too long");
  }

  // The text is built only after the checks, so the UID in it has a bounded length.
  const std::string key = state.Key.String();
  // Held until the new simulation is stored; otherwise two callers with the same key could each
  // start one.
  const std::lock_guard lock(mutex);
  const auto found = running.find(key);
  // An entry may outlive its simulation; then lock gives null and a new one starts under the same
  // key.
  std::shared_ptr<Simulation> simulation = found != running.end() ? found->second.lock() : nullptr;
  if (!simulation) {
    // Only here does the configuration count; for a running simulation it is ignored. On failure
    // nothing has been stored yet.
    simulation = TRY(Start(state));
    running[key] = simulation;
    if (state.Key.UID.empty()) {
      // This list never shrinks, but it is bounded: the text of the rate runs from 0.02 to 50 in
      // hundredths, so there are at most 4,999 for each kind.
      withoutUID.push_back(simulation);
    }
  }
  if (!state.Key.UID.empty()) {
    // Done on every lookup, not just at the start, to mark the simulation as used. It also takes
    // back one that had been dropped but that a stream kept alive.
    withUID.Put(key, simulation);
  }
  if (withUID.Size() > MaxWithUID) {
    withUID.TakeOldest();
  }
  // Clears out entries of ended simulations, but only once many have gathered, so that not every
  // lookup walks the map. With 3 simulations without a UID, the sweep comes at 2,004 entries.
  if (running.size() > withoutUID.size() + 2 * MaxWithUID) {
    std::erase_if(running, [](const auto& entry) { return entry.second.expired(); });
  }
  return simulation;
}

Result<std::shared_ptr<Simulation>> SimulationEngine::Start(const SimulationState& state) const {
  const auto kind = std::ranges::find(registry, state.Key.Type, [](const Kind& each) { return each.Info.Type; });
  if (kind == registry.end()) {
    return errors::New("unknown simulation type");
  }
  std::shared_ptr<Simulation> simulation = kind->Create(state.Key);
  // Without a configuration the defaults of the kind stay. A refused one fails the start, and the
  // new simulation is dropped.
  if (!state.Config.IsZero()) {
    TRY(simulation->SetConfig(state.Config.Text));
  }
  return simulation;
}

Result<std::shared_ptr<Simulation>> SimulationEngine::GetSimFromPath(std::string_view path) {
  // Takes both the "/sim/flight/10hz" of resource calls and the "sim/flight/10hz" of streams;
  // either leaves "flight/10hz".
  const auto [before, after, found] = text::Cut(path, "sim/");
  const std::string_view name = found ? after : path;
  const std::vector<std::string_view> parts = text::SplitViews(name, "/");
  if (parts.size() < 2) {
    return errors::New("missing frequency");
  }
  std::string_view rate = parts[1];
  if (!rate.ends_with("hz")) {
    return errors::New("invalid path frequency.  Expecting `hz` suffix");
  }
  rate.remove_suffix(2);
  const double tickHZ = TRY_OR(text::ParseFloat(rate), errors::Format("error parsing frequency from: %s", parts[1]));
  const SimulationKey key{.Type = std::string(parts[0]),
                          .TickHZ = tickHZ,
                          .UID = std::string(parts.size() > 2 ? parts[2] : std::string_view())};
  // Accepts one spelling per simulation: "flight/10.0hz", "flight/10hz/" and anything after the
  // UID are refused, and the error names the right path.
  if (key.String() != name) {
    return errors::Format("path should match: %s", key.String());
  }
  return Lookup({.Key = key, .Config = {}});
}

Result<backend::QueryDataResponse> SimulationEngine::QueryData(const Context& ctx,
                                                               const backend::QueryDataRequest& request) {
  const std::optional<backend::DataSourceInstanceSettings>& source = request.PluginContext.DataSourceInstanceSettings;
  return testdatasource::AnswerEach(
      ctx, request, [&](const backend::DataQuery& query, testdatasource::Budget& budget) -> Result<data::Frames> {
        SimulationQuery model = TRY_OR(json::Unmarshal<SimulationQueryWrapper>(query.JSON),
                                       errors::Format("failed to parse query json: %v", error))
                                    .Sim;
        // A query without a rate gets 10, which makes its key the same as that of ".../10hz"
        // paths.
        if (model.Key.TickHZ == 0) {
          model.Key.TickHZ = 10;
        }
        const std::shared_ptr<Simulation> simulation =
            TRY_OR(Lookup(model), errors::Format("error fetching simulation: %v", error));

        const data::FramePtr frame = simulation->NewFrame(0);
        TRY(budget.TakeFrame(*frame));
        TRY(AppendSamples(*simulation, query, model.Last, budget, *frame));
        if (model.Stream && source) {
          // For the data source "t" this gives "ds/t/sim/flight/10hz", whose end is a path that
          // GetSimFromPath can read.
          frame->SetMeta({.Channel = text::Format("ds/%s/sim/%s", source->UID, simulation->GetState().Key.String())});
        }
        return data::Frames{frame};
      });
}

Result<std::string> SimulationEngine::ListKinds() const {
  json::Writer writer;
  writer.BeginArray();
  for (const Kind& kind : registry) {
    TRY(json::Write(writer, kind.Info));
  }
  return writer.EndArray().Finish();
}

void SimulationEngine::GetSimulationHandler(http::ResponseWriter& writer, http::Request& request) {
  if (request.URL.Path == "/sims") {
    testdatasource::ReplyJSON(writer, ListKinds(), logger);
    return;
  }
  const Result<std::shared_ptr<Simulation>> simulation = GetSimFromPath(request.URL.Path);
  if (!simulation) {
    http::ReplyError(writer, simulation.Err().Text(), http::StatusNotFound);
    return;
  }
  // Any other method only reads. A POST that succeeds goes on to the same reply, which then shows
  // the changed state.
  if (request.Method == "POST") {
    const auto change = [&]() -> Result<> {
      const std::string changes = request.Body ? TRY(io::ReadAll(*request.Body)) : "";
      return (*simulation)->SetConfig(changes);
    };
    if (const Result<> changed = change(); !changed) {
      http::ReplyError(writer, changed.Err().Text(), http::StatusBadRequest);
      return;
    }
  }
  testdatasource::ReplyJSON(writer, json::Marshal((*simulation)->GetState()), logger);
}

Result<backend::SubscribeStreamResponse> SimulationEngine::SubscribeStream(
    const backend::SubscribeStreamRequest& request) {
  const std::shared_ptr<Simulation> simulation = TRY(GetSimFromPath(request.Path));
  const data::FramePtr frame = simulation->NewFrame(1);
  SetFrameRow(*frame, *simulation, clock.Now());
  // The first frame carries the schema along with the data, as RunStream sends data alone
  // afterwards.
  backend::InitialData initial = TRY(backend::NewInitialFrame(*frame, data::IncludeBothParts));
  return backend::SubscribeStreamResponse{.InitialData = std::move(initial)};
}

Result<> SimulationEngine::RunStream(const Context& ctx, const backend::RunStreamRequest& request,
                                     backend::StreamSender& sender) {
  const std::shared_ptr<Simulation> simulation = TRY(GetSimFromPath(request.Path));
  // The time between ticks: 10 Hz gives 100,000,000 ns, and the slowest rate, 1/60, a minute.
  // Lookup has refused zero, so the division holds.
  const double nanoseconds = 1 / simulation->GetState().Key.TickHZ * 1e9;
  tasks::Ticker ticker(clock, Duration(static_cast<int64_t>(nanoseconds)));
  // One frame serves the whole stream, its row overwritten at each tick; if there is no sample,
  // the previous row is sent again.
  const data::FramePtr frame = simulation->NewFrame(1);
  while (true) {
    // The loop has no other way out than an error, from here when the context ends or from
    // sending.
    TRY(ticker.Wait(ctx));
    SetFrameRow(*frame, *simulation, clock.Now());
    TRY(sender.SendFrame(*frame, data::IncludeDataPart));
  }
}

}  // namespace lumeris::sims
