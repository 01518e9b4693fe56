#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/errors/result.h"

namespace lumeris {

/// A time zone: the rule that turns instants into wall-clock readings and back.
///
/// Zones are immutable and live as long as the process, so a pointer or reference to one may be kept and used from
/// any thread. Asking twice for the same zone gives the same object.
class Zone {
 public:
  /// What a zone says about one instant.
  struct Period {
    int Offset = 0;                 ///< Seconds east of UTC.
    std::string_view Abbreviation;  ///< Such as "CEST"; empty in a fixed zone.
  };

  static const Zone& UTC();

  /// The process's zone, named "Local": the one that the variable TZ names at the first call, else the machine's,
  /// else UTC.
  static const Zone& Local();

  /// The nameless zone that is always `offset` seconds east of UTC (at most a day either way); UTC for 0.
  static const Zone& Fixed(int offset);

  /// The zone of an IANA name such as "Europe/Berlin"; "" and "UTC" give UTC, "Local" the process's zone.
  /// The name may come from outside. Fails with "unknown time zone NAME".
  static Result<const Zone*> Load(std::string_view name);

  Zone(const Zone&) = delete;
  Zone& operator=(const Zone&) = delete;

  const std::string& Name() const { return name; }

  Period At(int64_t unixSeconds) const;

  /// The instant at which this zone's clocks show `wallSeconds`, counted from 1970-01-01 00:00:00. A reading that a
  /// change of offset skips or repeats is taken with the offset from before the change.
  int64_t InstantOf(int64_t wallSeconds) const;

 private:
  struct Rules;

  Zone(std::string name, Period constant, const Rules* rules);

  std::string name;
  Period constant;  // Holds at all times when there are no rules.
  const Rules* rules;
};

}  // namespace lumeris
