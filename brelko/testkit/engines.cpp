/*
 * Implements a logger that stores formatted messages under a mutex, and an engine whose dialect is
 * independent of the SQLite driver beneath it.
 */
#include "brelko/testkit/engines.h"

#include "brelko/registry.h"

namespace lumeris::brelko::testkit {

void CapturedLogger::Write(LogLevel level, std::string_view format, std::span<const text::Arg> values) {
  if (level >= Level()) {
    const std::lock_guard lock(mutex);
    messages.push_back(text::FormatList(format, values));
  }
}

std::vector<std::string> CapturedLogger::Take() {
  const std::lock_guard lock(mutex);
  // The swap happens under the lock, so no message falls between reading and clearing.
  return std::exchange(messages, {});
}

std::unique_ptr<Engine> EngineWithDialect(std::string_view dbType) {
  std::unique_ptr<sql::DB> db = MUST(sql::Open("sqlite3", ":memory:"));
  // SQLite gives each connection to ":memory:" a database of its own, so a second one would see
  // other tables.
  db->SetMaxOpenConns(1);
  std::unique_ptr<Dialect> dialect = QueryDialect(dbType);
  dialect->Init(db.get(), {.DbType = std::string(dbType)}, std::string(dbType), "");
  auto engine = std::make_unique<Engine>(std::move(db), std::move(dialect));
  engine->SetLogger(std::make_shared<DiscardLogger>());
  return engine;
}

}  // namespace lumeris::brelko::testkit
