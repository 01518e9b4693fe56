#pragma once

#include <string>
#include <vector>

#include "base/time/time.h"
#include "pkg/infra/tracing/tracingimpl/span_context.h"

namespace lumeris::tracing::tracingimpl {

struct Attribute {
  std::string Key;
  AttributeValue Value;

  bool operator==(const Attribute&) const = default;
};

using Attributes = std::vector<Attribute>;

/// Replaces the value of the key, or adds it.
void Set(Attributes& attributes, std::string_view key, AttributeValue value);

/// The key under which a resource names its service.
inline constexpr std::string_view ServiceNameKey = "service.name";

struct Event {
  Time At;
  std::string Name;  ///< Empty for a log entry of the legacy tracer.
  tracingimpl::Attributes Attributes;
  uint32_t DroppedAttributes = 0;
};

/// All that is known of a span, as exporters get it.
struct SpanData {
  SpanContext Context;
  std::string Name;
  SpanKind Kind = SpanKind::Internal;
  Time Start;
  Duration Elapsed{};
  tracingimpl::Attributes Attributes;
  std::vector<Event> Events;
  std::vector<SpanContext> Links;
  StatusCode Status = StatusCode::Unset;
  std::string StatusDescription;
  uint32_t DroppedAttributes = 0;
  uint32_t DroppedEvents = 0;
  uint32_t DroppedLinks = 0;
};

/// Who made the spans of an exporter.
struct Origin {
  /// Describes the process.
  Attributes Resource;
  /// The tracer's name. The legacy tracer has none.
  std::string Scope;
};

/// Sends ended spans to a peer. Used by one task at a time.
class Exporter {
 public:
  virtual ~Exporter() = default;

  virtual Result<> Export(const Context& ctx, std::span<const SpanData> spans) = 0;
};

}  // namespace lumeris::tracing::tracingimpl
