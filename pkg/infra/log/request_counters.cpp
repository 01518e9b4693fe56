/*
 * Keeps a request's count of database calls and its start in its context. Contexts derived from
 * the one that holds the count reach the same number, so tasks that run side by side add to it
 * atomically.
 */
#include "pkg/infra/log/request_counters.h"

#include <atomic>

namespace lumeris::log {
namespace {

/// Lives in the context's entry, which all derived contexts share.
struct CallCount {
  // Mutable, since the context hands its values out as const.
  alignas(std::atomic_ref<int64_t>::required_alignment) mutable int64_t value = 0;

  std::atomic_ref<int64_t> Shared() const { return std::atomic_ref(value); }
};

constexpr ContextKey<CallCount> CallCountKey;
constexpr ContextKey<Instant> StartKey;

}  // namespace

Context InitCounter(const Context& ctx) {
  return ctx.With(CallCountKey, {});
}

Context IncDBCallCounter(const Context& ctx) {
  if (const CallCount* count = ctx.Value(CallCountKey)) {
    ++count->Shared();
    return ctx;
  }
  // Starts at 1 for this very call, which is lost if the caller drops the returned context.
  return ctx.With(CallCountKey, {1});
}

int64_t TotalDBCallCount(const Context& ctx) {
  const CallCount* count = ctx.Value(CallCountKey);
  return count != nullptr ? count->Shared().load() : 0;
}

Context InitstartTime(const Context& ctx, Instant now) {
  return ctx.With(StartKey, now);
}

Duration TimeSinceStart(const Context& ctx, Instant now) {
  const Instant* start = ctx.Value(StartKey);
  return start != nullptr ? now - *start : 0ns;
}

}  // namespace lumeris::log
