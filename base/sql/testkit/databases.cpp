/*
 * Creates, copies and drops the databases that tests run on. A server's address comes from the
 * environment, or from a server that this process starts on first need. Constructing a
 * `TestDatabase` creates the database and destroying it normally drops it. Templates are filled
 * once, either per run, agreed on through a locked file, or per process, and callers get copies.
 */
#include "base/sql/testkit/databases.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <map>
#include <mutex>

#include "base/crypto/random.h"
#include "base/os/environment.h"
#include "base/os/file.h"
#include "base/sql/testkit/server.h"
#include "base/text/strings.h"

namespace lumeris::sql::testkit {
namespace {

/// What a test program has made for itself, because the environment offered nothing. Destroyed from the bottom up.
struct Belongings {
  // Recursive because `FromTemplate` holds it while it constructs databases, and `HostOf` then
  // locks it again on the same thread.
  std::recursive_mutex mutex;
  std::map<std::string, Server, std::less<>> servers;
  // Below the servers, since dropping a template still connects to its server.
  std::map<std::string, std::unique_ptr<TestDatabase>> templates;
};

Belongings& OwnBelongings() {
  static Belongings belongings;
  return belongings;
}

std::string HostOf(std::string_view driver) {
  if (driver == "sqlite3") {
    return "";
  }
  if (auto shared = os::LookupEnv("TEST_" + text::AsciiUpper(driver) + "_HOST")) {
    return *shared;
  }
  Belongings& own = OwnBelongings();
  const std::lock_guard lock(own.mutex);
  const auto [entry, isNew] = own.servers.try_emplace(std::string(driver), driver);
  if (isNew) {
    entry->second.Start();
  }
  return entry->second.Host();
}

std::string NewName(std::string_view driver, std::string_view sqliteFolder) {
  // Lower case, because PostgreSQL folds the unquoted name in CREATE DATABASE but not the one in a
  // connection text.
  const std::string name = "test_" + text::AsciiLower(crypto::RandomText(16));
  return driver == "sqlite3" ? text::Format("%s/%s.db", sqliteFolder, name) : name;
}

// SQLite waits for the disk at every commit, unless the file is in memory.
std::string QuickFolder() {
  return access("/dev/shm", W_OK) == 0 ? "/dev/shm" : os::TemporaryDirectory();
}

std::unique_ptr<DB> OpenServer(const TestDatabase& database) {
  // Connects to the server's standing database, since the one in `Name` may not exist yet or is
  // about to be dropped.
  return MUST(Open(database.Driver, DataSourceOf(database.Driver, database.Host)));
}

// MySQL has no template clause, so this copies table by table. LIKE takes over columns and indexes
// but not foreign keys.
void CopyMySQLTables(DB& server, const std::string& from, const std::string& to) {
  const Context ctx;
  Rows tables = MUST(server.Query(ctx, "SHOW TABLES FROM " + from));
  std::string script;
  while (MUST(tables.Next())) {
    const std::string source = text::Format("%s.`%s`", from, tables[0]);
    const std::string target = text::Format("%s.`%s`", to, tables[0]);
    script += text::Format("CREATE TABLE %s LIKE %s; INSERT INTO %s SELECT * FROM %s;", target, source, target, source);
  }
  MUST(server.Exec(ctx, script));
}

}  // namespace

TestDatabase::TestDatabase(std::string_view driver) : TestDatabase(driver, NewName(driver, QuickFolder()), "") {}

// The members initialise in the order of their declaration: `Driver` comes first because
// `IsSQLite` reads it, and `DataSource` last because it uses `Name` and `Host`.
TestDatabase::TestDatabase(std::string_view driver, std::string name, const std::string& original)
    : Driver(driver),
      Name(std::move(name)),
      Host(HostOf(driver)),
      User(IsSQLite() ? "" : Administrator(driver)),
      DataSource(IsSQLite() ? text::Format("file:%s?cache=private&mode=rwc", Name) : DataSourceOf(driver, Host, Name)) {
  const Context ctx;
  if (IsSQLite()) {
    // An empty file is a valid empty SQLite database. Only the main file is copied, so changes
    // still in a -wal file would be missing.
    MUST(os::WriteFile(Name, original.empty() ? "" : MUST(os::ReadFile(original)), 0600));
  } else if (IsPostgres()) {
    // PostgreSQL refuses to copy a database that has other sessions.
    const std::string source = original.empty() ? "template0" : original;
    MUST(OpenServer(*this)->Exec(ctx, text::Format("CREATE DATABASE %s TEMPLATE %s", Name, source)));
  } else {
    const auto server = OpenServer(*this);
    MUST(server->Exec(ctx, "CREATE DATABASE " + Name));
    if (!original.empty()) {
      CopyMySQLTables(*server, original, Name);
    }
  }
}

TestDatabase::~TestDatabase() {
  if (outlivesProgram) {
    return;
  }
  if (IsSQLite()) {
    for (const char* suffix : {"", "-wal", "-shm"}) {
      os::Remove(Name + suffix).Ignore();
    }
    return;
  }
  // FORCE ends remaining sessions. MySQL would wait for their locks, so the wait is cut to 30
  // seconds.
  const char* drop = IsPostgres() ? "DROP DATABASE %s WITH (FORCE)" : "SET lock_wait_timeout = 30; DROP DATABASE %s";
  OpenServer(*this)->Exec(Context(), text::Format(drop, Name)).Ignore();
}

std::unique_ptr<TestDatabase> TestDatabase::FromTemplate(std::string_view driver, std::string_view name,
                                                         const std::function<void(const TestDatabase&)>& fill) {
  const auto copyOf = [&](const std::string& original) {
    return std::unique_ptr<TestDatabase>(new TestDatabase(driver, NewName(driver, QuickFolder()), original));
  };
  const std::string key = text::Format("%s.%s", name, driver);

  if (const auto runFolder = os::LookupEnv("TEST_RUN_FOLDER")) {
    // The first program of the run to get here makes the template, and leaves its name in this file for the others.
    auto note = MUST(os::File::Open(*runFolder + "/" + key, O_RDWR | O_CREAT, 0600));
    flock(note.GetDescriptor(), LOCK_EX);
    // Empty means that no program has finished the template yet; the others wait at the lock
    // meanwhile.
    if (MUST(note.Stat()).Size == 0) {
      TestDatabase original(driver, NewName(driver, *runFolder), "");
      fill(original);
      // Set after `fill`, so a template whose filling throws is still dropped on unwinding.
      original.outlivesProgram = true;
      MUST(note.Write(original.Name));
    }
    flock(note.GetDescriptor(), LOCK_UN);
    return copyOf(MUST(os::ReadFile(note.Path())));
  }

  Belongings& own = OwnBelongings();
  const std::lock_guard lock(own.mutex);
  if (!own.templates.contains(key)) {
    auto original = std::make_unique<TestDatabase>(driver);
    fill(*original);
    own.templates[key] = std::move(original);
  }
  return copyOf(own.templates[key]->Name);
}

std::unique_ptr<DB> TestDatabase::Open() const {
  return MUST(sql::Open(Driver, DataSource));
}

}  // namespace lumeris::sql::testkit
