#include "base/net/socket_address.h"

#include <netinet/in.h>
#include <sys/un.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/os/error.h"

namespace lumeris::net::system {
namespace {

constexpr size_t PathOffset = offsetof(sockaddr_un, sun_path);

template <class Form>
SocketAddress Wrap(const Form& form, size_t size = sizeof(Form)) {
  return SocketAddress::From(reinterpret_cast<const sockaddr&>(form), static_cast<socklen_t>(size));
}

template <class Form>
Form Unwrap(const SocketAddress& address) {
  Form form;
  std::memcpy(&form, &address.Storage, sizeof(form));
  return form;
}

Result<SocketAddress> FromPath(std::string_view path) {
  sockaddr_un form{};
  form.sun_family = AF_UNIX;
  if (path.empty() || path.size() >= sizeof(form.sun_path) || path.contains('\0')) {
    return errors::New(os::ErrorText(path.size() >= sizeof(form.sun_path) ? ENAMETOOLONG : EINVAL));
  }
  path.copy(form.sun_path, path.size());
  if (path.starts_with('@')) {
    form.sun_path[0] = '\0';
  }
  return Wrap(form, PathOffset + path.size());
}

std::string ToPath(const SocketAddress& address) {
  if (static_cast<size_t>(address.Size) <= PathOffset) {
    return "";
  }
  const auto form = Unwrap<sockaddr_un>(address);
  std::string path(form.sun_path, std::min(address.Size - PathOffset, sizeof(form.sun_path)));
  if (path.front() == '\0') {
    path.front() = '@';
  }
  return path.substr(0, path.find('\0'));
}

}  // namespace

Result<SocketAddress> SocketAddress::From(const Address& address) {
  if (!address.Host) {
    return FromPath(address.Path);
  }
  const IP::Bytes& bytes = address.Host->AsBytes();
  if (address.Host->IsV4()) {
    sockaddr_in form{};
    form.sin_family = AF_INET;
    form.sin_port = htons(address.Port);
    std::memcpy(&form.sin_addr, &bytes[bytes.size() - sizeof(form.sin_addr)], sizeof(form.sin_addr));
    return Wrap(form);
  }
  sockaddr_in6 form{};
  form.sin6_family = AF_INET6;
  form.sin6_port = htons(address.Port);
  std::memcpy(&form.sin6_addr, bytes.data(), bytes.size());
  return Wrap(form);
}

SocketAddress SocketAddress::From(const sockaddr& raw, socklen_t size) {
  SocketAddress address;
  address.Size = std::min(size, address.Size);
  std::memcpy(&address.Storage, &raw, address.Size);
  return address;
}

Address SocketAddress::ToAddress() const {
  Address address;
  if (Storage.ss_family == AF_INET) {
    const auto form = Unwrap<sockaddr_in>(*this);
    const auto bytes = std::bit_cast<std::array<uint8_t, 4>>(form.sin_addr);
    address.Host = IP::V4(bytes[0], bytes[1], bytes[2], bytes[3]);
    address.Port = ntohs(form.sin_port);
  } else if (Storage.ss_family == AF_INET6) {
    const auto form = Unwrap<sockaddr_in6>(*this);
    address.Host = IP(std::bit_cast<IP::Bytes>(form.sin6_addr));
    address.Port = ntohs(form.sin6_port);
  } else {
    address.Path = ToPath(*this);
  }
  return address;
}

}  // namespace lumeris::net::system
