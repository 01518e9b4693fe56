#include "pkg/tsdb/allowance.h"

#include <variant>

#include "base/tasks/queue.h"

namespace lumeris::tsdb {
namespace {

constexpr int64_t MaxBytes = int64_t{256} << 20;
/// Small answers wait for nobody.
constexpr int64_t BytesWithoutPlace = int64_t{1} << 20;
constexpr size_t PlaceCount = 4;
/// All requests share ten million points, some 500 MB. Each takes one share at once.
constexpr size_t PointShare = 1'000'000;
constexpr size_t PointShareCount = 10;

/// An entry for each request that has a place. All back ends share the places, as they share the process's memory.
tasks::Queue<std::monostate>& Places() {
  static tasks::Queue<std::monostate> places(PlaceCount);
  return places;
}

/// An entry for each share of points that requests have taken and not given back, rounded up.
tasks::Queue<std::monostate>& PointShares() {
  static tasks::Queue<std::monostate> shares(PointShareCount);
  return shares;
}

/// `count` is at most one share.
void GiveBackPoints(size_t count) {
  static std::atomic<size_t> givenBack = 0;
  const size_t before = givenBack.fetch_add(count);
  if ((before + count) / PointShare > before / PointShare) {
    PointShares().Poll();
  }
}

}  // namespace

RequestMemory::~RequestMemory() {
  KeepPoints(0);
  if (hasPlace) {
    Places().Poll();
  }
}

Result<> RequestMemory::Take(const Context& ctx, int64_t bytes) {
  const int64_t before = taken.fetch_add(bytes);
  if (before >= MaxBytes - bytes) {
    return ErrTooMuchData;
  }
  return before > BytesWithoutPlace - bytes ? TakePlace(ctx) : Result<>();
}

Result<> RequestMemory::TakePlace(const Context& ctx) {
  if (!hasPlace) {
    const tasks::Mutex::Guard turn = TRY(queuing.Lock(ctx));
    if (!hasPlace) {
      KeepPoints(0);
      TRY(Places().Send(ctx, {}));
      hasPlace = true;
    }
  }
  return {};
}

Result<> RequestMemory::TakePoints(const Context& ctx, size_t held) {
  if (hasPlace || (held <= PointShare && points == PointShare)) {
    return {};
  }
  const tasks::Mutex::Guard turn = TRY(queuing.Lock(ctx));
  if (hasPlace) {
    return {};
  }
  if (held > PointShare) {
    if (!Places().Offer({})) {
      return ErrNoPlace;
    }
    hasPlace = true;
    KeepPoints(0);
  } else if (points < PointShare) {
    KeepPoints(0);  // Requests that wait with a part of their share would wait for each other.
    TRY(PointShares().Send(ctx, {}));
    points = PointShare;
  }
  return {};
}

void RequestMemory::KeepPoints(size_t held) {
  size_t taken = points;
  while (taken > held && !points.compare_exchange_weak(taken, held)) {
  }
  if (taken > held) {
    GiveBackPoints(taken - held);
  }
}

}  // namespace lumeris::tsdb
