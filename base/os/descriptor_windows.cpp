#include <winsock2.h>

#include "base/os/descriptor.h"

namespace lumeris::os {

Descriptor& Descriptor::operator=(Descriptor&& other) noexcept {
  const Descriptor previous(std::exchange(number, other.Release()));
  return *this;
}

/// The handles of files and sockets share one space of numbers, but each is closed in its own way.
Descriptor::~Descriptor() {
  if (number < 0 || closesocket(static_cast<SOCKET>(number)) == 0) {
    return;
  }
  if (const int reason = WSAGetLastError(); reason == WSAENOTSOCK || reason == WSANOTINITIALISED) {
    CloseHandle(reinterpret_cast<HANDLE>(static_cast<intptr_t>(number)));
  }
}

}  // namespace lumeris::os
