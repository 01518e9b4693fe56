#include "pkg/cmd/tessaly-server/commands/diagnostics.h"

#include <fcntl.h>

#include "base/os/console.h"
#include "base/os/environment.h"
#include "base/text/numbers.h"
#include "pkg/infra/log/log.h"

namespace lumeris::commands {
namespace {

Result<> Override(bool& setting, std::string_view variable) {
  if (const std::string value = os::GetEnv(variable); !value.empty()) {
    setting =
        TRY_OR(text::ParseBool(value), errors::Format("failed to parse %s environment variable as bool", variable));
  }
  return {};
}

Result<> Override(uint64_t& setting, std::string_view variable) {
  if (const std::string value = os::GetEnv(variable); !value.empty()) {
    setting = TRY_OR(text::ParseUint(value, text::BaseFromPrefix),
                     errors::Format("failed to parse %s environment variable to unsigned integer", variable));
  }
  return {};
}

void Override(std::string& setting, std::string_view variable) {
  if (const std::string value = os::GetEnv(variable); !value.empty()) {
    setting = value;
  }
}

}  // namespace

Result<> ProfilingDiagnostics::OverrideWithEnv() {
  TRY(Override(Enabled, "ZQ_DIAGNOSTICS_PROFILING_ENABLED"));
  Override(Addr, "ZQ_DIAGNOSTICS_PROFILING_ADDR");
  return Override(Port, "ZQ_DIAGNOSTICS_PROFILING_PORT");
}

Result<> TracingDiagnostics::OverrideWithEnv() {
  TRY(Override(Enabled, "ZQ_DIAGNOSTICS_TRACING_ENABLED"));
  Override(File, "ZQ_DIAGNOSTICS_TRACING_FILE");
  return {};
}

std::unique_ptr<diagnostics::ProfilingServer> StartProfiling(const ProfilingDiagnostics& profiling) {
  if (!profiling.Enabled) {
    return nullptr;
  }
  os::Print("diagnostics: pprof profiling enabled addr %s port %d\n", profiling.Addr, profiling.Port);
  auto server = diagnostics::ProfilingServer::Start(text::Format("%s:%d", profiling.Addr, profiling.Port));
  if (!server) {
    os::PrintError("diagnostics: going on without profiling: %s\n", server.Err());
    return nullptr;
  }
  return std::move(*server);
}

Result<std::unique_ptr<TraceFile>> TraceFile::Start(const TracingDiagnostics& tracing) {
  if (!tracing.Enabled) {
    return std::unique_ptr<TraceFile>();
  }
  os::Print("diagnostics: tracing enabled file %s\n", tracing.File);
  os::File file = TRY(os::File::Open(tracing.File, O_RDWR | O_CREAT | O_TRUNC, 0666));
  std::unique_ptr<TraceFile> self(new TraceFile(std::move(file)));
  self->trace = TRY(diagnostics::ExecutionTrace::Start(self->file));
  return self;
}

TraceFile::~TraceFile() {
  const Result<> stopped = trace ? trace->Stop() : Result<>();
  const Result<> closed = file.Close();
  if (const Result<>& outcome = stopped ? closed : stopped; !outcome) {
    log::New("cli").Error("Failed to write trace diagnostics", "path", file.Path(), "err", outcome.Err());
  }
}

}  // namespace lumeris::commands
