#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <variant>

#include "base/context/context.h"
#include "pkg/registry/registry.h"

namespace lumeris::http {
class Header;
}

/// Distributed traces of the server's work. Everything here may be called from any thread.
///
///   auto span = tracer.Start(ctx, "load dashboard");
///   span->SetAttributes("uid", uid);
///   return store.Get(span.Context(), uid);
namespace lumeris::tracing {

using AttributeValue = std::variant<std::string, int64_t, double, bool>;

/// A text, a number, or both. An empty text and 0 count as not given.
struct EventValue {
  std::string Str;
  int64_t Num = 0;

  bool operator==(const EventValue&) const = default;
};

enum class StatusCode : uint8_t { Unset, Error, Ok };

enum class SpanKind : uint8_t { Internal, Server, Client };

struct SpanOptions {
  SpanKind Kind = SpanKind::Internal;
  /// Also links the span to the remote one that `Tracer::Extract` put into the context.
  bool LinkToParent = false;
};

/// One timed step of a trace. It is exported when it ends; one that is destroyed without having ended is dropped.
class Span {
 public:
  virtual ~Span() = default;

  /// One event for each value, named by the key in the same place.
  virtual void AddEvents(std::span<const std::string_view> keys, std::span<const EventValue> values) = 0;

  /// Only the first call counts.
  virtual void End() = 0;

  /// False when whatever is said about the span is thrown away: callers may then spare themselves the work.
  virtual bool IsRecording() const = 0;

  virtual void RecordError(const Error& error) = 0;
  virtual void SetAttributes(std::string_view key, AttributeValue value) = 0;
  virtual void SetName(std::string_view name) = 0;
  virtual void SetStatus(StatusCode code, std::string_view description) = 0;
};

/// A started span and the context in which its children start. It ends the span when it goes out of scope.
class [[nodiscard]] ScopedSpan {
 public:
  ScopedSpan(lumeris::Context context, std::shared_ptr<Span> span)
      : context(std::move(context)), span(std::move(span)) {}
  ScopedSpan(ScopedSpan&&) noexcept = default;
  ScopedSpan& operator=(ScopedSpan&&) = delete;

  ~ScopedSpan() {
    if (span && !discarded) {
      span->End();
    }
  }

  const lumeris::Context& Context() const { return context; }

  Span& operator*() const { return *span; }
  Span* operator->() const { return span.get(); }

  /// Leaves the span without an end, so that it is never exported.
  void Discard() { discarded = true; }

 private:
  lumeris::Context context;
  std::shared_ptr<Span> span;
  bool discarded = false;
};

/// There is one for the process, made by the wiring; it must outlive its spans. Its `Run` waits until the context
/// ends, then exports what is left.
class Tracer : public registry::BackgroundService {
 public:
  /// Starts a child of the span in `ctx`, or a new trace when there is none.
  virtual ScopedSpan Start(const Context& ctx, std::string_view name, const SpanOptions& options) = 0;
  ScopedSpan Start(const Context& ctx, std::string_view name) { return Start(ctx, name, {}); }

  /// `ctx` with the remote span that the headers of an incoming request name, if they name one.
  virtual Context Extract(const Context& ctx, const http::Header& header) = 0;

  /// Names `span`, whose context is `ctx`, in the headers of an outgoing request.
  virtual void Inject(const Context& ctx, http::Header& header, Span& span) = 0;
};

/// The id of the trace that `ctx` belongs to. Empty without one, and with `sampledOnly` also when it is not recorded.
std::string TraceIDFromContext(const Context& ctx, bool sampledOnly);

/// For tracers: the context for which `TraceIDFromContext` returns this id.
Context WithTraceID(const Context& ctx, std::string id, bool isSampled);

}  // namespace lumeris::tracing
