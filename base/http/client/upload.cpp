#include "base/http/client/upload.h"

#include <algorithm>
#include <array>
#include <condition_variable>
#include <mutex>

#include "base/errors/guard.h"
#include "base/tasks/pool.h"
#include "base/tasks/signal.h"
#include "base/tasks/thread.h"
#include "base/tasks/wait.h"

namespace lumeris::http::client {
namespace {

constexpr size_t PieceSize = 32 * 1024;

/// A quick server's response can overtake the return of the last write.
constexpr Duration CompletionGrace = 50ms;

Result<> WriteCounted(io::Writer& out, io::Reader& body, uint64_t length) {
  std::array<char, PieceSize> piece;
  for (uint64_t left = length; left > 0;) {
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

Result<> WriteChunked(io::Writer& out, io::Reader& body) {
  std::array<char, PieceSize> piece;
  std::string chunk;
  for (;;) {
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

Result<> WriteBody(io::Writer& out, io::Reader& body, wire::Framing framing) {
  const bool counted = framing.By == wire::Framing::Kind::Counted;
  return counted ? WriteCounted(out, body, framing.Length) : WriteChunked(out, body);
}

/// As a reader it is the body, as a writer the connection.
class Upload::Task final : private io::Reader, private io::Writer {
 public:
  explicit Task(Job job) : scope(job.ResponseLimit.GetContext().WithCancel()), job(std::move(job)) {}

  void Run() {
    const Result<> outcome = errors::Guard([this] { return Send(); });
    tasks::LogIfCaught("Request body failed hard", outcome);
    job.Body = nullptr;
    // The job's references hold for as long as the task is working.
    if (!Enter(State::Working)) {
      return;
    }
    // After a failed write there may still be a response to read, which then tells more than that failure.
    if (outcome || connectionFailed || scope.IsDone()) {
      job.ResponseLimit.Start();
    } else {
      job.ResponseLimit.Abandon(outcome.Err());
    }
    Enter(outcome ? State::Succeeded : State::Failed);
  }

  void Proceed() { goAhead.Set(); }
  void Stop() { scope.Cancel(); }

  bool Completes() {
    std::unique_lock lock(mutex);
    const auto hasEnded = [this] { return state == State::Succeeded || state == State::Failed; };
    if (!hasEnded()) {
      tasks::WaitUntil(Context::Background().WithTimeout(CompletionGrace), lock, changed, hasEnded).Ignore();
    }
    return state == State::Succeeded;
  }

  void Dismiss() {
    Stop();
    std::unique_lock lock(mutex);
    MUST(tasks::WaitUntil(Context::Background(), lock, changed, [this] { return state != State::Working; }));
    state = State::Dismissed;
  }

 private:
  enum class State { Working, ReadingBody, Succeeded, Failed, Dismissed };

  /// False when the task has been dismissed.
  bool Enter(State next) {
    const std::lock_guard lock(mutex);
    if (state == State::Dismissed) {
      return false;
    }
    state = next;
    changed.notify_all();
    return true;
  }

  Result<> Send() {
    if (job.Timeout > 0s) {
      tasks::Timer timeout(job.Clock, [this] { Proceed(); });
      timeout.Set(job.Timeout);
      TRY(goAhead.Wait(scope));
    }
    return WriteBody(*this, *this, job.Framing);
  }

  Result<size_t> Read(std::span<char> buffer) override {
    TRY(scope.Check());
    Enter(State::ReadingBody);
    const Result<size_t> count = job.Body->Read(buffer);
    return Enter(State::Working) ? count : ErrCanceled;
  }

  Result<> Write(std::string_view data) override {
    Result<> written = job.Conn.Write(scope, data);
    connectionFailed = !written;
    return written;
  }

  const CancelScope scope;
  Job job;
  tasks::Signal goAhead;
  bool connectionFailed = false;

  std::mutex mutex;
  std::condition_variable changed;
  State state = State::Working;
};

Upload::Upload(Job job) : task(std::make_shared<Task>(std::move(job))) {
  tasks::Submit([task = task] { task->Run(); });
}

Upload::~Upload() {
  task->Dismiss();
}

void Upload::Proceed() {
  task->Proceed();
}

void Upload::Stop() {
  task->Stop();
}

bool Upload::Completes() const {
  return task->Completes();
}

}  // namespace lumeris::http::client
