#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/testkit/process.h"

namespace lumeris::suite::testkit {

/// A program of this build that serves HTTP at a port of the loopback host, from its construction to its end.
class Service {
 public:
  /// `environment` is added to the test's own. Returns when the program takes connections.
  Service(std::string_view program, std::map<std::string, std::string> environment, int port,
          const std::vector<std::string>& options = {});

  std::string URL() const { return "http://" + address; }

  lumeris::testkit::Process Process;

 private:
  const std::string address;
};

}  // namespace lumeris::suite::testkit
