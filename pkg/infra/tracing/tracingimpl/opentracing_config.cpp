/*
 * Reads the legacy tracer's configuration in two steps. ReadOpentracingConfig fills it from the
 * settings, and ApplyJaegerEnvironment then changes it in place from the JAEGER_ variables. Nearly
 * all of those pass through Override, which skips empty ones and lets the target's type select a
 * Parse overload. The first unreadable variable ends the second step with an error, and changes
 * made before it stay in the configuration.
 */
#include "pkg/infra/tracing/tracingimpl/opentracing_config.h"

#include "base/net/address.h"
#include "base/os/environment.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "pkg/infra/tracing/tracingimpl/exporters.h"
#include "pkg/setting/cfg.h"
#include "pkg/setting/redaction.h"

namespace lumeris::tracing::tracingimpl {
namespace {

constexpr std::string_view HostVariable = "JAEGER_AGENT_HOST";
constexpr std::string_view PortVariable = "JAEGER_AGENT_PORT";
constexpr std::string_view LocalHost = "localhost";
constexpr uint16_t DefaultAgentPort = 6831;

Attributes ParseCustomTags(std::string_view list) {
  Attributes tags;
  for (const std::string_view item : text::SplitViews(list, ",")) {
    // An item without a colon is skipped silently, unlike in JAEGER_TAGS. Parts after the second
    // are ignored, so "a:b:c" sets a to b.
    if (const std::vector<std::string> parts = text::Split(item, ":"); parts.size() >= 2) {
      Set(tags, parts[0], parts[1]);
    }
  }
  return tags;
}

/// A tag's value may be "${NAME}" or "${NAME:default}".
std::string ExpandTagValue(std::string_view value) {
  if (!value.starts_with("${") || !value.ends_with("}")) {
    return std::string(value);
  }
  // Three characters go: "${" in front and "}" behind. "${ZONE:eu}" has ten, leaving the seven of
  // "ZONE:eu". The two checks above ensure at least three, so the subtraction can't wrap.
  const text::Halves reference = text::Cut(value.substr(2, value.size() - 3), ":");
  const std::string expanded = os::GetEnv(reference.Before);
  // A variable that is set but empty also falls back to the default.
  return expanded.empty() ? std::string(reference.After) : expanded;
}

/// A text that must be the URL of a server.
struct Endpoint {
  std::string& Text;
};

Result<> Parse(std::string_view text, std::string& target) {
  target = text;
  return {};
}

Result<> Parse(std::string_view text, Endpoint target) {
  // Checked before the assignment, so a bad URL leaves the old text. The parsed form is dropped
  // and the text stored as given.
  TRY(ParseEndpoint(text));
  target.Text = text;
  return {};
}

Result<> Parse(std::string_view text, bool& target) {
  target = TRY(text::ParseBool(text));
  return {};
}

Result<> Parse(std::string_view text, double& target) {
  target = TRY(text::ParseFloat(text));
  return {};
}

Result<> Parse(std::string_view text, uint16_t& port) {
  port = TRY(net::ParsePort(text));
  return {};
}

Result<> Parse(std::string_view text, size_t& target) {
  // Zero or a negative number counts as readable but leaves the target alone, so it is no error.
  if (const int64_t size = TRY(text::ParseInt(text)); size > 0) {
    target = static_cast<size_t>(size);
  }
  return {};
}

Result<> Parse(std::string_view text, Duration& target) {
  if (const Duration interval = TRY(ParsePlainDuration(text)); interval > Duration::zero()) {
    target = interval;
  }
  return {};
}

/// "name=value" pairs, separated by commas.
Result<> Parse(std::string_view text, Attributes& tags) {
  for (const std::string& item : text::FieldsBy(text, ",")) {
    const auto [name, value, found] = text::Cut(item, "=");
    if (!found) {
      return text::ErrSyntax;
    }
    Set(tags, text::TrimSpace(name), ExpandTagValue(text::TrimSpace(value)));
  }
  return {};
}

template <class Target>
Result<> Override(std::string_view name, Target&& target) {
  const std::string value = os::GetEnv(name);
  // The parser's own error is dropped. The message names the variable and passes its value through
  // RedactedValue instead of printing it directly.
  if (!value.empty() && !Parse(value, std::forward<Target>(target))) {
    return errors::Format("cannot parse env var %s=%s", name, setting::RedactedValue(name, value));
  }
  return {};
}

std::string AgentHost() {
  const std::string host = os::GetEnv(HostVariable);
  // Brackets around an IPv6 address are removed because JoinHostPort adds them itself: "[::1]"
  // becomes "::1" here and "[::1]:6831" once joined.
  return std::string(host.empty() ? LocalHost : text::Trim(host, "[]"));
}

bool EnvironmentNamesAgent() {
  return !os::GetEnv(HostVariable).empty() || !os::GetEnv(PortVariable).empty();
}

Result<> OverrideSampler(OpentracingConfig& config) {
  // Any text is accepted here; an unknown type is refused later, by StartSampler.
  TRY(Override("JAEGER_SAMPLER_TYPE", config.SamplerType));
  TRY(Override("JAEGER_SAMPLER_PARAM", config.SamplerParam));
  TRY(Override("JAEGER_SAMPLER_MAX_OPERATIONS", config.MaxOperations));
  TRY(Override("JAEGER_SAMPLER_REFRESH_INTERVAL", config.RefreshInterval));

  if (const std::string manager = os::GetEnv("JAEGER_SAMPLER_MANAGER_HOST_PORT"); !manager.empty()) {
    // A value with a scheme is used as it stands, while a bare "agent:5778" becomes an http URL
    // with the path /sampling. The sampling endpoint read next can still replace it.
    config.SamplingServerURL = manager.contains("://") ? manager : text::Concat("http://", manager, "/sampling");
  }
  TRY(Override("JAEGER_SAMPLING_ENDPOINT", Endpoint{config.SamplingServerURL}));
  if (config.SamplingServerURL.empty()) {
    // Agents serve the strategies too.
    config.SamplingServerURL = text::Concat("http://", net::JoinHostPort(AgentHost(), "5778"), "/sampling");
  }
  return {};
}

Result<> OverrideReporter(OpentracingConfig& config) {
  TRY(Override("JAEGER_REPORTER_MAX_QUEUE_SIZE", config.MaxQueueSize));
  TRY(Override("JAEGER_REPORTER_FLUSH_INTERVAL", config.FlushInterval));
  TRY(Override("JAEGER_REPORTER_LOG_SPANS", config.LogsSpans));
  TRY(Override("JAEGER_REPORTER_ATTEMPT_RECONNECTING_DISABLED", config.NeverReconnects));
  TRY(Override("JAEGER_REPORTER_ATTEMPT_RECONNECT_INTERVAL", config.ReconnectInterval));
  TRY(Override("JAEGER_ENDPOINT", Endpoint{config.Endpoint}));
  TRY(Override("JAEGER_USER", config.User));
  TRY(Override("JAEGER_PASSWORD", config.Password));

  if (EnvironmentNamesAgent()) {
    // Preset for the case where just the host is named. With just the port set to 7000 the address
    // becomes "localhost:7000". Either variable replaces an address from the settings.
    uint16_t port = DefaultAgentPort;
    TRY(Override(PortVariable, port));
    config.Address = net::JoinHostPort(AgentHost(), text::FormatUint(port));
  }
  return {};
}

}  // namespace

Result<OpentracingConfig> ReadOpentracingConfig(const setting::Cfg& cfg) {
  const ini::Section section = TRY(cfg.Raw.GetSection("tracing.jaeger"));
  OpentracingConfig config{
      .Address = section.Key("address").String(),
      .Tags = ParseCustomTags(section.Key("always_included_tag").String()),
      .SamplerType = section.Key("sampler_type").MustWord(),
      .SamplerParam = section.Key("sampler_param").MustFloat64(1),
      .SamplingServerURL = section.Key("sampling_server_url").String(),
      .ZipkinPropagation = section.Key("zipkin_propagation").MustBool(false),
      .DisableSharedZipkinSpans = section.Key("disable_shared_zipkin_spans").MustBool(false),
  };
  if (config.Address.empty() && EnvironmentNamesAgent()) {
    // May lack a half, as in "agent:" without a port. Being non-empty, it still shows that the
    // legacy tracer is chosen, and OverrideReporter later rebuilds it with the defaults.
    config.Address = text::Concat(os::GetEnv(HostVariable), ":", os::GetEnv(PortVariable));
  }
  return config;
}

Result<> ApplyJaegerEnvironment(OpentracingConfig& config) {
  TRY(Override("JAEGER_SERVICE_NAME", config.ServiceName));
  TRY(Override("JAEGER_DISABLED", config.Disabled));
  TRY(Override("JAEGER_TAGS", config.Tags));
  TRY(Override("JAEGER_TRACEID_128BIT", config.Uses128BitIDs));
  // Checked like the others, but without effect: the tracer is given no registry to keep metrics in.
  bool rpcMetrics = false;
  TRY(Override("JAEGER_RPC_METRICS", rpcMetrics));
  TRY(OverrideSampler(config));
  return OverrideReporter(config);
}

}  // namespace lumeris::tracing::tracingimpl
