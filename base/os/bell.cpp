/*
 * Builds the bell on an eventfd counter: a ring adds one, and a single read resets the count,
 * however many rings there were.
 */
#include "base/os/bell.h"

#include <sys/eventfd.h>

#include "base/os/error.h"

namespace lumeris::os {

Result<Bell> Bell::Make() {
  Descriptor made(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
  if (!made) {
    return LastError("eventfd");
  }
  return Bell(std::move(made));
}

void Bell::Ring() const {
  eventfd_write(descriptor.Get(), 1);
}

void Bell::Silence() const {
  // The descriptor does not block, so silencing a bell that has not rung returns at once.
  eventfd_t rings = 0;
  eventfd_read(descriptor.Get(), &rings);
}

}  // namespace lumeris::os
