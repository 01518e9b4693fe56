// Live messaging with 10,000 subscribers: what an idle one costs, and a message to all of them beside a plain loop of
// `write` calls. The clients are a process of their own, which this program starts from itself.

#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <filesystem>
#include <thread>

#include "base/http/testkit/test_server.h"
#include "base/logging/logger.h"
#include "base/testkit/process.h"
#include "base/text/strings.h"
#include "base/websocket/frame.h"
#include "bench/lib/process.h"
#include "bench/lib/timing.h"
#include "pkg/services/live/hub/testkit/live_server.h"
#include "pkg/services/live/livecontext/livecontext.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris {
namespace {

// Times one message to all the sockets twice, first written by a bare loop and then published
// through hub::Node, and reads from /proc what idle subscribers add. With three arguments the
// program plays the clients, otherwise it measures and starts itself again in that role. The two
// processes keep in step through the clients' output: "ready" when all are connected, "all" when
// the bytes of another round are in. The clients count bytes and not messages, so both sides have
// to send frames of the same length.
constexpr size_t Subscribers = 10'000;
constexpr int Rounds = 20;

using websocket::AppendFrame;
using websocket::Opcode;
using websocket::Side;

int Check(int result) {
  if (result < 0) {
    perror("live_bench");
    _exit(1);
  }
  return result;
}

sockaddr_in Loopback(int port) {
  return {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
}

// The subscribing frame goes out in the same write as the upgrade request, without waiting for the
// server to agree.
std::string SubscribingRequest() {
  std::string request =
      "GET / HTTP/1.1\r\nHost: a\r\nConnection: Upgrade\r\nUpgrade: websocket\r\nSec-WebSocket-Version: 13\r\n"
      "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n";
  AppendFrame(request, Side::Client, Opcode::Text, R"({"id":1,"do":"subscribe","channel":"1/stream/s/cpu"})");
  return request;
}

/// Connects and perhaps subscribes, and from then on writes a line whenever everybody has got one more message of
/// `size` bytes.
int RunClients(int port, size_t size, const std::string& request) {
  const int poller = Check(epoll_create1(0));
  std::array<char, 1 << 16> buffer;
  for (size_t i = 0; i < Subscribers; ++i) {
    const int client = Check(socket(AF_INET, SOCK_STREAM, 0));
    const sockaddr_in address = Loopback(port);
    Check(connect(client, reinterpret_cast<const sockaddr*>(&address), sizeof(address)));
    if (!request.empty()) {
      Check(static_cast<int>(write(client, request.data(), request.size())));
      std::string answer;
      // The answer to the upgrade and the one to the subscription may come in one read or in
      // several, so they are gathered until the second is complete. A closed connection, where
      // read gives 0, ends the process as an error does.
      while (!answer.contains(R"({"id":1})")) {
        const ssize_t count = read(client, buffer.data(), buffer.size());
        Check(count > 0 ? 0 : -1);
        answer.append(buffer.data(), count);
      }
    }
    // Watched only from here on, so that the bytes of the handshake do not count towards `total`.
    epoll_event event{.events = EPOLLIN, .data = {.fd = client}};
    Check(epoll_ctl(poller, EPOLL_CTL_ADD, client, &event));
  }
  puts("ready");
  // Output that does not go to a terminal is held back in a buffer. Without the flush the parent
  // would go on waiting for the word.
  fflush(stdout);
  std::vector<epoll_event> events(1024);
  size_t total = 0;
  // Both numbers run on over the rounds and are not reset. With frames of 210 bytes the first
  // round is complete at 2,100,000 bytes and the second at 4,200,000.
  for (size_t wanted = size * Subscribers;;) {
    const int count = Check(epoll_wait(poller, events.data(), static_cast<int>(events.size()), -1));
    for (int i = 0; i < count; ++i) {
      // One read for each event is enough: epoll reports a socket again while something is left in
      // it.
      const ssize_t bytes = read(events[i].data.fd, buffer.data(), buffer.size());
      // The first connection that the other side closes ends the whole client process.
      if (bytes <= 0) {
        return 0;
      }
      total += bytes;
    }
    if (total >= wanted) {
      wanted += size * Subscribers;
      puts("all");
      fflush(stdout);
    }
  }
}

// With the program's own path these make four arguments, by which main recognizes the clients.
testkit::Process StartClients(std::string_view kind, std::string port, size_t size) {
  return testkit::Process({.Arguments = {std::filesystem::read_symlink("/proc/self/exe"), std::string(kind),
                                         std::move(port), std::to_string(size)}});
}

/// Until the last client has a message, in milliseconds.
double TimeFor(testkit::Process& clients, const std::function<void()>& send) {
  // The next message is sent only after "all", so rounds do not overlap. The time includes the way
  // of that word back through the output.
  return BestMilliseconds(Rounds, [&] {
    send();
    clients.AwaitOutput("all");
  });
}

double PlainLoop(const std::string& frame) {
  const int listener = Check(socket(AF_INET, SOCK_STREAM, 0));
  // Port 0 lets the kernel choose a free one, which getsockname reads back for the clients.
  sockaddr_in address = Loopback(0);
  Check(bind(listener, reinterpret_cast<const sockaddr*>(&address), sizeof(address)));
  Check(listen(listener, 1024));
  socklen_t length = sizeof(address);
  Check(getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length));
  testkit::Process clients = StartClients("plain", std::to_string(ntohs(address.sin_port)), frame.size());
  std::vector<int> sockets;
  while (sockets.size() < Subscribers) {
    sockets.push_back(Check(accept(listener, nullptr, nullptr)));
    const int yes = 1;
    // Otherwise the kernel may hold back a small write while an earlier one is not yet
    // acknowledged.
    setsockopt(sockets.back(), IPPROTO_TCP, TCP_NODELAY, &yes, sizeof(yes));
  }
  clients.AwaitOutput("ready");
  const double taken = TimeFor(clients, [&] {
    for (const int socket : sockets) {
      Check(static_cast<int>(write(socket, frame.data(), frame.size())));
    }
  });
  // Closing the sockets is what makes the clients' read return 0 and their process end.
  std::ranges::for_each(sockets, close);
  close(listener);
  return taken;
}

void Measure() {
  const std::string data = text::Concat("\"", std::string(150, 'x'), "\"");
  std::string frame;
  // A payload of 206 bytes and a header of 4. Its size is also what the clients of the hub expect
  // for each message.
  AppendFrame(frame, Side::Server, Opcode::Text,
              text::Concat(R"({"event":"message","channel":"1/stream/s/cpu","data":)", data, "}"));
  const double plain = PlainLoop(frame);

  hub::testkit::OpenGate gate;
  prom::Registry metrics;
  hub::Node node({.Clock = tasks::Clock::System(), .Log = logging::Default(), .Metrics = metrics});
  const user::SignedInUser user{.UserID = 7, .OrgID = 1, .OrgName = "Main Org.", .Login = "somebody"};
  const http::testkit::TestServer server([&](http::ResponseWriter& writer, http::Request& request) {
    node.Serve(writer, request, livecontext::SetContextSignedUser({}, std::make_shared<const user::SignedInUser>(user)),
               "7", gate);
  });
  // Taken when the node and the server stand but nobody is connected, so the difference is what
  // the subscribers add. The clients' own memory is in another process and does not count.
  const int64_t memoryBefore = OfProcess("VmRSS");
  const int64_t threadsBefore = OfProcess("Threads");
  testkit::Process clients = StartClients("live", std::string(text::Cut(server.Address(), ":").After), frame.size());
  clients.AwaitOutput("ready");
  printf("KiB of memory for an idle subscriber: %.2f (target: at most 4)\n",
         static_cast<double>(OfProcess("VmRSS") - memoryBefore) / Subscribers);
  std::this_thread::sleep_for(15s);  // The threads that let them in end when they have had nothing to do for a while.
  printf("Threads for %zu idle subscribers: %ld more than for none (target: none)\n", Subscribers,
         OfProcess("Threads") - threadsBefore);
  // The hub gets the bare data and the organization apart from the channel, which the clients
  // named as "1/stream/s/cpu".
  const double ours = TimeFor(clients, [&] { MUST(node.Publish(1, "stream/s/cpu", data)); });
  printf("Milliseconds for a message to all of them: %.1f, plain loop: %.1f, ratio %.2f (target: at most 1.2)\n", ours,
         plain, ours / plain);
}

}  // namespace
}  // namespace lumeris

int main(int argc, char** argv) {
  using namespace lumeris;
  // For "plain" the request is empty, and RunClients then connects without a handshake.
  if (argc == 4) {
    return RunClients(std::stoi(argv[2]), std::stoul(argv[3]),
                      argv[1] == std::string("live") ? SubscribingRequest() : "");
  }
  Measure();
}
