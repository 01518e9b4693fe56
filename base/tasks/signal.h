#pragma once

#include "base/tasks/source.h"

namespace lumeris::tasks {

/// Something that happens once, and that any number of tasks can wait for.
class Signal final : public Source {
 public:
  /// Setting it twice is harmless.
  void Set();

  bool IsSet() const;

  /// Fails when the context ends first.
  Result<> Wait(const Context& ctx) const;

 private:
  bool IsReady() const override { return set; }

  bool set = false;
};

}  // namespace lumeris::tasks
