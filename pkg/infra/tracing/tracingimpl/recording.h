#pragma once

#include <mutex>
#include <optional>

#include "pkg/infra/tracing/tracingimpl/span_data.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::tracing::tracingimpl {

class Batcher;

/// How much one span may hold. What goes beyond is counted and dropped; of events the oldest.
struct SpanLimits {
  /// In characters, of the text of an attribute. Callers choose some of these, such as a request's URL.
  size_t ValueLength = 4096;
  size_t AttributeCount = 128;
  size_t EventCount = 128;
  size_t EventAttributeCount = 128;
  size_t LinkCount = 128;
};

/// A sampled span from its start until `End` hands it to the batcher; later changes are ignored. Safe on any thread.
class Recording {
 public:
  /// The limits, the batcher and the clock must outlive it.
  Recording(SpanContext context, std::string_view name, SpanKind kind, const SpanLimits& limits, Batcher& batcher,
            const tasks::Clock& clock);

  bool IsOpen() const;

  void SetName(std::string_view name);
  void SetAttribute(std::string_view key, AttributeValue value);
  /// Nothing replaces Ok, and Unset does not replace Error. Only an error has a description.
  void SetStatus(StatusCode code, std::string_view description);
  void AddEvent(std::string_view name, Attributes attributes);
  void AddLink(const SpanContext& other);
  void End();

 private:
  void Shorten(AttributeValue& value) const;

  const SpanLimits& limits;
  Batcher& batcher;
  const tasks::Clock& clock;
  const Instant started;

  mutable std::mutex mutex;
  std::optional<SpanData> data;
};

/// The text and the number of an event's value under its key, as far as they are given.
Attributes EventAttributes(std::string_view key, const EventValue& value);

}  // namespace lumeris::tracing::tracingimpl
