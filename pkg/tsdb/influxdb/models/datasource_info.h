#pragma once

#include <cstdint>
#include <string>

#include "base/http/client.h"
#include "base/records/records.h"

namespace lumeris::influxdb::models {

/// What the data source's JSON says. An empty text or 0 there counts as the default.
struct Settings {
  std::string Version;        ///< "InfluxQL", the default, or "Flux": the language of the queries.
  std::string HTTPMode;       ///< "GET", the default, or "POST": how InfluxQL travels.
  std::string TimeInterval;   ///< Only the browser uses it.
  std::string DefaultBucket;  ///< This and all below are for Flux.
  std::string Organization;
  int64_t MaxSeries = 0;  ///< The most in one answer, 1000 by default.
};
RECORD(Settings);

/// What is kept for one data source until its settings change.
struct DatasourceInfo : Settings {
  http::Client HTTPClient;
  std::string Token;
  std::string URL;
  std::string Database;
};

}  // namespace lumeris::influxdb::models
