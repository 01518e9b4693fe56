#pragma once

#include <gmock/gmock.h>

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/sql/testkit/databases.h"
#include "base/testkit/expect.h"
#include "brelko/engine.h"

namespace lumeris::brelko::testkit {

/// Keeps the messages from the info level up.
class CapturedLogger final : public ILogger {
 public:
  void Write(LogLevel level, std::string_view format, std::span<const text::Arg> values) override;
  LogLevel Level() const override { return LogLevel::Info; }
  void SetLevel(LogLevel /*level*/) override {}
  bool IsShowSQL() const override { return showSQL; }
  void ShowSQL(bool show = true) override { showSQL = show; }

  /// The messages since the last call.
  std::vector<std::string> Take();

 private:
  std::mutex mutex;
  std::vector<std::string> messages;
  bool showSQL = false;
};

/// An engine with the dialect of any database type, over a private SQLite database of one connection: for comparing
/// texts, and for what needs no server.
std::unique_ptr<Engine> EngineWithDialect(std::string_view dbType);

/// A fixture with an engine on an empty database, for `ON_ALL_DATABASES`.
class EngineTest : public sql::testkit::DatabaseTest {
 protected:
  EngineTest() { engine->SetLogger(log); }

  std::shared_ptr<CapturedLogger> log = std::make_shared<CapturedLogger>();
  std::unique_ptr<Engine> engine = MUST(NewEngine(database.Driver, database.DataSource));
};

}  // namespace lumeris::brelko::testkit
