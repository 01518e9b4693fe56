/*
 * Keeps one map of drivers for the whole process, built with its three standard entries on first
 * use, and takes the same mutex for registering and for finding.
 */
#include "base/sql/registry.h"

#include <map>
#include <mutex>

#include "base/sql/mysql/mysql.h"
#include "base/sql/postgres/postgres.h"
#include "base/sql/sqlite/sqlite.h"

namespace lumeris::sql {
namespace {

struct Registry {
  std::mutex mutex;
  std::map<std::string, RegisteredDriver, std::less<>> drivers{
      {"mysql", {mysql::NewConnector}},
      {"postgres", {postgres::NewConnector}},
      {"sqlite3", {sqlite::NewConnector}},
  };
};

Registry& TheRegistry() {
  // Never destroyed: databases are still opened while the process ends, to drop what tests have made.
  static Registry* const registry = new Registry;
  return *registry;
}

}  // namespace

void RegisterDriver(std::string_view name, RegisteredDriver entry) {
  Registry& registry = TheRegistry();
  const std::lock_guard lock(registry.mutex);
  // emplace leaves an existing entry alone, so after a second registration of "mysql" fails, the
  // first is still in force.
  if (!registry.drivers.emplace(name, std::move(entry)).second) {
    errors::Fail("sql: driver %q is registered twice", name);
  }
}

Result<RegisteredDriver> FindDriver(std::string_view name) {
  Registry& registry = TheRegistry();
  const std::lock_guard lock(registry.mutex);
  const auto found = registry.drivers.find(name);
  if (found == registry.drivers.end()) {
    return errors::Format("sql: unknown driver %q", name);
  }
  // Copied while the lock is held, so the caller can use the entry without it. The copy shares its
  // hooks with the registry.
  return found->second;
}

}  // namespace lumeris::sql
