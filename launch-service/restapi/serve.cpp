/*
 * Runs the HTTP server in the calling task while a second task waits for a signal. The signal
 * makes WatchInterrupts shut the server down, which ends Serve with ErrServerClosed; the caller
 * then waits for the watcher and returns its result.
 */
#include "launch-service/restapi/serve.h"

#include "base/http/server.h"
#include "base/net/listener.h"
#include "base/os/signals.h"
#include "base/tasks/group.h"
#include "suite/linelog/line_writer.h"

namespace lumeris::restapi {
namespace {

/// Stops the server at the first signal.
Result<> WatchInterrupts(const Context& ctx, http::Server& server, const linelog::LineWriter& log) {
  TRY(os::AwaitSignal(ctx));
  log.Write("Shutting down... ");
  tasks::Group others(ctx);
  // Signals that arrive during the shutdown are only logged; the loop ends when AwaitSignal fails.
  others.Start([&log](const Context& untilStopped) -> Result<> {
    while (true) {
      TRY(os::AwaitSignal(untilStopped));
      log.Write("Server already shutting down");
    }
  });
  // The zero timeout leaves running requests no time to finish.
  if (const Result<> stopped = server.Shutdown(ctx.WithTimeout(Duration::zero())); !stopped) {
    log.Write(text::Format("HTTP server Shutdown: %v", stopped.Err()));
  }
  return {};
}

}  // namespace

Result<> ServeUntilInterrupted(net::Listener& listener, http::Handler handler, const linelog::LineWriter& log) {
  const auto server = TRY(http::Server::New(std::move(handler), {.StallTimeout = Duration::zero()}));
  const std::string address = listener.Addr().String();
  log.Write(text::Format("Serving ujrw launcher at http://%s", address));
  tasks::Group watch;
  watch.Start([&](const Context& ctx) { return WatchInterrupts(ctx, *server, log); });
  // Any outcome but ErrServerClosed is returned at once, without the closing log line.
  if (const Result<> outcome = server->Serve(listener); !outcome.Is(http::ErrServerClosed)) {
    return outcome;
  }
  log.Write(text::Format("Stopped serving ujrw launcher at http://%s", address));
  return watch.Wait();
}

}  // namespace lumeris::restapi
