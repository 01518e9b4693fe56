#include "base/testkit/sandbox.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include <cstdlib>

#include "base/os/environment.h"
#include "base/os/file.h"
#include "base/text/path.h"

namespace lumeris::testkit {

TempFolder::TempFolder() : path(os::TemporaryDirectory() + "/test-XXXXXX") {
  if (mkdtemp(path.data()) == nullptr) {
    errors::Fail(os::LastError("mkdtemp", path));
  }
}

TempFolder::~TempFolder() {
  os::RemoveAll(path).Ignore();
}

std::string TempFolder::operator/(std::string_view name) const {
  return path + "/" + std::string(name);
}

std::string TempFolder::Write(std::string_view name, std::string_view content) const {
  std::string file = *this / name;
  MUST(os::MakeDirectories(path::Dir(file)));
  MUST(os::WriteFile(file, content));
  return file;
}

ScopedEnv::ScopedEnv(std::string name, const std::optional<std::string>& value)
    : name(std::move(name)), before(os::LookupEnv(this->name)) {
  Assign(value);
}

ScopedEnv::~ScopedEnv() {
  Assign(before);
}

void ScopedEnv::Assign(const std::optional<std::string>& value) const {
  if (value) {
    MUST(os::SetEnv(name, *value));
  } else {
    os::UnsetEnv(name);
  }
}

int FreePort() {
  // The socket is the reservation, so it is never closed.
  const int reservation = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  const int on = 1;
  sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  if (setsockopt(reservation, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) < 0 ||
      bind(reservation, reinterpret_cast<sockaddr*>(&address), size) < 0 ||
      getsockname(reservation, reinterpret_cast<sockaddr*>(&address), &size) < 0) {
    errors::Fail(os::LastError("bind"));
  }
  return ntohs(address.sin_port);
}

}  // namespace lumeris::testkit
