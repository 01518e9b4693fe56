#pragma once

#include <cstdint>
#include <optional>

#include "base/context/context.h"

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::annotations {

/// What was deleted before a failure stays deleted, and is counted.
struct CleanupOutcome {
  int64_t Annotations = 0;
  int64_t Tags = 0;
  std::optional<Error> Failure{};
};

class Cleaner {
 public:
  virtual ~Cleaner() = default;

  /// Deletes the annotations beyond the ages and counts that the settings allow, then their tags. It works in batches
  /// until it is done or the context ends.
  virtual CleanupOutcome Run(const Context& ctx, const setting::Cfg& cfg) = 0;
};

}  // namespace lumeris::annotations
