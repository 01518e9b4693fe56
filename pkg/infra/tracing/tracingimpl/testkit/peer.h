#pragma once

#include "base/json/value.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::tracing::testkit {

/// A receiver of spans that is built on other people's decoders: see testdata/peer.py.
class Peer {
 public:
  /// "agent", "collector" or "otlp".
  explicit Peer(const std::string& kind);

  const std::string& Port() const { return port; }
  std::string Address() const { return "127.0.0.1:" + port; }
  std::string CollectorURL() const { return "http://" + Address() + "/api/traces"; }

  /// Waits for it.
  json::Value NextBatch() { return NextReport("batch "); }

 private:
  json::Value NextReport(std::string_view word);

  const lumeris::testkit::TempFolder generated;
  lumeris::testkit::Process process;
  size_t taken = 0;
  const std::string port;
};

}  // namespace lumeris::tracing::testkit
