/*
 * Builds an engine from a driver name and a data source, and quotes names for the statements it
 * sends. NewEngine finds the driver, lets it parse the data source, picks the dialect by the
 * parsed type, opens the pool and joins them. The constructor then asks the dialect for its quotes
 * and sets the default logger and mappers. Most other methods pass on to the pool, the dialect or
 * the logger.
 */
#include "brelko/engine.h"

#include "base/sql/db.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "brelko/engine/engine_group.h"
#include "brelko/mapping/mapper.h"
#include "brelko/registry.h"

namespace lumeris::brelko {

Result<std::unique_ptr<Engine>> NewEngine(std::string_view driverName, std::string_view dataSourceName) {
  const Driver* driver = QueryDriver(driverName);
  if (driver == nullptr) {
    return errors::Format("Unsupported driver name: %v", driverName);
  }
  Uri uri = TRY(driver->Parse(driverName, dataSourceName));
  std::unique_ptr<Dialect> dialect = QueryDialect(uri.DbType);
  if (!dialect) {
    return errors::Format("Unsupported dialect type: %v", uri.DbType);
  }
  std::unique_ptr<sql::DB> db = TRY(sql::Open(driverName, dataSourceName));
  // The dialect keeps working with this pool after the move below, which changes the owner but not
  // the address.
  dialect->Init(db.get(), std::move(uri), std::string(driverName), std::string(dataSourceName));
  return std::make_unique<Engine>(std::move(db), std::move(dialect));
}

Engine::Engine(std::unique_ptr<sql::DB> db, std::unique_ptr<brelko::Dialect> dialect)
    : db(std::move(db)),
      dialect(std::move(dialect)),
      quotes(this->dialect->Quote("")),
      tzLocation(&Zone::Local()),
      databaseTZ(DBType() == dbtype::SQLite ? &Zone::UTC() : &Zone::Local()),
      clock(&tasks::Clock::System()) {
  SetLogger(NewDefaultLogger());
  SetMapper(std::make_shared<CacheMapper>(std::make_shared<SnakeMapper>()));
}

Engine::~Engine() = default;

Result<std::unique_ptr<Engine>> Engine::Clone() const {
  return NewEngine(DriverName(), DataSourceName());
}

void Engine::Close() {
  db->Close();
}

sql::DB& Engine::ReadDB() const {
  return engineGroup != nullptr ? engineGroup->Slave().DB() : *db;
}

Result<std::unique_ptr<sql::DB>> Engine::NewDB() const {
  return sql::Open(DriverName(), DataSourceName());
}

std::string Engine::Quote(std::string_view name) const {
  std::string quoted;
  QuoteTo(quoted, name);
  return quoted;
}

void Engine::QuoteTo(std::string& out, std::string_view name) const {
  name = text::TrimSpace(name);
  if (quotes.size() < 2) {
    out += name;
    return;
  }
  const char opening = quotes[0];
  const char closing = quotes[1];
  // With double quotes as the pair, `user`.name gives "user", then the dot, then "name".
  while (!name.empty()) {
    if (name.front() == '.') {
      out += '.';
      name.remove_prefix(1);
      continue;
    }
    const bool isQuoted = name.front() == opening || name.front() == '`';
    const char end = !isQuoted ? '.' : name.front() == opening ? closing : '`';
    name.remove_prefix(isQuoted ? 1 : 0);
    const std::string_view part = name.substr(0, name.find(end));
    out += opening;
    out += part;
    out += closing;
    // Skips the closing quote as well; the minimum covers a name that ends without one.
    name.remove_prefix(std::min(name.size(), part.size() + (isQuoted ? 1 : 0)));
  }
}

std::string Engine::QuoteColumns(std::string_view names) const {
  // Quote trims each piece, so a space after a comma does no harm.
  return text::Join(text::SplitViews(names, ","), ",", [this](std::string_view name) { return Quote(name); });
}

void Engine::SetMaxOpenConns(int count) {
  db->SetMaxOpenConns(count);
}

void Engine::SetMaxIdleConns(int count) {
  db->SetMaxIdleConns(count);
}

void Engine::SetConnMaxLifetime(Duration lifetime) {
  db->SetConnMaxLifetime(lifetime);
}

void Engine::SetLogger(std::shared_ptr<ILogger> sqlLogger) {
  logger = std::move(sqlLogger);
  // A copy that ShowSQL keeps in step; switching the logger directly would leave it behind. The
  // logger must not be null.
  showSQL = logger->IsShowSQL();
  dialect->SetLogger(logger);
}

void Engine::ShowSQL(bool show) {
  logger->ShowSQL(show);
  showSQL = show;
}

}  // namespace lumeris::brelko
