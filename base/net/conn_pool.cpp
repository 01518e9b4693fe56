#include "base/net/conn_pool.h"

#include "base/net/errors.h"
#include "base/tasks/clock.h"
#include "base/tasks/wait.h"

namespace lumeris::net {
namespace {

/// A connection on which anything has arrived while it was idle, be it its end, is of no more use.
bool IsQuiet(Conn& conn) {
  char byte = 0;
  return conn.ReadNow({&byte, 1}).Is(ErrWouldBlock);
}

}  // namespace

/// Gives a taken place back on every way out, with the connection that is to be kept, if any.
class ConnPool::Place {
 public:
  explicit Place(ConnPool& pool) : pool(pool) {}
  Place(const Place&) = delete;
  Place& operator=(const Place&) = delete;
  ~Place() { pool.ReturnPlace(std::move(kept)); }

  void Keep(std::unique_ptr<Conn> conn) { kept = std::move(conn); }

 private:
  ConnPool& pool;
  std::unique_ptr<Conn> kept;
};

Result<> ConnPool::Use(const Context& ctx, const std::function<Result<>(Conn&)>& exchange) {
  TRY(ctx.Check());
  const Instant deadline = tasks::DeadlineAfter(timeout);
  std::unique_ptr<Conn> conn = TRY(TakePlace(ctx, deadline));
  Place place(*this);
  if (!conn || !IsQuiet(*conn)) {
    conn.reset();
    conn = TRY(open(ctx.WithDeadline(deadline)));
  }
  conn->SetDeadline(deadline);
  TRY(exchange(*conn));
  conn->SetDeadline(Never);
  place.Keep(std::move(conn));
  return {};
}

/// Returns an idle connection, or null.
Result<std::unique_ptr<Conn>> ConnPool::TakePlace(const Context& ctx, Instant deadline) {
  std::unique_lock lock(mutex);
  if (placesTaken == size) {
    TRY(tasks::WaitUntil(ctx.WithDeadline(deadline), lock, placeReturned, [this] { return placesTaken < size; }));
  }
  placesTaken++;
  std::unique_ptr<Conn> conn;
  if (!idle.empty()) {
    conn = std::move(idle.back());
    idle.pop_back();
  }
  return conn;
}

void ConnPool::ReturnPlace(std::unique_ptr<Conn> conn) {
  const std::lock_guard lock(mutex);
  if (conn) {
    idle.push_back(std::move(conn));
  }
  placesTaken--;
  placeReturned.notify_one();
}

}  // namespace lumeris::net
