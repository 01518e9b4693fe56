#include "pkg/tsdb/allowance.h"

#include <variant>

#include "base/tasks/queue.h"

namespace lumeris::tsdb {
namespace {

constexpr int64_t MaxBytes = int64_t{256} << 20;
/// Small answers wait for nobody.
constexpr int64_t BytesWithoutPlace = int64_t{1} << 20;
constexpr size_t PlaceCount = 4;

/// An entry for each request that has a place. All back ends share the places, as they share the process's memory.
tasks::Queue<std::monostate>& Places() {
  static tasks::Queue<std::monostate> places(PlaceCount);
  return places;
}

}  // namespace

RequestMemory::~RequestMemory() {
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
      TRY(Places().Send(ctx, {}));
      hasPlace = true;
    }
  }
  return {};
}

}  // namespace lumeris::tsdb
