#include "base/os/memory.h"

namespace lumeris::os {

void ReserveToFill(std::string& text, size_t size) {
  text.reserve(size);
}

}  // namespace lumeris::os
