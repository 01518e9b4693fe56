#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json/value.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::graphite {

/// In JSON a list of value and time. Graphite writes an infinite value as a number that is too large for a double.
struct DataTimePoint {
  std::optional<double> Value;
  std::optional<double> Timestamp;  ///< Unix seconds.

  Result<> ReadJSON(json::Reader& reader);
};
RECORD(DataTimePoint);

/// One series of an answer, which is a list of them.
struct TargetResponseDTO {
  std::string Target;
  std::vector<DataTimePoint> DataPoints;
  std::map<std::string, json::Value> Tags;
};
RECORD(TargetResponseDTO);

/// A frame for each series. Fails for a point without a time.
Result<data::Frames> ToDataFrames(const std::vector<TargetResponseDTO>& series);

}  // namespace lumeris::graphite
