#pragma once

#include <csignal>
#include <string>

#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::rendering::testkit {

inline const std::string RendererScript = "pkg/services/rendering/testkit/testdata/renderer.py";

/// A rendering server on a real browser, which strictly keeps to the protocol. Its browser starts with the first page
/// and takes a second for that.
class RenderingServer {
 public:
  RenderingServer() { process.AwaitOutput("ready"); }
  RenderingServer(const RenderingServer&) = delete;
  RenderingServer& operator=(const RenderingServer&) = delete;
  ~RenderingServer() {
    process.Signal(SIGTERM);
    process.Wait();
  }

  /// For [rendering] server_url.
  std::string URL() const { return "http://127.0.0.1:" + port + "/render"; }

 private:
  const std::string port = std::to_string(lumeris::testkit::FreePort());
  lumeris::testkit::Process process{{.Arguments = {"/usr/bin/python3", RendererScript, port}}};
};

}  // namespace lumeris::rendering::testkit
