#pragma once

#include <string>

#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::graphite::testkit {

/// A real Graphite on a free port, from its construction to its end.
class GraphiteServer {
 public:
  /// Takes a JSON object with the points of each series, as in {"a.b": [[1650000000, 1.5]]}. It keeps a point a minute
  /// for a week.
  explicit GraphiteServer(std::string series);

  std::string URL() const { return "http://127.0.0.1:" + port; }

 private:
  const lumeris::testkit::TempFolder folder;
  const std::string port;
  lumeris::testkit::Process process;
};

}  // namespace lumeris::graphite::testkit
