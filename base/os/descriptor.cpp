#include "base/os/descriptor.h"

#include <unistd.h>

namespace lumeris::os {

Descriptor& Descriptor::operator=(Descriptor&& other) noexcept {
  const Descriptor previous(std::exchange(number, other.Release()));
  return *this;
}

Descriptor::~Descriptor() {
  if (number >= 0) {
    close(number);
  }
}

}  // namespace lumeris::os
