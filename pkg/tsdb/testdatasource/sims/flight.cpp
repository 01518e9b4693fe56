/*
 * Computes where a plane on a circle is from the time and the configuration alone, so times can be
 * sampled in any order and repeated with the same result. The base class holds the configuration
 * and its lock and calls Sample; it also calls Check before it stores a change, which keeps a lap
 * of zero out of Sample. NewFlightSimInfo hands the engine the defaults and the function that
 * creates the simulation.
 */
#include <cmath>
#include <numbers>

#include "pkg/tsdb/testdatasource/sims/configured.h"
#include "plugin-sdk/data/numbers.h"

namespace lumeris::sims {
namespace {

struct FlightConfig {
  double CenterLat = 37.83;
  double CenterLng = -122.42487;
  double Radius = 0.01;
  double AltitudeMin = 350;
  double AltitudeMax = 400;
  double Period = 10;  ///< Seconds.
};
DESCRIBE(FlightConfig, FIELD(CenterLat, .json = "centerLat"), FIELD(CenterLng, .json = "centerLng"),
         FIELD(Radius, .json = "radius"), FIELD(AltitudeMin, .json = "altitudeMin"),
         FIELD(AltitudeMax, .json = "altitudeMax"), FIELD(Period, .json = "period"));

/// The nanoseconds of a lap, or 0 when the period is too short or too long for any.
int64_t LapOf(const FlightConfig& config) {
  // The default of 10 seconds gives 10,000,000,000; half a nanosecond is cut to 0.
  return data::Truncate<int64_t>(1e9 * config.Period).value_or(0);
}

class FlightSim final : public ConfiguredSimulation<FlightConfig> {
 public:
  using ConfiguredSimulation::ConfiguredSimulation;

  data::FramePtr NewFrame(int64_t rows) const override {
    // Sample has to return its values in the order of these fields.
    data::FramePtr frame =
        data::NewFrame("", {data::NewField<Time>("time"), data::NewField<double>("lat"), data::NewField<double>("lng"),
                            data::NewField<double>("heading"), data::NewField<double>("altitude")});
    frame->Extend(rows);
    return frame;
  }

 private:
  std::optional<std::vector<data::Value>> Sample(const FlightConfig& config, const Time& time) override {
    // Not 0, by Check and the default, so the remainder and the division below are defined. It may
    // be negative, which flies the circle backwards.
    const int64_t lap = LapOf(config);
    // The processor has no remainder of the lowest integer by -1.
    const int64_t flown = lap == -1 ? 0 : time.UnixNano() % lap;
    // With the defaults, 2.5 s into a lap is a part of 0.25: latitude 37.84, the centre's
    // longitude, heading 90 and altitude 362.5.
    const double part = static_cast<double>(flown) / static_cast<double>(lap);
    const double angle = part * 2 * std::numbers::pi;
    return std::vector<data::Value>{time, std::sin(angle) * config.Radius + config.CenterLat,
                                    std::cos(angle) * config.Radius + config.CenterLng, 180 * angle / std::numbers::pi,
                                    (config.AltitudeMax - config.AltitudeMin) * part + config.AltitudeMin};
  }

  Result<> Check(const FlightConfig& config) const override {
    return LapOf(config) != 0 ? Result<>() : errors::Format("no plane flies a circle in %v seconds", config.Period);
  }
};

}  // namespace

Kind NewFlightSimInfo() {
  const FlightConfig defaults;
  return {.Info = {.Type = "flight",
                   .Name = "Flight",
                   .Description = "simple circling airplain",
                   .ConfigFields = data::NewFrame(
                       "", {ConfigField("centerLat", defaults.CenterLat), ConfigField("centerLng", defaults.CenterLng),
                            ConfigField("radius", defaults.Radius), ConfigField("altitudeMin", defaults.AltitudeMin),
                            ConfigField("altitudeMax", defaults.AltitudeMax),
                            ConfigField("period", defaults.Period, "s")})},
          .Create = [](const SimulationKey& key) { return std::make_unique<FlightSim>(key); }};
}

}  // namespace lumeris::sims
