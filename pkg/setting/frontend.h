#pragma once

// Settings that go to the browser as JSON.

#include <string>

#include "base/records/records.h"

namespace lumeris::setting {

struct DateFormatIntervals {
  std::string Millisecond;
  std::string Second;
  std::string Minute;
  std::string Hour;
  std::string Day;
  std::string Month;
  std::string Year;
};
RECORD(DateFormatIntervals);

struct DateFormats {
  std::string FullDate;
  bool UseBrowserLocale = false;
  DateFormatIntervals Interval;
  std::string DefaultTimezone;
  std::string DefaultWeekStart;
};
RECORD(DateFormats);

/// Error reports from the browser in Sentry's form.
struct Sentry {
  bool Enabled = false;
  std::string DSN;
  std::string CustomEndpoint;
  double SampleRate = 0;
  int64_t EndpointRPS = 0;
  int64_t EndpointBurst = 0;
};
RECORD(Sentry);

/// Error reports from the browser by the built-in agent.
struct ZephrinJavascriptAgent {
  bool Enabled = false;
  std::string CustomEndpoint;
  int64_t EndpointRPS = 0;
  int64_t EndpointBurst = 0;
  bool ErrorInstrumentalizationEnabled = false;
  bool ConsoleInstrumentalizationEnabled = false;
  bool WebVitalsInstrumentalizationEnabled = false;
  std::string ApiKey;
};
RECORD(ZephrinJavascriptAgent);

}  // namespace lumeris::setting
