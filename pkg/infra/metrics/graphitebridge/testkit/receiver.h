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

  /// Waits for the next push, and returns its complete lines.
  std::vector<std::string> NextPush() {
    const auto conn = MUST(listener->Accept({}));
    // Line by line: moving one ever longer text would keep the sender waiting until it gives up.
    std::vector<std::string> lines(1);
    std::array<char, 65536> buffer;
    while (const size_t size = MUST(conn->Read({}, buffer))) {
      const std::vector<std::string> pieces = text::Split({buffer.data(), size}, "\n");
      lines.back() += pieces.front();
      lines.insert(lines.end(), pieces.begin() + 1, pieces.end());
    }
    lines.pop_back();
    return lines;
  }

 private:
  const std::unique_ptr<net::Listener> listener;
};

}  // namespace lumeris::graphitebridge::testkit
