#pragma once

#include <string>

#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::testkit {

/// A real InfluxDB server on a free port, from its construction to its end, with a database "metrics".
class InfluxDBServer {
 public:
  InfluxDBServer();

  const std::string& URL() const { return url; }

  /// Lines with their times in this precision, such as "ms".
  void Write(std::string lines, std::string_view precision) const;

 private:
  void Post(std::string_view path, std::string body) const;

  const TempFolder folder;
  const std::string url;
  Process process;
};

}  // namespace lumeris::testkit
