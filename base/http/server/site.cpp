/*
 * Keeps the register of a server's connections and the count of those that a stop has to wait for.
 * Admit wraps a new socket, enters it and hands it to the event loops; Forget takes it out again,
 * while ExcludeFromShutdown only lowers the count. One mutex guards register and count.
 */
#include "base/http/server/site.h"

#include "base/http/server/connection.h"
#include "base/net/tls.h"
#include "base/tasks/wait.h"

namespace lumeris::http::server {

Site::Site(http::Handler handler, ServerOptions options, std::optional<net::TLSContext> tls,
           std::unique_ptr<net::EventLoops> loops)
    : handler(std::move(handler)), options(std::move(options)), tls(std::move(tls)), loops(std::move(loops)) {}

bool Site::StartTask(std::move_only_function<void()> job) {
  return jobs.Start([job = std::move(job)](const Context&) mutable -> Result<> {
    job();
    return {};
  });
}

Result<> Site::Admit(std::unique_ptr<net::Conn> conn) {
  // The outbox goes beneath TLS. The reference to it outlasts the moves below, which pass on
  // ownership but leave the object in place.
  conn = std::make_unique<net::Outbox>(std::move(conn), options.StallTimeout);
  auto& outbox = static_cast<net::Outbox&>(*conn);
  net::TLSConn* secured = nullptr;
  if (tls) {
    auto wrapped = TRY(net::TLSConn::Server(std::move(conn), *tls));
    secured = wrapped.get();
    conn = std::move(wrapped);
  }
  const int descriptor = conn->Descriptor();
  const auto connection = std::make_shared<Connection>(*this, std::move(conn), outbox, secured);

  const std::lock_guard lock(mutex);
  // Asked under the lock, because BeginToStop cancels before it locks: a connection is either
  // refused here or is in the list returned there.
  if (IsStopping()) {
    return {};
  }
  connections.emplace(connection.get(), Entry{connection});
  awaited++;
  TRY(loops->Add(descriptor, connection));
  if (options.ReadTimeout > 0s) {
    connection->Wake();  // So that it sets its alarm even if the client stays silent.
  }
  return {};
}

void Site::ExcludeFromShutdown(const Connection& connection) {
  const std::lock_guard lock(mutex);
  StopAwaiting(connections.at(&connection));
}

void Site::Forget(const Connection& connection) {
  const std::lock_guard lock(mutex);
  if (auto node = connections.extract(&connection)) {
    StopAwaiting(node.mapped());
  }
}

void Site::StopAwaiting(Entry& entry) {
  // The exchange makes each entry count once, though it may be excluded first and forgotten later.
  if (std::exchange(entry.awaited, false) && --awaited == 0) {
    noneAwaited.notify_all();
  }
}

std::vector<std::shared_ptr<Connection>> Site::BeginToStop() {
  accepting.Cancel();
  std::vector<std::shared_ptr<Connection>> alive;
  const std::lock_guard lock(mutex);
  for (const auto& [address, entry] : connections) {
    // Fails for a connection whose last owner has gone but which is still registered.
    if (auto connection = entry.connection.lock()) {
      alive.push_back(std::move(connection));
    }
  }
  return alive;
}

Result<> Site::AwaitConnections(const Context& ctx) {
  std::unique_lock lock(mutex);
  return tasks::WaitUntil(ctx, lock, noneAwaited, [this] { return awaited == 0; });
}

}  // namespace lumeris::http::server
