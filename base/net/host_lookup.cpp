/*
 * Resolves a host name with c-ares, driven by a poller on the calling thread. `Run` opens a
 * channel, asks the question and repeats `Step` until `OnAnswer` has set `status`. In between,
 * c-ares reports through `OnSocketState` which sockets it wants watched, and `Step` feeds their
 * events back to it. Both callbacks run inside calls to c-ares, so the state they share needs no
 * lock.
 */
#include "base/net/host_lookup.h"

#include <ares.h>

#include <algorithm>
#include <optional>

#include "base/net/errors.h"
#include "base/net/poller.h"
#include "base/net/system.h"
#include "base/tasks/clock.h"
#include "base/tasks/wait.h"

namespace lumeris::net {
namespace {

Error StatusError(int status) {
  switch (status) {
    case ARES_ENOTFOUND:
    case ARES_ENODATA:
    case ARES_EBADNAME:
      return ErrNoSuchHost;
    case ARES_ETIMEOUT:
      return ErrTimeout;
    default:
      return errors::New(ares_strerror(status));
  }
}

/// One question with a channel of its own, so that it shares no lock with others and sees the current settings of
/// the machine.
class Lookup {
 public:
  explicit Lookup(Poller poller) : poller(std::move(poller)) {}
  // The channel keeps `this` as the argument of its callbacks, so the object must stay at its
  // address.
  Lookup(const Lookup&) = delete;
  Lookup& operator=(const Lookup&) = delete;

  // `ares_destroy` still calls `OnAnswer` for an open question, such as when `Step` has failed,
  // and `OnSocketState` for its sockets. It runs here because the members they use still exist.
  // The channel is null if `Open` failed early.
  ~Lookup() {
    if (channel != nullptr) {
      ares_destroy(channel);
    }
  }

  Result<std::vector<IP>> Run(const Context& ctx, const std::string& host, const std::string& nameServers) {
    TRY(Open(nameServers));
    ares_addrinfo_hints hints{};
    hints.ai_family = AF_UNSPEC;
    // The answer may come during this call, for example when the host is a literal address. The
    // loop is then skipped.
    ares_getaddrinfo(channel, host.c_str(), nullptr, &hints, OnAnswer, this);
    while (!status) {
      TRY(Step(ctx));
    }
    // Success without a single address is reported as `ErrNoSuchHost`, by way of `ARES_ENODATA`.
    if (addresses.empty()) {
      return StatusError(*status == ARES_SUCCESS ? ARES_ENODATA : *status);
    }
    return addresses;
  }

 private:
  Result<> Open(const std::string& nameServers) {
    // Initialised once for the process. Later lookups reuse the outcome, even if it was a failure.
    static const int libraryStatus = ares_library_init(ARES_LIB_INIT_ALL);
    ares_options options{};
    options.sock_state_cb = OnSocketState;
    options.sock_state_cb_data = this;
    int outcome = libraryStatus;
    if (outcome == ARES_SUCCESS) {
      outcome = ares_init_options(&channel, &options, ARES_OPT_SOCK_STATE_CB);
    }
    if (outcome == ARES_SUCCESS && !nameServers.empty()) {
      outcome = ares_set_servers_ports_csv(channel, nameServers.c_str());
    }
    return outcome == ARES_SUCCESS ? Result<>() : StatusError(outcome);
  }

  Result<> Step(const Context& ctx) {
    timeval longest{.tv_sec = 1, .tv_usec = 0};
    timeval storage{};
    // Gives the shorter of `longest` and the time to the next retry, so never null: a retry due in
    // 300 ms gives 300 ms, one due in 5 s gives 1 s.
    const timeval* pause = ares_timeout(channel, &longest, &storage);
    const Duration delay = std::chrono::seconds(pause->tv_sec) + std::chrono::microseconds(pause->tv_usec);
    const auto events = TRY(poller.Wait(ctx, tasks::DeadlineAfter(delay)));
    for (const Poller::Event& event : events) {
      const auto socket = static_cast<ares_socket_t>(event.Token);
      // `ARES_SOCKET_BAD` stands for no event in that direction.
      ares_process_fd(channel, event.HasInput ? socket : ARES_SOCKET_BAD, event.IsWritable ? socket : ARES_SOCKET_BAD);
    }
    ares_process_fd(channel, ARES_SOCKET_BAD, ARES_SOCKET_BAD);  // Repeats what has timed out.
    return {};
  }

  static void OnSocketState(void* self, ares_socket_t socket, int readable, int writable) {
    const Poller& poller = static_cast<Lookup*>(self)->poller;
    const uint32_t flags = (readable != 0 ? Poller::Input : 0U) | (writable != 0 ? Poller::Output : 0U);
    // Wanting neither direction means that c-ares is done with the socket and about to close it.
    if (flags == 0) {
      poller.Forget(socket);
    } else {
      poller.Watch(socket, flags, static_cast<uint64_t>(socket)).Ignore();  // The question then times out.
    }
  }

  static void OnAnswer(void* self, int status, int /*timeouts*/, ares_addrinfo* answer) {
    auto& lookup = *static_cast<Lookup*>(self);
    lookup.status = status;
    if (answer == nullptr) {
      return;
    }
    for (const ares_addrinfo_node* node = answer->nodes; node != nullptr; node = node->ai_next) {
      const std::optional<IP> address = system::SocketAddress::From(*node->ai_addr, node->ai_addrlen).ToAddress().Host;
      // Repeated addresses are dropped at their later places, so A, B, A becomes A, B.
      if (address && std::ranges::count(lookup.addresses, *address) == 0) {
        lookup.addresses.push_back(*address);
      }
    }
    ares_freeaddrinfo(answer);
  }

  Poller poller;
  ares_channel channel = nullptr;
  std::optional<int> status;
  std::vector<IP> addresses;
};

}  // namespace

Result<std::vector<IP>> AskForHost(const Context& ctx, std::string_view host, std::string_view nameServers) {
  // The name goes on as a C string, where a zero byte would cut it: "a\0b" would ask for "a".
  if (host.empty() || host.contains('\0')) {
    return ErrNoSuchHost;
  }
  Lookup lookup(TRY(Poller::Open()));
  return lookup.Run(ctx, std::string(host), std::string(nameServers));
}

}  // namespace lumeris::net
