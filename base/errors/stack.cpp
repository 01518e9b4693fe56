#include "base/errors/stack.h"

#include <cxxabi.h>
#include <dlfcn.h>
#include <execinfo.h>
#include <malloc.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <mutex>
#include <optional>
#include <unordered_map>

#include "base/errors/symbols.h"

namespace lumeris::errors {
namespace {

struct Addresses {
  std::array<void*, 64> entries;
  int count;
};

thread_local Addresses lastThrow;

/// The frames that were looked up before. The line tables are many times larger, and are not kept.
struct Memory {
  static constexpr size_t MaxAddresses = 4096;

  static Memory& Get() {
    static auto* const memory = new Memory;  // Never destroyed: tasks may still fail while the process ends.
    return *memory;
  }

  std::mutex mutex;
  std::unordered_map<uintptr_t, std::vector<Frame>> frames;
  std::optional<Symbols> symbols;
  int keepers = 0;
};

std::vector<Frame> Resolve(const Addresses& addresses, int skip) {
  const KeepSymbols keep;
  std::vector<Frame> frames;
  for (int i = 0; i < addresses.count; ++i) {
    std::ranges::move(FramesAt(reinterpret_cast<uintptr_t>(addresses.entries[i])), std::back_inserter(frames));
  }
  // Sanitizers put a frame of their own in front.
  const auto own =
      std::ranges::find_if(frames, [](const Frame& frame) { return frame.File == "base/errors/stack.cpp"; });
  const auto first = own == frames.end() ? 0 : own - frames.begin() + 1;
  frames.erase(frames.begin(), frames.begin() + std::min(first + skip, std::ssize(frames)));
  return frames;
}

}  // namespace

[[gnu::noinline]] std::vector<Frame> CurrentStack(int skip) {
  Addresses addresses;
  addresses.count = backtrace(addresses.entries.data(), addresses.entries.size());
  return Resolve(addresses, skip);
}

std::vector<Frame> StackOfLastThrow() {
  return Resolve(lastThrow, 0);
}

std::vector<Frame> FramesAt(uintptr_t returnAddress) {
  const KeepSymbols keep;
  Memory& memory = Memory::Get();
  const std::lock_guard lock(memory.mutex);
  if (const auto known = memory.frames.find(returnAddress); known != memory.frames.end()) {
    return known->second;
  }
  if (!memory.symbols) {
    memory.symbols.emplace();
  }
  if (memory.frames.size() >= Memory::MaxAddresses) {
    memory.frames.clear();
  }
  // A return address points behind the call, possibly into the next line.
  std::vector<Frame> frames = memory.symbols->Resolve(returnAddress - 1);
  if (memory.symbols->AreReadable()) {
    memory.frames.emplace(returnAddress, frames);
  }
  return frames;
}

KeepSymbols::KeepSymbols() {
  Memory& memory = Memory::Get();
  const std::lock_guard lock(memory.mutex);
  ++memory.keepers;
}

KeepSymbols::~KeepSymbols() {
  Memory& memory = Memory::Get();
  const std::lock_guard lock(memory.mutex);
  if (--memory.keepers == 0 && memory.symbols) {
    memory.symbols.reset();
    malloc_trim(0);
  }
}

}  // namespace lumeris::errors

// By the time a guard catches an exception its stack is unwound. Standing in front of the C++ runtime's own function
// lets us note the stack of every throw, also of those inside libraries.
namespace __cxxabiv1 {

extern "C" [[gnu::weak]] void __cxa_throw(void* exception, std::type_info* type, void (*destroy)(void*)) {
  using lumeris::errors::lastThrow;
  static const auto runtimeThrow = reinterpret_cast<decltype(&__cxa_throw)>(dlsym(RTLD_NEXT, "__cxa_throw"));
  lastThrow.count = backtrace(lastThrow.entries.data(), lastThrow.entries.size());
  runtimeThrow(exception, type, destroy);
  std::abort();
}

}  // namespace __cxxabiv1
