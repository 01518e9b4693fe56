#include "base/errors/stack.h"

#include <backtrace.h>
#include <cxxabi.h>
#include <dlfcn.h>
#include <execinfo.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <mutex>

#include "base/errors/guard.h"

namespace lumeris::errors {
namespace {

struct Addresses {
  std::array<void*, 64> entries;
  int count;
};

thread_local Addresses lastThrow;

void IgnoreProblem(void*, const char*, int) {}

std::string WithoutParameters(std::string function) {
  if ((!function.ends_with(')') && !function.ends_with(") const")) || function.ends_with("operator()")) {
    return function;
  }
  int depth = 0;
  for (size_t at = function.rfind(')'); at != std::string::npos; --at) {
    depth += (function[at] == ')') - (function[at] == '(');
    if (depth == 0) {
      function.resize(at);
      break;
    }
  }
  return function;
}

int AddFrame(void* frames, uintptr_t address, const char* file, int line, const char* function) {
  std::string_view path = file != nullptr ? file : "";
  while (path.starts_with("./") || path.starts_with("../") || path.starts_with("build")) {
    path.remove_prefix(std::min(path.find('/'), path.size() - 1) + 1);
  }
  static_cast<std::vector<Frame>*>(frames)->push_back(
      {WithoutParameters(Demangle(function)), std::string(path), line, address});
  return 0;
}

// Threads that came together for the first time would each read the tables, and each copy would stay for good.
std::mutex tablesMutex;

backtrace_state* Tables() {
  static backtrace_state* const tables = backtrace_create_state(nullptr, /*threaded=*/1, IgnoreProblem, nullptr);
  return tables;
}

void NameBySymbol(void* frame, uintptr_t, const char* symbol, uintptr_t, uintptr_t) {
  if (symbol != nullptr) {
    static_cast<Frame*>(frame)->Function = WithoutParameters(Demangle(symbol));
  }
}

std::vector<Frame> Resolve(const Addresses& addresses, int skip) {
  const std::lock_guard lock(tablesMutex);
  std::vector<Frame> frames;
  for (int i = 0; i < addresses.count; ++i) {
    // A return address points behind the call, possibly into the next line.
    backtrace_pcinfo(Tables(), reinterpret_cast<uintptr_t>(addresses.entries[i]) - 1, AddFrame, IgnoreProblem, &frames);
  }
  // Sanitizers put a frame of their own in front.
  const auto own =
      std::ranges::find_if(frames, [](const Frame& frame) { return frame.File == "base/errors/stack.cpp"; });
  const auto first = own == frames.end() ? 0 : own - frames.begin() + 1;
  frames.erase(frames.begin(), frames.begin() + std::min(first + skip, std::ssize(frames)));
  return frames;
}

}  // namespace

std::string Demangle(const char* symbol) {
  if (symbol == nullptr) {
    return {};
  }
  const std::unique_ptr<char, decltype(&std::free)> readable(abi::__cxa_demangle(symbol, nullptr, nullptr, nullptr),
                                                             &std::free);
  return readable ? readable.get() : symbol;
}

[[gnu::noinline]] std::vector<Frame> CurrentStack(int skip) {
  Addresses addresses;
  addresses.count = backtrace(addresses.entries.data(), addresses.entries.size());
  return Resolve(addresses, skip);
}

std::vector<Frame> StackOfLastThrow() {
  return Resolve(lastThrow, 0);
}

std::vector<Frame> FramesAt(uintptr_t returnAddress) {
  const uintptr_t call = returnAddress - 1;
  std::vector<Frame> frames;
  {
    const std::lock_guard lock(tablesMutex);
    backtrace_pcinfo(Tables(), call, AddFrame, IgnoreProblem, &frames);
    if (frames.empty()) {
      frames.push_back({.Address = call});
    }
    // The line tables know no system library, and know local functions only by their unqualified names.
    backtrace_syminfo(Tables(), call, NameBySymbol, IgnoreProblem, &frames.back());
  }
  if (Dl_info library; frames.back().Function.empty() && dladdr(reinterpret_cast<void*>(call), &library) != 0) {
    const std::string_view path = library.dli_fname;
    frames.back().Function = text::Format("[%s]", path.substr(path.rfind('/') + 1));
  }
  return frames;
}

std::string FormatStack(const std::vector<Frame>& frames) {
  std::string out;
  for (const Frame& frame : frames) {
    if (!frame.File.empty() && !frame.File.starts_with("/usr/")) {
      out += text::Format("%s\n\t%s:%d\n", frame.Function, frame.File, frame.Line);
    }
  }
  return out;
}

Caught CurrentException() {
  std::string stack = FormatStack(StackOfLastThrow());
  try {
    throw;
  } catch (const HardFailure& failure) {
    return {failure.Cause(), std::move(stack)};
  } catch (const std::exception& exception) {
    return {New(exception.what()), std::move(stack)};
  } catch (...) {
    return {Format("exception of type %s", Demangle(abi::__cxa_current_exception_type()->name())), std::move(stack)};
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
