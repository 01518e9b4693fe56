/*
 * Models a tank whose level is carried from one sample to the next. A sample adds what the pump
 * and takes what the drain has moved since the last one, then becomes the new starting point, so
 * samples must come in order of time and earlier ones are declined. The configuration of the
 * moment counts for the whole gap.
 */
#include <algorithm>
#include <cmath>

#include "pkg/tsdb/testdatasource/sims/configured.h"

namespace lumeris::sims {
namespace {

struct TankConfig {
  double TankCapacity = 100;  ///< Cubic metres.
  double FillRate = 1;        ///< Cubic metres in a second, as is the next.
  double DrainRate = 0.5;
  bool DrainOpen = false;
  bool PumpOn = true;
};
DESCRIBE(TankConfig, FIELD(TankCapacity, .json = "tankCapacity"), FIELD(FillRate, .json = "fillRate"),
         FIELD(DrainRate, .json = "drainRate"), FIELD(DrainOpen, .json = "drainOpen"), FIELD(PumpOn, .json = "pumpOn"));

/// As it was at the last sample.
struct TankState {
  lumeris::Time Time;
  double FillPercent = 0.6;  ///< From 0 to 1.
};

class TankSim final : public ConfiguredSimulation<TankConfig> {
 public:
  TankSim(const SimulationKey& key, const TankState& state) : ConfiguredSimulation(key), state(state) {}

  data::FramePtr NewFrame(int64_t rows) const override {
    data::FramePtr frame = data::NewFrame(
        "", {data::NewField<Time>("time"), data::NewField<double>("percentFull"), data::NewField<double>("tankVolume"),
             data::NewField<bool>("pumpOn"), data::NewField<bool>("drainOpen")});
    // The level is a fraction, so 0.6 is shown as 60 %.
    frame->Fields[1]->SetConfig({.Unit = "percentunit", .Min = 0, .Max = 1});
    frame->Fields[2]->SetConfig({.Unit = "m3"});
    frame->Extend(rows);
    return frame;
  }

 private:
  std::optional<std::vector<data::Value>> Sample(const TankConfig& config, const Time& time) override {
    if (time < state.Time) {
      return std::nullopt;
    }
    // The same moment may be asked for again and leaves the level as it is.
    if (time > state.Time) {
      const double seconds = std::chrono::duration<double>(time - state.Time).count();
      // From 0.6 of 100 with the pump on, 10.5 s give 60 + 10.5 = 70.5 and a level of 0.705.
      double volume = state.FillPercent * config.TankCapacity;
      volume += config.PumpOn ? config.FillRate * seconds : 0;
      volume -= config.DrainOpen ? config.DrainRate * seconds : 0;
      const double level = volume / config.TankCapacity;
      // A tank that holds nothing has no level, which would stay so for good.
      state = {.Time = time, .FillPercent = std::isnan(level) ? 0 : std::clamp(level, 0.0, 1.0)};
    }
    return std::vector<data::Value>{state.Time, state.FillPercent, config.TankCapacity * state.FillPercent,
                                    config.PumpOn, config.DrainOpen};
  }

  // Changed by Sample, so what a query gets depends on those before it.
  TankState state;
};

}  // namespace

Kind NewTankSimInfo(const Time& start) {
  const TankConfig defaults;
  return {.Info = {.Type = "tank",
                   .Name = "Tank",
                   .Description = "Fill and drain a water tank",
                   .ConfigFields = data::NewFrame(
                       "", {ConfigField("tankCapacity", defaults.TankCapacity, "m3"),
                            ConfigField("fillRate", defaults.FillRate, "cms"),
                            ConfigField("drainRate", defaults.DrainRate, "cms"),
                            ConfigField("drainOpen", defaults.DrainOpen), ConfigField("pumpOn", defaults.PumpOn)})},
          .Create = [state = TankState{.Time = start}](const SimulationKey& key) {
            return std::make_unique<TankSim>(key, state);
          }};
}

}  // namespace lumeris::sims
