#pragma once

#include <array>
#include <string>
#include <vector>

#include "base/net/listener.h"
#include "base/text/strings.h"

namespace lumeris::graphitebridge::testkit {

/// Stands where Graphite would, for tests that look at the very lines. It reads nothing until it is asked to.
class Receiver {
 public:
  explicit Receiver(std::string_view address = "127.0.0.1:0")
      : listener(MUST(net::Listen({}, net::Network::TCP, address))) {}

  std::string Address() const { return listener->Addr().String(); }

  /// Waits for the next push, and answers its complete lines.
  std::vector<std::string> NextPush() {
    const auto conn = MUST(listener->Accept({}));
    std::string received;
    std::array<char, 65536> buffer;
    while (const size_t size = MUST(conn->Read({}, buffer))) {
      received.append(buffer.data(), size);
    }
    std::vector<std::string> lines = text::Split(received, "\n");
    lines.pop_back();
    return lines;
  }

 private:
  const std::unique_ptr<net::Listener> listener;
};

}  // namespace lumeris::graphitebridge::testkit
