/*
 * Resolves a host name with the blocking resolver of Windows on a thread of its own, while the
 * caller waits for the answer or the end of its context.
 */
#include <winsock2.h>
#include <ws2tcpip.h>

#include <algorithm>
#include <memory>

#include "base/net/errors.h"
#include "base/net/host_lookup.h"
#include "base/net/system.h"
#include "base/os/error.h"
#include "base/os/wide_text.h"
#include "base/tasks/queue.h"
#include "base/tasks/thread.h"

namespace lumeris::net {
namespace {

using Answer = Result<std::vector<IP>>;

Answer Ask(const std::wstring& host) {
  addrinfoW hints{};
  // Without a socket type, the resolver may list an address once for each type.
  hints.ai_socktype = SOCK_STREAM;
  addrinfoW* answer = nullptr;
  if (const int code = GetAddrInfoW(host.c_str(), nullptr, &hints, &answer); code != 0) {
    return code == WSAHOST_NOT_FOUND || code == WSANO_DATA ? Error(ErrNoSuchHost) : errors::New(os::ErrorText(code));
  }
  std::vector<IP> addresses;
  for (const addrinfoW* node = answer; node != nullptr; node = node->ai_next) {
    const std::optional<IP> address =
        system::SocketAddress::From(*node->ai_addr, static_cast<socklen_t>(node->ai_addrlen)).ToAddress().Host;
    if (address && std::ranges::count(addresses, *address) == 0) {
      addresses.push_back(*address);
    }
  }
  FreeAddrInfoW(answer);
  return addresses;
}

}  // namespace

/// The system's resolver can't be interrupted, so nobody joins the thread that asks it.
Answer AskForHost(const Context& ctx, std::string_view host, std::string_view nameServers) {
  if (host.empty() || host.contains('\0')) {
    return ErrNoSuchHost;
  }
  if (!nameServers.empty()) {
    return errors::New("only the system's name servers can be asked");
  }
  // The thread and the caller share the queue, so it lasts until the later of them is done. If the
  // context ends first, the caller leaves and the answer goes unread. The one place is enough for
  // the one answer, so the thread needn't wait for a reader.
  const auto answers = std::make_shared<tasks::Queue<Answer>>(1);
  tasks::StartThread("resolver", [answers, host = os::ToWide(host)] { answers->Offer(Ask(host)); }).detach();
  return TRY(answers->Receive(ctx));
}

}  // namespace lumeris::net
