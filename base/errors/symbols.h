#pragma once

#include <cstdint>
#include <vector>

#include "base/errors/stack.h"

struct Dwfl;

namespace lumeris::errors {

/// The running program's symbols and line tables. They are read as far as they are asked, and all their memory goes
/// with this object. For one thread at a time.
class Symbols {
 public:
  Symbols();
  Symbols(const Symbols&) = delete;
  Symbols& operator=(const Symbols&) = delete;
  ~Symbols();

  /// False when the program's file could not be opened, as when descriptors are short. Frames then have no lines.
  bool AreReadable() const { return readable; }

  /// As `FramesAt`, for the address of the call itself.
  std::vector<Frame> Resolve(uintptr_t call) const;

 private:
  Dwfl* session;
  bool readable = false;
};

}  // namespace lumeris::errors
