#pragma once

#include <vector>

#include "base/json/value.h"
#include "base/records/records.h"

namespace lumeris::frontendlogging {

/// A batch of traces in the JSON encoding of the OpenTelemetry protocol.
class Traces {
 public:
  /// Refuses what isn't in that encoding.
  Result<> ReadJSON(json::Reader& reader);
  Result<> WriteJSON(json::Writer& writer) const;

  /// Every span of the batch, in order.
  std::vector<json::Value> SpanSlice() const;

 private:
  json::Value batch;
};
RECORD(Traces);

}  // namespace lumeris::frontendlogging
