/*
 * Computes a sine wave with optional noise from nothing but the time and the configuration, so any
 * moment can be asked for, in any order. The base class keeps the configuration and hands it to
 * Sample. Check turns down periods for which Sample could not find its place in the cycle.
 */
#include <cmath>
#include <numbers>

#include "pkg/tsdb/testdatasource/sims/configured.h"
#include "plugin-sdk/data/numbers.h"

namespace lumeris::sims {
namespace {

struct WaveformConfig {
  double Period = 10;  ///< Seconds. Without one the wave is flat.
  double Offset = 0;
  double Phase = 0;  ///< Stored for clients; it shifts nothing.
  double Amplitude = 1;
  double Noise = 0;
};
// Zero is left out of the JSON for offset, phase and noise, but period and amplitude are written
// even then.
DESCRIBE(WaveformConfig, FIELD(Period, .json = "period"), FIELD(Offset, .json = "offset,omitempty"),
         FIELD(Phase, .json = "phase,omitempty"), FIELD(Amplitude, .json = "amplitude"),
         FIELD(Noise, .json = "noise,omitempty"));

/// The milliseconds of a period, or 0 when there is no such number.
int64_t CycleOf(const WaveformConfig& config) {
  // 10 s give 10000. Both 0.0001 s, which is cut to 0, and 1e300 s, which no int64_t can hold,
  // give 0.
  return data::Truncate<int64_t>(1000 * config.Period).value_or(0);
}

/// From 0 up to 1, without any pattern, but always the same for one millisecond.
double NoiseAt(int64_t millisecond) {
  // Unsigned, because the products are meant to wrap around.
  uint64_t bits = static_cast<uint64_t>(millisecond) * 0x9E3779B97F4A7C15;
  bits = (bits ^ (bits >> 30)) * 0xBF58476D1CE4E5B9;
  bits = (bits ^ (bits >> 27)) * 0x94D049BB133111EB;
  // The shift leaves 53 bits, as many as a double holds exactly, so the result can't round up to
  // 1.
  return static_cast<double>((bits ^ (bits >> 31)) >> 11) * 0x1p-53;
}

class WaveformSim final : public ConfiguredSimulation<WaveformConfig> {
 public:
  using ConfiguredSimulation::ConfiguredSimulation;

  data::FramePtr NewFrame(int64_t rows) const override {
    data::FramePtr frame = data::NewFrame("", {data::NewField<Time>("Time"), data::NewField<double>("Value")});
    frame->Extend(rows);
    return frame;
  }

 private:
  std::optional<std::vector<data::Value>> Sample(const WaveformConfig& config, const Time& time) override {
    const int64_t millisecond = time.UnixMilli();
    double angle = 0;
    if (config.Period > 0) {
      // At 22500 ms with 10 s this is 2500 / 10000, a quarter turn. The remainder needs a cycle
      // other than 0, which Check ensures.
      angle = std::numbers::pi * 2 * static_cast<double>(millisecond % CycleOf(config)) / (1000 * config.Period);
    }
    double value = std::sin(angle) * config.Amplitude + config.Offset;
    if (config.Noise > 0) {
      // Stretches 0 to 1 over -Noise to Noise.
      value += NoiseAt(millisecond) * 2 * config.Noise - config.Noise;
    }
    return std::vector<data::Value>{time, value};
  }

  Result<> Check(const WaveformConfig& config) const override {
    return config.Period <= 0 || CycleOf(config) > 0
               ? Result<>()
               : errors::Format("no wave has a period of %v seconds", config.Period);
  }
};

}  // namespace

Kind NewSinewaveInfo() {
  const WaveformConfig defaults;
  return {.Info = {.Type = "sine",
                   .Name = "Sine",
                   .Description = "Sinewave generator",
                   .ConfigFields = data::NewFrame(
                       "", {ConfigField("period", defaults.Period, "s"), ConfigField("offset", defaults.Offset),
                            ConfigField("phase", defaults.Phase), ConfigField("amplitude", defaults.Amplitude),
                            ConfigField("noise", defaults.Noise)})},
          .Create = [](const SimulationKey& key) { return std::make_unique<WaveformSim>(key); }};
}

}  // namespace lumeris::sims
