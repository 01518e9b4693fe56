#pragma once

#include <string_view>

#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::http::testkit {

/// A real nginx, which listens from its construction to its end.
class Nginx {
 public:
  /// `directives` stand in the "http" block, a "server" among them. Their relative paths begin at `folder`, which must
  /// outlive it.
  Nginx(const lumeris::testkit::TempFolder& folder, std::string_view directives);

 private:
  lumeris::testkit::Process process;
};

}  // namespace lumeris::http::testkit
