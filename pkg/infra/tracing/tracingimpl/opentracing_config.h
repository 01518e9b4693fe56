#pragma once

#include "pkg/infra/tracing/tracingimpl/span_data.h"

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::tracing::tracingimpl {

struct OpentracingConfig {
  /// The agent's "host:port". Empty when the legacy tracer is not chosen.
  std::string Address;
  Attributes Tags;
  std::string SamplerType;
  double SamplerParam = 1;
  std::string SamplingServerURL;
  bool ZipkinPropagation = false;
  bool DisableSharedZipkinSpans = false;

  // Only the environment changes these.
  std::string ServiceName = "Ardentix lumeris Tessaly";
  bool Disabled = false;
  bool Uses128BitIDs = false;
  size_t MaxOperations = 2000;
  Duration RefreshInterval = 1min;
  size_t MaxQueueSize = 2048;
  Duration FlushInterval = 1s;
  bool LogsSpans = false;
  bool NeverReconnects = false;
  Duration ReconnectInterval = 30s;
  /// A collector's URL. Spans then go there, not to the agent.
  std::string Endpoint;
  std::string User;
  std::string Password;
};

/// What [tracing.jaeger] says, with the address from the environment where it has none.
Result<OpentracingConfig> ReadOpentracingConfig(const setting::Cfg& cfg);

/// Replaces the values for which a JAEGER_ variable is set and not empty. A size or an interval that is not positive
/// keeps the default.
Result<> ApplyJaegerEnvironment(OpentracingConfig& config);

}  // namespace lumeris::tracing::tracingimpl
