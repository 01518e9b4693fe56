#pragma once

#include <span>

#include "base/io/io.h"
#include "pkg/tsdb/influxdb/query.h"

namespace lumeris::influxdb {

struct ResponseParser {
  /// Reads the server's answer to the statements of these queries, which it answers in their order. What fails as a
  /// whole, or can't be read, becomes the entry "A".
  static backend::QueryDataResponse Parse(io::Reader& body, std::span<const Query> queries);
};

}  // namespace lumeris::influxdb
