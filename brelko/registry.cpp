/*
 * Keeps driver parsers by name, dialect factories by lower-case database type, and the default
 * PostgreSQL schema in one shared object. Every public function here takes that object's mutex
 * before it touches the state. Drivers can only be added, whereas dialect factories and the schema
 * can be replaced.
 */
#include "brelko/registry.h"

#include <map>
#include <mutex>

#include "base/text/strings.h"
#include "brelko/dialects/dialects.h"

namespace lumeris::brelko {
namespace {

/// A parser that needs nothing but the data-source string.
class BuiltInDriver final : public Driver {
 public:
  using Parser = Result<Uri> (*)(std::string_view dataSourceName);

  explicit BuiltInDriver(Parser parser) : parse(parser) {}

  // The driver name is not needed, because the parser was chosen at construction.
  Result<Uri> Parse(std::string_view /*driverName*/, std::string_view dataSourceName) const override {
    return parse(dataSourceName);
  }

 private:
  Parser parse;
};

struct Registry {
  Registry() {
    const std::pair<const char*, BuiltInDriver::Parser> parsers[] = {
        {"mssql", dialects::ParseODBC},      {"odbc", dialects::ParseODBC},         {"mysql", dialects::ParseMySQL},
        {"mymysql", dialects::ParseMyMySQL}, {"postgres", dialects::ParsePostgres}, {"pgx", dialects::ParsePgx},
        {"sqlite3", dialects::ParseSQLite},  {"oci8", dialects::ParseOci8},         {"goracle", dialects::ParseGoracle},
    };
    for (const auto& [name, parser] : parsers) {
      drivers.emplace(name, std::make_unique<BuiltInDriver>(parser));
    }
    factories.emplace(dbtype::SQLite, dialects::NewSQLite);
    factories.emplace(dbtype::MySQL, dialects::NewMySQL);
    factories.emplace(dbtype::Postgres, dialects::NewPostgres);
    factories.emplace(dbtype::MSSQL, dialects::NewMSSQL);
    factories.emplace(dbtype::Oracle, dialects::NewOracle);
  }

  std::mutex mutex;
  // The transparent comparison lets a string_view be looked up without building a string. Entries
  // are never removed or replaced, which keeps the pointers that QueryDriver hands out valid.
  std::map<std::string, std::unique_ptr<const Driver>, std::less<>> drivers;
  std::map<std::string, DialectFactory> factories;
  std::string postgresSchema = "public";
};

Registry& TheRegistry() {
  // A local static is built once even when threads race for it, and is ready for calls made during
  // static initialisation elsewhere.
  static Registry registry;
  return registry;
}

}  // namespace

void RegisterDriver(std::string_view driverName, std::unique_ptr<const Driver> driver) {
  if (!driver) {
    errors::Fail("core: Register driver is nil");
  }
  Registry& registry = TheRegistry();
  const std::lock_guard lock(registry.mutex);
  // emplace leaves an existing entry alone and reports false. Built-in names count as taken too,
  // so registering mysql fails.
  if (!registry.drivers.emplace(driverName, std::move(driver)).second) {
    errors::Fail("core: Register called twice for driver %s", driverName);
  }
}

const Driver* QueryDriver(std::string_view driverName) {
  Registry& registry = TheRegistry();
  const std::lock_guard lock(registry.mutex);
  const auto found = registry.drivers.find(driverName);
  return found == registry.drivers.end() ? nullptr : found->second.get();
}

void RegisterDialect(std::string_view dbType, DialectFactory factory) {
  if (!factory) {
    errors::Fail("core: Register dialect is nil");
  }
  Registry& registry = TheRegistry();
  const std::lock_guard lock(registry.mutex);
  // QueryDialect lowers the name in the same way; the two must agree or entries would not be
  // found.
  registry.factories[text::AsciiLower(dbType)] = std::move(factory);
}

std::unique_ptr<Dialect> QueryDialect(std::string_view dbType) {
  Registry& registry = TheRegistry();
  std::unique_lock lock(registry.mutex);
  const auto found = registry.factories.find(text::AsciiLower(dbType));
  if (found == registry.factories.end()) {
    return nullptr;
  }
  // A factory may build on another registered dialect.
  const DialectFactory factory = found->second;
  // The mutex is not recursive, so a factory that calls QueryDialect must run without it. The copy
  // stays usable even if another thread replaces the entry in the meantime.
  lock.unlock();
  return factory();
}

void SetDefaultPostgresSchema(std::string_view schema) {
  Registry& registry = TheRegistry();
  const std::lock_guard lock(registry.mutex);
  registry.postgresSchema = schema;
}

std::string DefaultPostgresSchema() {
  Registry& registry = TheRegistry();
  const std::lock_guard lock(registry.mutex);
  // The returned string is copied before the lock is released.
  return registry.postgresSchema;
}

}  // namespace lumeris::brelko
