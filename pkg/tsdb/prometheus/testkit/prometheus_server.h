#pragma once

#include <string>
#include <string_view>

#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::prometheus::testkit {

/// A real Prometheus server on a free port, from its construction to its end.
class PrometheusServer {
 public:
  struct Options {
    /// Lines of the OpenMetrics text format, with times, that it holds from the start. At least one, or nothing.
    std::string_view Samples;
    /// "host:port" of a page "/metrics" that it reads ten times a second, exemplars included.
    std::string_view Target;
    /// The text of a rule file, whose rules it evaluates ten times a second.
    std::string_view Rules;
  };

  explicit PrometheusServer(const Options& options);

  std::string URL() const { return url; }

 private:
  const lumeris::testkit::TempFolder folder;
  const std::string url;
  lumeris::testkit::Process process;
};

}  // namespace lumeris::prometheus::testkit
