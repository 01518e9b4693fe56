#pragma once

#include <mutex>
#include <vector>

#include "base/errors/result.h"

namespace lumeris::alertmanager::types {

/// Gathers the failures of tasks that run side by side.
class MultiError {
 public:
  void Add(Error error);

  /// Success if nothing was added, else one error with all texts in the order in which they came, joined by "; ". Each
  /// failure is one of its causes.
  Result<> Outcome() const;

 private:
  mutable std::mutex mutex;
  std::vector<Error> errors;
};

}  // namespace lumeris::alertmanager::types
