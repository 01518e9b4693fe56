#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "pkg/infra/log/log.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::opentsdb {

/// One series of an answer, which is a list of them.
struct OpenTsdbResponse {
  std::string Metric;
  std::map<std::string, std::string> Tags;
  /// By their Unix seconds, written out. Null where there is no value.
  std::map<std::string, std::optional<double>> DataPoints;
};
RECORD(OpenTsdbResponse);

/// A frame for each series, sorted by time. Fails for a point whose time is no integer, and logs it.
Result<data::Frames> ToDataFrames(const std::vector<OpenTsdbResponse>& series, const log::Logger& logger);

}  // namespace lumeris::opentsdb
