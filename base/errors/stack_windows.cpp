#include "base/errors/stack.h"

namespace lumeris::errors {

/// Nothing here could turn addresses into lines.
std::vector<Frame> StackOfLastThrow() {
  return {};
}

}  // namespace lumeris::errors
