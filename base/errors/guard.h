#pragma once

#include <string>

#include "base/errors/result.h"

namespace lumeris::errors {

/// The payload of an error that began as an exception.
struct Caught {
  Error Reason;       ///< The error of a `HardFailure`, or the exception's text.
  std::string Stack;  ///< Where it was thrown.

  std::string_view Text() const { return Reason.Text(); }
  Error Cause() const { return Reason; }
};

/// Inside a catch block: the exception being handled, with the stack that it was thrown from.
Caught CurrentException();

/// The guard at the root of a request, task or plug-in call: runs `work` and turns an exception into a `Caught` error.
template <class Work>
Result<> Guard(Work&& work) {
  try {
    if constexpr (std::is_void_v<decltype(work())>) {
      work();
      return {};
    } else {
      return work();
    }
  } catch (...) {
    return Of(CurrentException());
  }
}

}  // namespace lumeris::errors
