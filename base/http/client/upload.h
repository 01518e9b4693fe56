#pragma once

#include <memory>

#include "base/http/client/time_limit.h"
#include "base/http/wire/framing.h"
#include "base/io/io.h"
#include "base/net/conn.h"

namespace lumeris::http::client {

/// Copies a request's body in its framing. Fails, with the message still incomplete, when it is not as long as it said.
Result<> WriteBody(io::Writer& out, io::Reader& body, wire::Framing framing);

/// Streams a request's body on a task of its own, since a server may answer before it has read all of it.
///
/// Destroying it stops that task and waits for it, unless it is reading the body. Such a read has no context, and may
/// last until the handler that waits for this exchange has returned. The task is then left to finish it alone, and
/// touches nothing but the body any more.
class Upload {
 public:
  struct Job {
    net::Conn& Conn;
    std::shared_ptr<io::Reader> Body;
    wire::Framing Framing;
    /// How long to wait for `Proceed`, on the clock. Zero starts at once.
    Duration Timeout{};
    tasks::Clock& Clock;
    /// Started when the sending is over, and abandoned when the body can't be read.
    TimeLimit& ResponseLimit;
  };

  explicit Upload(Job job);
  Upload(const Upload&) = delete;
  Upload& operator=(const Upload&) = delete;
  ~Upload();

  void Proceed();
  void Stop();

  /// Whether all of the body is out, and the task has let go of the connection. Gives it a moment to get there.
  bool Completes() const;

 private:
  class Task;

  std::shared_ptr<Task> task;
};

}  // namespace lumeris::http::client
