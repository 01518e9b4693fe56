/*
 * Replaces the global operators new and delete and estimates heap use from a random sample of
 * allocations. Each thread counts down the bytes to its next sample without a lock; the block that
 * uses them up is recorded with its stack and scaled to stand for its unsampled peers. A release
 * removes a sampled block from the live table but leaves the totals by stack alone. ProfileHeap
 * combines both tables. Until RecordAllocations sets the pointer to the ledger, the operators only
 * load it and find null.
 */
#include "pkg/infra/diagnostics/heap_profile.h"

#include <malloc.h>

#include <atomic>
#include <cmath>
#include <cstdlib>
#include <map>
#include <mutex>
#include <new>
#include <random>
#include <unordered_map>

#include "base/crypto/random.h"

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
#define SANITIZER_OWNS_HEAP
#elif defined(__has_feature)
#if __has_feature(address_sanitizer) || __has_feature(thread_sanitizer)
#define SANITIZER_OWNS_HEAP
#endif
#endif

#ifdef SANITIZER_OWNS_HEAP

namespace lumeris::diagnostics {

void RecordAllocations() {}

Result<Profile> ProfileHeap() {
  return ErrNoHeapProfile;
}

}  // namespace lumeris::diagnostics

#else

namespace lumeris::diagnostics {
namespace {

constexpr int64_t MeanBytesBetweenSamples = 512 << 10;

thread_local int64_t bytesUntilSample = 0;  // 0 until the thread's first allocation.
// True while this thread holds the ledger's lock. The ledger's own allocations and releases come
// back through the operators below, and would try to lock the same mutex again.
thread_local bool insideLedger = false;

/// Every byte has the same chance to be picked, and a block with a picked byte stands for all those that were not.
class HeapLedger {
 public:
  void Allocated(void* block, size_t size, const void* caller) {
    if (insideLedger) {
      return;
    }
    // The generator is shared by all threads, so even the first draw needs the lock.
    if (bytesUntilSample == 0) {
      const Access access(mutex);
      bytesUntilSample = DrawGap();
    }
    bytesUntilSample -= static_cast<int64_t>(size);
    // With 1,000 bytes left, a block of 4,096 takes the count to -3,096 and is recorded. Record
    // then draws a new gap, so the count is above zero again.
    if (bytesUntilSample <= 0) {
      Record(block, static_cast<double>(size), caller);
    }
  }

  void Freeing(void* block) {
    // Zero means that no sampled block falls in this slot. A relaxed load is enough, because a
    // thread can free a block only after getting it from an allocation that had already counted
    // it.
    if (insideLedger || SampledNear(block).load(std::memory_order_relaxed) == 0) {
      return;
    }
    const Access access(mutex);
    // Nothing is erased if another block merely shares the slot.
    if (live.erase(block) > 0) {
      --SampledNear(block);
    }
  }

  std::vector<Profile::Sample> Samples() {
    const Access access(mutex);
    std::unordered_map<const Amount*, Amount> inUse;
    for (const auto& [block, sample] : live) {
      inUse[sample.site].Add(sample.amount);
    }
    std::vector<Profile::Sample> samples;
    for (const auto& [stack, total] : allocated) {
      // A stack with nothing left in use gets zeros here and still appears for what it allocated.
      const Amount& used = inUse[&total];
      samples.push_back({stack,
                         {std::llround(total.objects), std::llround(total.bytes), std::llround(used.objects),
                          std::llround(used.bytes)}});
    }
    return samples;
  }

 private:
  struct Amount {
    double objects = 0;
    double bytes = 0;

    void Add(const Amount& other) {
      objects += other.objects;
      bytes += other.bytes;
    }
  };

  struct LiveSample {
    const Amount* site;
    Amount amount;
  };

  /// Locks the ledger and keeps its own allocations out of it.
  class Access {
   public:
    explicit Access(std::mutex& mutex) : lock(mutex) { insideLedger = true; }
    // Runs before the lock member is destroyed, so the flag is cleared while the mutex is still
    // held.
    ~Access() { insideLedger = false; }

   private:
    const std::lock_guard<std::mutex> lock;
  };

  void Record(void* block, double size, const void* caller) {
    CapturedStack stack;
    stack.Capture(caller);
    // The chance that at least one byte of the block is picked. For 64 KiB it is 1 - e^(-1/8),
    // about 0.1175, so one sample stands for about 8.5 blocks and 545 KiB. It cannot be zero, as
    // an empty request does not move the countdown. `expm1` keeps small sizes precise.
    const double chance = -std::expm1(-size / MeanBytesBetweenSamples);
    const Amount amount{1 / chance, size / chance};

    const Access access(mutex);
    bytesUntilSample = DrawGap();
    // `live` keeps a pointer to this entry, which is valid because entries of a std::map do not
    // move and none is erased.
    Amount& site = allocated[ToCallStack(stack.Addresses())];
    site.Add(amount);
    // Raises the slot only for a new entry, so each slot equals the number of live samples in it.
    if (live.insert_or_assign(block, LiveSample{&site, amount}).second) {
      ++SampledNear(block);
    }
  }

  // At least 1, because 0 means that no gap was drawn yet. Call it with the lock held.
  int64_t DrawGap() { return 1 + std::llround(std::exponential_distribution()(generator) * MeanBytesBetweenSamples); }

  std::atomic<uint32_t>& SampledNear(void* block) {
    return sampledByHash[reinterpret_cast<uintptr_t>(block) % sampledByHash.size()];
  }

  // Spares nearly every release the lock. The size is a prime, because addresses are aligned.
  std::array<std::atomic<uint32_t>, 65521> sampledByHash{};

  std::mutex mutex;
  // Allocations go on while a thread or the process ends, when the source of randomness is gone already.
  std::mt19937_64 generator{crypto::RandomUint64()};
  std::map<CallStack, Amount> allocated;
  std::unordered_map<void*, LiveSample> live;
};

std::atomic<HeapLedger*> activeLedger = nullptr;

}  // namespace

void RecordAllocations() {
  // Never deleted, since the operators use it until the process is gone. The ledger's own
  // allocation is not recorded, as the pointer is still null.
  static HeapLedger* const ledger = new HeapLedger;
  activeLedger = ledger;
}

Result<Profile> ProfileHeap() {
  // Makes sure there is a ledger to read below. If this is the first call, recording only begins
  // now.
  RecordAllocations();
  const struct mallinfo2 heap = mallinfo2();
  return Profile{
      .Quantities = {{"alloc_objects", "count"},
                     {"alloc_space", "bytes"},
                     {"inuse_objects", "count"},
                     {"inuse_space", "bytes"}},
      .Samples = activeLedger.load()->Samples(),
      .PeriodQuantity = {"space", "bytes"},
      .Period = MeanBytesBetweenSamples,
      .Comments = {"Estimated from samples of operator new. Not included: what C libraries take from malloc.",
                   text::Format("In all, malloc has %d bytes in use and keeps %d free.", heap.uordblks + heap.hblkhd,
                                heap.fordblks)}};
}

}  // namespace lumeris::diagnostics

// The C++ library's forms for arrays and without exceptions call these.

[[gnu::noinline]] void* operator new(size_t size) {
  void* block = nullptr;
  // malloc may return null for 0 bytes, which would look like a failure. As the standard asks, the
  // handler is called until memory is found, it throws or none is installed.
  while ((block = std::malloc(size > 0 ? size : 1)) == nullptr) {
    const std::new_handler makeRoom = std::get_new_handler();
    if (makeRoom == nullptr) {
      throw std::bad_alloc();
    }
    makeRoom();
  }
  if (auto* ledger = lumeris::diagnostics::activeLedger.load(std::memory_order_acquire)) [[unlikely]] {
    ledger->Allocated(block, size, __builtin_return_address(0));
  }
  return block;
}

[[gnu::noinline]] void operator delete(void* block) noexcept {
  if (auto* ledger = lumeris::diagnostics::activeLedger.load(std::memory_order_acquire)) [[unlikely]] {
    // Must come before the free. Afterwards another thread could get the same address and have it
    // sampled, and this call would erase that new entry.
    ledger->Freeing(block);
  }
  std::free(block);
}

void operator delete(void* block, size_t) noexcept {
  operator delete(block);
}

#endif
