/*
 * Keeps a trace's id and its sampling flag together as one context value, under a key that no
 * other source file can name, so both are read and replaced together.
 */
#include "pkg/infra/tracing/tracing.h"

namespace lumeris::tracing {
namespace {

struct TraceValue {
  std::string ID;
  bool IsSampled = false;
};

constexpr ContextKey<TraceValue> TraceKey;

}  // namespace

std::string TraceIDFromContext(const Context& ctx, bool sampledOnly) {
  const TraceValue* trace = ctx.Value(TraceKey);
  return trace == nullptr || (sampledOnly && !trace->IsSampled) ? std::string() : trace->ID;
}

Context WithTraceID(const Context& ctx, std::string id, bool isSampled) {
  return ctx.With(TraceKey, {std::move(id), isSampled});
}

}  // namespace lumeris::tracing
