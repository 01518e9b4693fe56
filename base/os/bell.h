#pragma once

#include "base/errors/result.h"
#include "base/os/descriptor.h"

namespace lumeris::os {

/// Wakes a thread that waits for descriptors, of which this has one: it is ready for reading from a ring on, until
/// somebody silences it.
class Bell {
 public:
  static Result<Bell> Make();

  /// From any thread; never waits.
  void Ring() const;
  void Silence() const;

  int GetDescriptor() const { return descriptor.Get(); }

 private:
  explicit Bell(Descriptor descriptor) : descriptor(std::move(descriptor)) {}

  Descriptor descriptor;
};

}  // namespace lumeris::os
