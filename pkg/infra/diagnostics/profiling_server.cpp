/*
 * Answers HTTP requests below /debug/pprof/ with profiles of the running process. Start binds the
 * listener, builds the server and turns on recording, then serves in a background task until the
 * destructor closes the server. A request passes through Handle to Answer, which picks the profile
 * by path and sends it with SendProfile, or hands the response to a trace. Errors travel back up
 * as results, and Handle turns them into a status.
 */
#include "pkg/infra/diagnostics/profiling_server.h"

#include "base/errors/stack.h"
#include "base/http/reply.h"
#include "base/http/server.h"
#include "base/logging/logger.h"
#include "base/net/listener.h"
#include "base/tasks/wait.h"
#include "base/text/numbers.h"
#include "pkg/infra/diagnostics/block_profile.h"
#include "pkg/infra/diagnostics/execution_trace.h"
#include "pkg/infra/diagnostics/heap_profile.h"
#include "pkg/infra/diagnostics/thread_profiles.h"

namespace lumeris::diagnostics {
namespace {

constexpr errors::Named ErrBadSeconds{"seconds must be a number above 0 and at most 3600"};

constexpr std::string_view Index = R"(/debug/pprof/profile?seconds=30  where processor time goes during that time
/debug/pprof/heap                where memory was allocated, and how much of it is in use
/debug/pprof/threads             where each thread is now
/debug/pprof/block               where and how long tasks have waited
/debug/pprof/trace?seconds=1     tasks, waits and system calls during that time, as Trace Event JSON

The first four are in pprof form, or plain text with debug=1.
)";

// Text that is no number becomes 0 and is refused just as a 0 would be, so a typing error does not
// fall back to the default. Fractions count: seconds=0.5 gives 500 ms.
Result<Duration> RequestedLength(const http::Request& request, Duration fallback) {
  const url::Values query = request.URL.Query();
  if (!query.Has("seconds")) {
    return fallback;
  }
  const std::chrono::duration<double> length(text::ParseFloat(query.Get("seconds")).Or(0));
  if (length > 0s && length <= 1h) {
    return std::chrono::duration_cast<Duration>(length);
  }
  return ErrBadSeconds;
}

Result<> SendText(http::ResponseWriter& writer, std::string_view text) {
  writer.Header().Set("Content-Type", "text/plain; charset=utf-8");
  return writer.Write(text);
}

Result<> SendProfile(http::ResponseWriter& writer, const http::Request& request, Result<Profile> taken) {
  // A failed profile returns here, before any header or body is written, so Handle can still send
  // an error status.
  Profile profile = TRY(std::move(taken));
  if (text::ParseInt(request.URL.Query().Get("debug")).Or(0) > 0) {
    return SendText(writer, ToText(std::move(profile)));
  }
  writer.Header().Set("Content-Type", "application/octet-stream");
  return writer.Write(ToPprof(profile));
}

Result<> SendTrace(http::ResponseWriter& writer, const http::Request& request) {
  const Duration length = TRY(RequestedLength(request, 1s));
  // Set before the start because the trace is handed the writer itself. If the request's context
  // ends during the sleep, TRY leaves early and the trace is destroyed without Stop.
  writer.Header().Set("Content-Type", "application/json");
  const std::unique_ptr<ExecutionTrace> trace = TRY(ExecutionTrace::Start(writer));
  TRY(tasks::Sleep(request.Context, length));
  return trace->Stop();
}

Result<> Answer(http::ResponseWriter& writer, http::Request& request) {
  const std::string& path = request.URL.Path;
  if (path == "/debug/pprof/" || path == "/debug/pprof") {
    return SendText(writer, Index);
  }
  if (path == "/debug/pprof/profile") {
    const Duration length = TRY(RequestedLength(request, 30s));
    return SendProfile(writer, request, ProfileCPU(request.Context, length));
  }
  if (path == "/debug/pprof/heap") {
    return SendProfile(writer, request, ProfileHeap());
  }
  if (path == "/debug/pprof/threads") {
    return SendProfile(writer, request, ProfileThreads(request.Context));
  }
  if (path == "/debug/pprof/block") {
    return SendProfile(writer, request, ProfileBlocking());
  }
  if (path == "/debug/pprof/trace") {
    return SendTrace(writer, request);
  }
  http::ReplyNotFound(writer, request);
  return {};
}

void Handle(http::ResponseWriter& writer, http::Request& request) {
  const errors::KeepSymbols keep;
  const Result<> outcome = Answer(writer, request);
  if (outcome) {
    return;
  }
  // ErrBusy is bad timing and no breakdown: a profile of the same kind holds the mailbox, and the
  // request can be repeated later.
  const int status = outcome.Is(ErrBadSeconds) ? http::StatusBadRequest
                     : outcome.Is(ErrBusy)     ? http::StatusConflict
                                               : http::StatusInternalServerError;
  http::ReplyError(writer, outcome.Err().Text(), status);
}

}  // namespace

Result<std::unique_ptr<ProfilingServer>> ProfilingServer::Start(std::string_view address) {
  std::unique_ptr<ProfilingServer> self(new ProfilingServer());
  self->listener = TRY(net::Listen(Context::Background(), net::Network::TCP, address));
  self->server = TRY(http::Server::New(Handle, {.Loops = 1}));
  RecordBlocking();
  RecordAllocations();
  self->serving.Start([&server = *self->server, &listener = *self->listener](const Context&) -> Result<> {
    if (const Result<> ended = server.Serve(listener); !ended.Is(http::ErrServerClosed)) {
      logging::Default().Error("Profiling listener failed", "error", ended.Err());
    }
    return {};
  });
  return self;
}

ProfilingServer::~ProfilingServer() {
  // The server is still null if listening or building it failed in Start. Closing comes before the
  // members go; of those, serving goes first, being declared last, so the server and listener that
  // its task refers to are destroyed after it.
  if (server) {
    server->Close();
  }
}

}  // namespace lumeris::diagnostics
