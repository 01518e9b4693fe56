/*
 * Builds the tracer's configuration from the settings sections and the OTEL_ variables. The
 * section that has an address picks the exporter, Jaeger before OTLP and Noop when neither has
 * one, and address and propagation are then read from the section last looked at. That choice also
 * decides whether the sampling variables count and which attributes describe the process. The
 * small readers write into structs that already hold defaults and leave a field alone when its
 * variable gives no usable number.
 */
#include "pkg/infra/tracing/tracingimpl/opentelemetry_config.h"

#include "base/os/environment.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/url/escape.h"
#include "pkg/infra/tracing/tracingimpl/sampler.h"
#include "pkg/setting/cfg.h"

namespace lumeris::tracing::tracingimpl {
namespace {

std::optional<int64_t> IntegerVariable(std::string_view name) {
  return text::ParseInt(text::TrimSpace(os::GetEnv(name)), 10, 32).OrNothing();
}

void ReadSize(std::string_view name, size_t& size) {
  // An empty optional compares less than any number, so this one test rejects a missing value as
  // well as 0 or -5.
  if (const auto value = IntegerVariable(name); value > 0) {
    size = static_cast<size_t>(*value);
  }
}

void ReadMilliseconds(std::string_view name, Duration& duration) {
  if (const auto value = IntegerVariable(name); value > 0) {
    duration = *value * 1ms;
  }
}

/// A negative one is no limit.
void ReadLimit(std::string_view name, size_t& limit) {
  // Unlike a size, a limit may be zero: 0 is stored as 0, while -1 becomes SIZE_MAX.
  if (const auto value = IntegerVariable(name)) {
    limit = *value < 0 ? SIZE_MAX : static_cast<size_t>(*value);
  }
}

BatchOptions BatchingFromEnvironment() {
  BatchOptions options;
  ReadSize("OTEL_BSP_MAX_QUEUE_SIZE", options.MaxQueueSize);
  ReadSize("OTEL_BSP_MAX_EXPORT_BATCH_SIZE", options.MaxBatchSize);
  ReadMilliseconds("OTEL_BSP_SCHEDULE_DELAY", options.Delay);
  ReadMilliseconds("OTEL_BSP_EXPORT_TIMEOUT", options.ExportTimeout);
  return options;
}

SpanLimits LimitsFromEnvironment() {
  SpanLimits limits;
  ReadLimit("OTEL_ATTRIBUTE_VALUE_LENGTH_LIMIT", limits.ValueLength);
  ReadLimit("OTEL_ATTRIBUTE_COUNT_LIMIT", limits.AttributeCount);
  // Must stand between the general and the span variables. With a general count of 64 and a span
  // count of 10, spans get 10 and events keep 64, unless the event variable says otherwise.
  limits.EventAttributeCount = limits.AttributeCount;
  ReadLimit("OTEL_SPAN_ATTRIBUTE_VALUE_LENGTH_LIMIT", limits.ValueLength);
  ReadLimit("OTEL_SPAN_ATTRIBUTE_COUNT_LIMIT", limits.AttributeCount);
  ReadLimit("OTEL_SPAN_EVENT_COUNT_LIMIT", limits.EventCount);
  ReadLimit("OTEL_SPAN_LINK_COUNT_LIMIT", limits.LinkCount);
  ReadLimit("OTEL_EVENT_ATTRIBUTE_COUNT_LIMIT", limits.EventAttributeCount);
  return limits;
}

Sampling SamplingFromEnvironment() {
  const std::string name = text::AsciiLower(text::TrimSpace(os::GetEnv("OTEL_TRACES_SAMPLER")));
  // A view into `name`, from which the prefix is cut. "parentbased_traceidratio" with the argument
  // 0.25 gives {true, 0.25}, and plain "always_off" gives {false, 0}.
  std::string_view root = name;
  const bool followsParent = text::ConsumePrefix(root, "parentbased_");
  if (root == "always_on" || root == "always_off") {
    return {followsParent, root == "always_on" ? 1.0 : 0.0};
  }
  if (root == "traceidratio") {
    const double ratio = text::ParseFloat(text::TrimSpace(os::GetEnv("OTEL_TRACES_SAMPLER_ARG"))).Or(1);
    // A missing, unreadable or out-of-range ratio, such as 1.5, samples everything instead of
    // failing.
    return {followsParent, IsProbability(ratio) ? ratio : 1};
  }
  return {};
}

/// OTEL_SERVICE_NAME is not read: the server always names its service itself.
Attributes ResourceFromEnvironment() {
  Attributes resource;
  for (const std::string& item : text::Split(os::GetEnv("OTEL_RESOURCE_ATTRIBUTES"), ",")) {
    // Items without "=" or with a blank key are dropped without an error. A value that can't be
    // unescaped is kept as written.
    if (const auto [key, value, found] = text::Cut(item, "="); found && !text::TrimSpace(key).empty()) {
      const std::string_view escaped = text::TrimSpace(value);
      Set(resource, text::TrimSpace(key), url::PathUnescape(escaped).Or(std::string(escaped)));
    }
  }
  return resource;
}

// Stricter than the environment's list: "team:core,,tier:1" passes because empty items are
// skipped, but a bare "team" fails the whole configuration.
Result<Attributes> ParseCustomAttributes(std::string_view list) {
  Attributes attributes;
  for (const std::string_view item : text::SplitViews(list, ",")) {
    if (const auto [key, value, found] = text::Cut(item, ":"); found) {
      Set(attributes, key, std::string(value));
    } else if (!item.empty()) {
      return errors::Format("custom attribute malformed - must be in 'key:value' form: %q", item);
    }
  }
  return attributes;
}

Attributes RuntimeAndLibraryAttributes(const std::string& buildVersion) {
  return {
      {"process.runtime.name", "c++"},
      {"process.runtime.version", text::FormatInt(__cplusplus)},
      {"process.runtime.description", "native code, compiler version " __VERSION__},
      {"telemetry.sdk.name", "lumeris"},
      {"telemetry.sdk.language", "cpp"},
      {"telemetry.sdk.version", buildVersion},
  };
}

Attributes DescribeProcess(ExporterKind exporter, const Attributes& custom, const std::string& buildVersion) {
  Attributes resource = ResourceFromEnvironment();
  const auto setAll = [&resource](const Attributes& attributes) {
    for (const auto& [key, value] : attributes) {
      Set(resource, key, value);
    }
  };
  // Set after the environment's attributes, so the server's name is applied on top of them. The
  // custom attributes follow, and outside Jaeger the runtime ones come last.
  Set(resource, ServiceNameKey, "zephrin");
  if (exporter == ExporterKind::Jaeger) {
    Set(resource, "environment", "production");
    setAll(custom);
  } else {
    Set(resource, "service.version", buildVersion);
    setAll(custom);
    setAll(RuntimeAndLibraryAttributes(buildVersion));
  }
  return resource;
}

}  // namespace

Result<OpentelemetryConfig> ReadOpentelemetryConfig(const setting::Cfg& cfg) {
  const ini::Section common = TRY(cfg.Raw.GetSection("tracing.opentelemetry"));
  // Parsed before an exporter is chosen, so a malformed list is an error even when tracing exports
  // nothing.
  const Attributes custom = TRY(ParseCustomAttributes(common.Key("custom_attributes").String()));

  OpentelemetryConfig config{.Batching = BatchingFromEnvironment(), .Limits = LimitsFromEnvironment()};
  ini::Section section = TRY(cfg.Raw.GetSection("tracing.opentelemetry.jaeger"));
  if (!section.Key("address").String().empty()) {
    config.Exporter = ExporterKind::Jaeger;
    config.Sampling = SamplingFromEnvironment();
  } else {
    // Sampling keeps its defaults on this path: follow the parent, else probability 1. With no
    // address at all, this section's propagation still matters, because the idle tracer goes on
    // passing the caller's trace.
    section = TRY(cfg.Raw.GetSection("tracing.opentelemetry.otlp"));
    config.Exporter = section.Key("address").String().empty() ? ExporterKind::Noop : ExporterKind::OTLP;
  }
  config.Address = section.Key("address").String();
  config.UsesJaegerHeaders = section.Key("propagation").MustWord() == "jaeger";
  config.Resource = DescribeProcess(config.Exporter, custom, cfg.BuildVersion);
  return config;
}

}  // namespace lumeris::tracing::tracingimpl
