#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace lumeris::errors {

struct Frame {
  std::string Function;  ///< Qualified, without parameters; empty when unknown.
  std::string File;      ///< From the repository's root; empty when unknown.
  int Line = 0;
  uintptr_t Address = 0;
};

/// The readable form of a symbol or of a `typeid` name.
std::string Demangle(const char* symbol);

/// The calling thread's stack, innermost first, from the caller on and without `skip` further frames.
/// A call from a new place reads the program's line tables, which takes a moment; keep it off busy paths.
std::vector<Frame> CurrentStack(int skip = 0);

/// The stack from which this thread last threw an exception, of whatever type and from whichever library.
std::vector<Frame> StackOfLastThrow();

/// The frames that a return address stands for, innermost first: several where calls were inlined, never none.
/// A function of which nothing is known is named after its library, as "[libc.so.6]".
std::vector<Frame> FramesAt(uintptr_t returnAddress);

/// The program's line tables are opened for each look-up and closed again, so that their memory does not stay. Whoever
/// looks up many addresses holds one of these meanwhile.
class KeepSymbols {
 public:
  KeepSymbols();
  KeepSymbols(const KeepSymbols&) = delete;
  KeepSymbols& operator=(const KeepSymbols&) = delete;
  ~KeepSymbols();
};

/// Two lines for each frame: the function, then a tab and "file:line". Frames of system libraries are left out.
std::string FormatStack(const std::vector<Frame>& frames);

}  // namespace lumeris::errors
