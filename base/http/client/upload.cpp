#include "base/http/client/upload.h"

#include <algorithm>
#include <array>

#include "base/errors/guard.h"
#include "base/tasks/pool.h"
#include "base/tasks/signal.h"
#include "base/tasks/thread.h"

namespace lumeris::http::client {
namespace {

constexpr size_t PieceSize = 32 * 1024;

/// A quick server's response can overtake the return of the last write.
constexpr Duration CompletionGrace = 50ms;

Result<> WriteCounted(const Context& ctx, io::Writer& out, io::Reader& body, uint64_t length) {
  std::array<char, PieceSize> piece;
  for (uint64_t left = length; left > 0;) {
    TRY(ctx.Check());
    const size_t count = TRY(body.Read(std::span(piece).first(std::min<uint64_t>(left, piece.size()))));
    if (count == 0) {
      return errors::Format("http: request has a ContentLength of %d but a body of %d bytes", length, length - left);
    }
    left -= count;
    // Asked before the last piece goes out, or the server would act on a body that was cut short.
    if (std::array<char, 1> excess; left == 0 && TRY(body.Read(excess)) > 0) {
      return errors::Format("http: request has a ContentLength of %d but a longer body", length);
    }
    TRY(out.Write({piece.data(), count}));
  }
  return {};
}

Result<> WriteChunked(const Context& ctx, io::Writer& out, io::Reader& body) {
  std::array<char, PieceSize> piece;
  std::string chunk;
  for (;;) {
    TRY(ctx.Check());
    const size_t count = TRY(body.Read(piece));
    if (count == 0) {
      return out.Write(wire::LastChunk);
    }
    chunk.clear();
    wire::AppendChunk(chunk, {piece.data(), count});
    TRY(out.Write(chunk));
  }
}

}  // namespace

Result<> WriteBody(const Context& ctx, io::Writer& out, io::Reader& body, wire::Framing framing) {
  const bool counted = framing.By == wire::Framing::Kind::Counted;
  return counted ? WriteCounted(ctx, out, body, framing.Length) : WriteChunked(ctx, out, body);
}

class Upload::Task final : private io::Writer {
 public:
  explicit Task(Job job) : scope(job.ResponseLimit->GetContext().WithCancel()), job(std::move(job)) {}

  void Run() {
    const Result<> outcome = errors::Guard([this] { return Send(); });
    tasks::LogIfCaught("Request body failed hard", outcome);
    // After a failed write there may still be a response to read, which then tells more than that failure.
    if (outcome || connectionFailed || scope.IsDone()) {
      job.ResponseLimit->Start();
    } else {
      job.ResponseLimit->Abandon(outcome.Err());
    }
    job = {};
    succeeded = outcome.Ok();
    ended.Set();
  }

  const CancelScope scope;
  tasks::Signal goAhead;
  tasks::Signal ended;
  bool succeeded = false;  // Readable once `ended` is set.

 private:
  Result<> Send() {
    if (job.Patience > 0s) {
      tasks::Timer impatience(*job.Clock, [this] { goAhead.Set(); });
      impatience.Set(job.Patience);
      TRY(goAhead.Wait(scope));
    }
    return WriteBody(scope, *this, *job.Body, job.Framing);
  }

  Result<> Write(std::string_view data) override {
    Result<> written = job.Conn->Write(scope, data);
    connectionFailed = !written;
    return written;
  }

  Job job;
  bool connectionFailed = false;
};

Upload::Upload(Job job) : task(std::make_shared<Task>(std::move(job))) {
  tasks::Submit([task = task] { task->Run(); });
}

void Upload::Proceed() {
  task->goAhead.Set();
}

void Upload::Stop() {
  task->scope.Cancel();
}

bool Upload::Completes() const {
  const bool hasEnded = task->ended.IsSet() || task->ended.Wait(task->scope.WithTimeout(CompletionGrace)).Ok();
  return hasEnded && task->succeeded;
}

}  // namespace lumeris::http::client
