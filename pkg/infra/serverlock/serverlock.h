#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/context/context.h"
#include "pkg/infra/log/log.h"

namespace lumeris::db {
class DB;
}
namespace lumeris::tasks {
class Clock;
}
namespace lumeris::tracing {
class Tracer;
}

namespace lumeris::serverlock {

/// Another run holds the lock. Recognise it with `error.As<ServerLockExistsError>()`.
struct ServerLockExistsError {
  std::string ActionName;

  std::string Text() const { return "there is already a lock for this actionName: " + ActionName; }
};

struct ServerLock;

/// The lock never learns whether a job succeeded.
using Job = std::function<void(const Context&)>;

/// Lets a job run on only one of the instances that share a database. Safe to use from any task.
class ServerLockService {
 public:
  ServerLockService(db::DB& db, tracing::Tracer& tracer, const tasks::Clock& clock)
      : db(db), tracer(tracer), clock(clock) {}

  /// Runs the job unless a run of this name has started within `maxInterval`, here or elsewhere, which is no error.
  Result<> LockAndExecute(const Context& ctx, std::string_view actionName, Duration maxInterval, const Job& job);

  /// Runs the job unless a run of this name is under way: then `ServerLockExistsError`. A run that started
  /// `maxInterval` ago or earlier counts as abandoned.
  Result<> LockExecuteAndRelease(const Context& ctx, std::string_view actionName, Duration maxInterval, const Job& job);

 private:
  Result<ServerLock> GetOrCreate(const Context& ctx, std::string_view actionName);
  Result<bool> AcquireLock(const Context& ctx, const ServerLock& lock);
  bool IsLockWithinInterval(const ServerLock& lock, Duration maxInterval) const;
  Result<ServerLock> AcquireForRelease(const Context& ctx, std::string_view actionName, Duration maxInterval);
  Result<> ReleaseLock(const Context& ctx, const ServerLock& lock);
  void ExecuteFunc(const Context& ctx, std::string_view actionName, const Job& job);

  db::DB& db;
  tracing::Tracer& tracer;
  const tasks::Clock& clock;
  const log::Logger logger = log::New("infra.lockservice");
};

std::unique_ptr<ServerLockService> ProvideService(db::DB& db, tracing::Tracer& tracer, const tasks::Clock& clock);

}  // namespace lumeris::serverlock
