#pragma once

#include <memory>
#include <string>

#include "base/errors/result.h"
#include "base/os/file.h"
#include "pkg/infra/diagnostics/execution_trace.h"
#include "pkg/infra/diagnostics/profiling_server.h"

namespace lumeris::commands {

// Flags set the members of both structs. ZQ_DIAGNOSTICS_ variables that are not empty prevail over them.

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

/// Null when profiling is off, or when its address cannot be opened: that is printed, and the server still starts.
std::unique_ptr<diagnostics::ProfilingServer> StartProfiling(const ProfilingDiagnostics& profiling);

/// Records the execution trace into a file for as long as it lives.
class TraceFile {
 public:
  /// Null when tracing is off.
  static Result<std::unique_ptr<TraceFile>> Start(const TracingDiagnostics& tracing);
  ~TraceFile();

 private:
  explicit TraceFile(os::File file) : file(std::move(file)) {}

  os::File file;
  std::unique_ptr<diagnostics::ExecutionTrace> trace;
};

}  // namespace lumeris::commands
