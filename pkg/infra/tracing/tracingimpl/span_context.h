#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "pkg/infra/tracing/tracing.h"

namespace lumeris::tracing::tracingimpl {

struct TraceID {
  uint64_t High = 0;
  uint64_t Low = 0;

  bool IsValid() const { return High != 0 || Low != 0; }

  /// 32 lower-case hexadecimal digits.
  std::string String() const;
  /// Only 16 when the high half is zero.
  std::string ShortString() const;

  bool operator==(const TraceID&) const = default;
};

inline constexpr int32_t SampledFlag = 1;
inline constexpr int32_t DebugFlag = 2;

/// What a span hands down to its children, in this process or through headers in another.
struct SpanContext {
  TraceID Trace;
  uint64_t SpanID = 0;
  uint64_t ParentID = 0;  ///< 0 for a root, and where the headers don't tell.
  bool IsSampled = false;
  bool IsDebug = false;      ///< A caller asked that no collector drops the trace.
  bool IsUndecided = false;  ///< A caller left the sampling to us.
  bool IsRemote = false;
  std::string TraceState;
  /// Headers that travel along with the trace, as they came. May be null.
  std::shared_ptr<const http::Header> Baggage;

  /// A span of the same trace below this one, with a new id.
  SpanContext NewChild() const;

  int32_t JaegerFlags() const { return IsSampled ? SampledFlag | (IsDebug ? DebugFlag : 0) : 0; }
  /// "trace:span:parent:flags", as the legacy tracer writes it.
  std::string LegacyString() const;
};

/// A random id that is not zero.
uint64_t NewID();

/// 16 lower-case hexadecimal digits.
std::string FormatID(uint64_t id);

/// The span under which `ctx` runs, or null. It lives as long as `ctx`.
const SpanContext* SpanContextFrom(const Context& ctx);
Context WithSpanContext(const Context& ctx, SpanContext span);

/// A span that records nothing, in `ctx`. It allocates nothing and shares no counter between threads.
ScopedSpan IdleSpan(Context ctx);

}  // namespace lumeris::tracing::tracingimpl
