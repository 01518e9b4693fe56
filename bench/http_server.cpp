// The bare HTTP server for bench/http.sh: a small JSON answer, after 50 ms under "/slow".
// Usage: http_server ADDRESS LOOPS

#include <cstdio>

#include "base/http/server.h"
#include "base/net/listener.h"
#include "base/tasks/wait.h"
#include "base/text/numbers.h"

namespace lumeris {
namespace {

// Serves one fixed JSON answer over TCP with a chosen number of loops, so that a load generator
// meets little besides the server itself. The slow path sleeps under the request's context, and
// failures to sleep or write are ignored.
void Answer(http::ResponseWriter& writer, http::Request& request) {
  if (request.URL.Path == "/slow") {
    tasks::Sleep(request.Context, 50ms).Ignore();
  }
  writer.Header().Set("Content-Type", "application/json");
  writer.Write(R"({"message":"ok"})").Ignore();
}

Result<> Run(std::span<char*> arguments) {
  if (arguments.size() != 2) {
    return errors::New("usage: http_server ADDRESS LOOPS");
  }
  // Parsed as 16 bits, so a number above 65,535 is an error and the cast loses nothing.
  const auto loops = static_cast<unsigned>(TRY(text::ParseUint(arguments[1], 10, 16)));
  const auto listener = TRY(net::Listen(Context::Background(), net::Network::TCP, arguments[0]));
  const auto server = TRY(http::Server::New(Answer, {.Loops = loops}));
  return server->Serve(*listener);
}

}  // namespace
}  // namespace lumeris

int main(int count, char** arguments) {
  const lumeris::Result<> outcome = lumeris::Run({arguments + 1, arguments + count});
  std::fprintf(stderr, "%s\n", std::string(outcome.Err().Text()).c_str());
  return 1;
}
