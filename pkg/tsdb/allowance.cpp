#include "pkg/tsdb/allowance.h"

#include "base/tasks/semaphore.h"

namespace lumeris::tsdb {
namespace {

constexpr int64_t MaxBytes = int64_t{256} << 20;
/// Small answers wait for nobody.
constexpr int64_t BytesWithoutPlace = int64_t{1} << 20;
constexpr size_t PlaceCount = 4;
/// All requests share ten million points, some 500 MB. Each takes one share at once.
constexpr size_t PointShare = 1'000'000;
constexpr size_t PointShareCount = 10;

/// All back ends share the places, as they share the process's memory.
tasks::Semaphore& Places() {
  static tasks::Semaphore places(PlaceCount);
  return places;
}

tasks::Semaphore& PointShares() {
  static tasks::Semaphore shares(PointShareCount);
  return shares;
}

/// `count` is at most one share.
void GiveBackPoints(size_t count) {
  static std::atomic<size_t> givenBack = 0;
  const size_t before = givenBack.fetch_add(count);
  if ((before + count) / PointShare > before / PointShare) {
    PointShares().Release();
  }
}

}  // namespace

Allowance::~Allowance() {
  KeepPoints(0);
  if (hasPlace) {
    Places().Release();
  }
}

Result<> Allowance::Take(const Context& ctx, int64_t bytes) {
  const int64_t before = taken.fetch_add(bytes);
  if (before >= MaxBytes - bytes) {
    return ErrTooMuchData;
  }
  return before > BytesWithoutPlace - bytes ? TakePlace(ctx) : Result<>();
}

Result<> Allowance::TakePlace(const Context& ctx) {
  if (!hasPlace) {
    const tasks::Mutex::Guard turn = TRY(queuing.Lock(ctx));
    if (!hasPlace) {
      KeepPoints(0);
      TRY(Places().Acquire(ctx));
      hasPlace = true;
    }
  }
  return {};
}

Result<> Allowance::TakePoints(const Context& ctx, size_t held) {
  if (hasPlace || (held <= PointShare && points == PointShare)) {
    return {};
  }
  const tasks::Mutex::Guard turn = TRY(queuing.Lock(ctx));
  if (hasPlace) {
    return {};
  }
  if (held > PointShare) {
    if (!Places().TryAcquire()) {
      return ErrNoPlace;
    }
    hasPlace = true;
    KeepPoints(0);
  } else if (points < PointShare) {
    KeepPoints(0);  // Requests that wait with a part of their share would wait for each other.
    TRY(PointShares().Acquire(ctx));
    points = PointShare;
  }
  return {};
}

void Allowance::KeepPoints(size_t held) {
  size_t taken = points;
  while (taken > held && !points.compare_exchange_weak(taken, held)) {
  }
  if (taken > held) {
    GiveBackPoints(taken - held);
  }
}

}  // namespace lumeris::tsdb
