#pragma once

#include <memory>
#include <vector>

#include "brelko/engine.h"

namespace lumeris::brelko {

/// Picks the replica for a read. Called from many threads at once.
class GroupPolicy {
 public:
  virtual ~GroupPolicy() = default;
  virtual Engine& Slave(const EngineGroup& group) = 0;
};

/// A master with its replicas. Outside a transaction, the group's sessions read from a replica; everything else goes
/// to the master. The setters reach every engine and, like an engine's, belong to configuration time.
class EngineGroup {
 public:
  /// `policy` may be null with fewer than two replicas.
  EngineGroup(std::unique_ptr<Engine> master, std::vector<std::unique_ptr<Engine>> slaves,
              std::unique_ptr<GroupPolicy> policy = nullptr);
  EngineGroup(const EngineGroup&) = delete;
  EngineGroup& operator=(const EngineGroup&) = delete;

  Engine& Master() const { return *master; }
  /// What the group does not offer itself is the master's: `group->Insert(bean)`.
  Engine* operator->() const { return master.get(); }

  const std::vector<std::unique_ptr<Engine>>& Slaves() const { return slaves; }
  /// The master when there is no replica.
  Engine& Slave() const;
  EngineGroup& SetPolicy(std::unique_ptr<GroupPolicy> groupPolicy);

  Session NewSession();
  /// A session for one operation.
  Session Context(lumeris::Context ctx);

  /// The master first; stops at the first failure.
  Result<> Ping();
  void Close();

  void SetLogger(const std::shared_ptr<ILogger>& logger) { forAll(&Engine::SetLogger, logger); }
  void SetLogLevel(LogLevel level) { forAll(&Engine::SetLogLevel, level); }
  void ShowSQL(bool show = true) { forAll(&Engine::ShowSQL, show); }
  void ShowExecTime(bool show = true) { forAll(&Engine::ShowExecTime, show); }
  void SetMapper(const std::shared_ptr<const IMapper>& mapper) { forAll(&Engine::SetMapper, mapper); }
  void SetTableMapper(const std::shared_ptr<const IMapper>& mapper) { forAll(&Engine::SetTableMapper, mapper); }
  void SetColumnMapper(const std::shared_ptr<const IMapper>& mapper) { forAll(&Engine::SetColumnMapper, mapper); }
  void SetDefaultCacher(const std::shared_ptr<Cacher>& cacher) { forAll(&Engine::SetDefaultCacher, cacher); }
  void SetMaxOpenConns(int count) { forAll(&Engine::SetMaxOpenConns, count); }
  void SetMaxIdleConns(int count) { forAll(&Engine::SetMaxIdleConns, count); }
  void SetConnMaxLifetime(Duration lifetime) { forAll(&Engine::SetConnMaxLifetime, lifetime); }

 private:
  void forAll(auto operation, const auto&... arguments) {
    (Master().*operation)(arguments...);
    for (const std::unique_ptr<Engine>& slave : slaves) {
      (*slave.*operation)(arguments...);
    }
  }

  std::unique_ptr<Engine> master;
  std::vector<std::unique_ptr<Engine>> slaves;
  std::unique_ptr<GroupPolicy> policy;
};

}  // namespace lumeris::brelko
