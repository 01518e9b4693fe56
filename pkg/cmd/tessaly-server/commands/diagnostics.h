#pragma once

#include <string>

#include "base/errors/result.h"

namespace lumeris::commands {

// Both are set by flags, over which the ZQ_DIAGNOSTICS_ variables prevail where they are not empty.

struct ProfilingDiagnostics {
  bool Enabled = false;
  std::string Addr = "localhost";
  uint64_t Port = 6060;

  Result<> OverrideWithEnv();
};

struct TracingDiagnostics {
  bool Enabled = false;
  std::string File = "trace.out";

  Result<> OverrideWithEnv();
};

}  // namespace lumeris::commands
