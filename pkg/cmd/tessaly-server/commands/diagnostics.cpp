#include "pkg/cmd/tessaly-server/commands/diagnostics.h"

#include "base/os/environment.h"
#include "base/text/numbers.h"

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

}  // namespace lumeris::commands
