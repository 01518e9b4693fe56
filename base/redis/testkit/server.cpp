/*
 * Puts together the arguments of a redis-server once and runs it with them. Each start uses the
 * same ones, so port and password outlast a restart.
 */
#include "base/redis/testkit/server.h"

namespace lumeris::redis::testkit {

Server::Server(const Options& options)
    : arguments{"redis-server", "--bind", "127.0.0.1", "--save", "", "--dir", folder.Path()} {
  if (options.TLS) {
    // Port 0 turns the unencrypted listener off.
    arguments.insert(arguments.end(), {"--port", "0", "--tls-port", port, "--tls-auth-clients", "no", "--tls-cert-file",
                                       folder.Write("cert.pem", options.TLS->Certificate), "--tls-key-file",
                                       folder.Write("key.pem", options.TLS->Key)});
  } else {
    arguments.insert(arguments.end(), {"--port", port});
  }
  if (!options.Password.empty()) {
    arguments.insert(arguments.end(), {"--requirepass", options.Password});
  }
  Start();
}

void Server::Start() {
  process.emplace(lumeris::testkit::Command{.Arguments = arguments});
  // Before this line appears, a client could find the port closed.
  process->AwaitOutput("Ready to accept connections");
}

}  // namespace lumeris::redis::testkit
