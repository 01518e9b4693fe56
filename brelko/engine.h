#pragma once

#include <map>
#include <memory>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/context/context.h"
#include "base/time/time.h"
#include "brelko/dialect.h"
#include "brelko/logger.h"
#include "brelko/mapping/table.h"
#include "brelko/starters.h"

namespace lumeris::io {
class Reader;
class Writer;
}  // namespace lumeris::io
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::brelko {

class Cacher;
class EngineGroup;
class IMapper;

/// The description of a bean's record type with the table name of that very bean.
struct TableInfo {
  /// Null when the type cannot be mapped.
  TablePtr Table;
  std::string Name;

  bool IsValid() const { return Table != nullptr && !Name.empty(); }
};

/// One database: its connection pool, its dialect, and the table descriptions made from record types. Sessions do
/// all the work, and must not outlive their engine.
///
/// An engine is shared by all threads. The setters are configuration: they are called before it is shared, or
/// between units of work. Only the cachers of single tables may be changed at any time.
class Engine final : public SessionStarters {
 public:
  /// `dialect` has been initialised with `db`. Programs call `NewEngine`.
  Engine(std::unique_ptr<sql::DB> db, std::unique_ptr<brelko::Dialect> dialect);
  Engine(const Engine&) = delete;
  Engine& operator=(const Engine&) = delete;
  ~Engine();

  /// A new engine on the same database, with the default settings.
  Result<std::unique_ptr<Engine>> Clone() const;

  /// Closes the pool, as destroying the engine does.
  void Close();

  Session NewSession() override { return Session(*this); }

  sql::DB& DB() const { return *db; }
  /// The pool from which a group's session reads outside a transaction: a replica's, picked afresh for each call.
  sql::DB& ReadDB() const;
  /// A second pool on the same database.
  Result<std::unique_ptr<sql::DB>> NewDB() const;

  // The dialect.

  brelko::Dialect& Dialect() const { return *dialect; }
  std::string_view DBType() const { return dialect->DBType(); }
  const std::string& DriverName() const { return dialect->DriverName(); }
  const std::string& DataSourceName() const { return dialect->DataSourceName(); }
  bool SupportInsertMany() const { return dialect->SupportInsertMany(); }
  std::string SQLType(const Column& column) const { return dialect->SqlType(column); }
  std::string_view AutoIncrStr() const { return dialect->AutoIncrStr(); }

  /// Quotes each dotted part of a name; one already in backticks gets the dialect's quotes instead.
  std::string Quote(std::string_view name) const;
  void QuoteTo(std::string& out, std::string_view name) const;
  /// Quotes each name of a comma-separated list.
  std::string QuoteColumns(std::string_view names) const;

  // Settings.

  void SetMapper(const std::shared_ptr<const IMapper>& mapper) { tableMapper = columnMapper = mapper; }
  void SetTableMapper(std::shared_ptr<const IMapper> mapper) { tableMapper = std::move(mapper); }
  void SetColumnMapper(std::shared_ptr<const IMapper> mapper) { columnMapper = std::move(mapper); }
  const IMapper& GetTableMapper() const { return *tableMapper; }
  const IMapper& GetColumnMapper() const { return *columnMapper; }

  /// The zone in which times are handed to the program; the local one at first.
  void SetTZLocation(const Zone& zone) { tzLocation = &zone; }
  const Zone& GetTZLocation() const { return *tzLocation; }
  /// The zone in which times are stored; at first UTC on SQLite, the local one elsewhere.
  void SetTZDatabase(const Zone& zone) { databaseTZ = &zone; }
  const Zone& GetTZDatabase() const { return *databaseTZ; }

  /// The source of created, updated and deleted times. It outlives the engine.
  void SetClock(tasks::Clock& source) { clock = &source; }
  tasks::Clock& GetClock() const { return *clock; }

  void SetSchema(std::string_view schema) { dialect->URI().Schema = schema; }

  /// What new sessions, and the engine's own operations, run under.
  void SetDefaultContext(lumeris::Context ctx) { defaultContext = std::move(ctx); }
  const lumeris::Context& DefaultContext() const { return defaultContext; }

  void SetMaxOpenConns(int count);
  void SetMaxIdleConns(int count);
  void SetConnMaxLifetime(Duration lifetime);

  // Logging.

  ILogger& Logger() const { return *logger; }
  /// Also takes over the logger's `IsShowSQL`.
  void SetLogger(std::shared_ptr<ILogger> sqlLogger);
  void SetLogLevel(LogLevel level) { logger->SetLevel(level); }
  /// SQL lines hold the values of the arguments, secrets among them.
  void ShowSQL(bool show = true);
  bool IsShowSQL() const { return showSQL; }
  void ShowExecTime(bool show = true) { showExecTime = show; }
  bool IsShowExecTime() const { return showExecTime; }

  // Record types and table names (engine_table.cpp).

  /// The description of a record type, made at its first use and kept.
  Result<TablePtr> AutoMapType(const records::Type& record);
  /// A description made afresh.
  Result<brelko::Table> MapType(const records::Type& record);
  /// Forgets a description.
  void UnMapType(const records::Type& record);

  /// A mapping error is logged.
  brelko::TableInfo TableInfo(AnyBean bean);

  /// A text as it is; for a bean what its `TableName()` returns, or else its type's name through the table mapper.
  /// Not quoted, unless there is an alias: then "table AS alias" with both quoted. `includeSchema` puts a
  /// PostgreSQL schema other than public in front.
  std::string TableName(const TableRef& table, bool includeSchema = false) const;
  /// The unquoted table name of a bean, or of a new bean of a type.
  std::string TableNameOf(records::ConstRef bean, bool includeSchema = false) const;
  std::string TableNameOf(const records::Type& record, bool includeSchema = false) const;

  /// A bean's primary key: integers for numeric columns, texts for text columns.
  Result<PK> IDOfV(records::ConstRef bean);
  /// Like `IDOfV`, but an error is logged and gives an empty key.
  PK IDOf(AnyBean bean);

  // Older spellings.

  Result<PK> IdOfV(records::ConstRef bean) { return IDOfV(bean); }
  PK IdOf(AnyBean bean) { return IDOf(bean); }
  std::string SqlType(const Column& column) const { return SQLType(column); }

  // The stored forms of times (engine_time.cpp).

  /// The zone in which the column's times are stored.
  const Zone& ZoneOf(const Column& column) const { return column.TimeZone != nullptr ? *column.TimeZone : *databaseTZ; }
  /// A time, already in the wanted zone, as a column of that type stores it.
  sql::Value FormatTime(const brelko::SQLType& type, const Time& time) const;
  /// A time as the column stores it, in its zone. The zero time is NULL, or the empty text in a NOT NULL column.
  sql::Value FormatColTime(const Column& column, const Time& time) const;

  struct Now {
    sql::Value Stored;
    Time Shown;  ///< For the bean's field.
  };
  Now NowTime(const Column& column) const;

  // Caches (engine_cache.cpp). Tables go by their names with schema.

  void SetDefaultCacher(std::shared_ptr<Cacher> cacher) { defaultCacher = std::move(cacher); }
  const std::shared_ptr<Cacher>& GetDefaultCacher() const { return defaultCacher; }
  /// Leaves only the tables cached that have a cacher of their own.
  void SetDisableGlobalCache(bool disable) { disableGlobalCache = disable; }
  /// Null keeps the table from being cached at all.
  void SetCacher(std::string_view tableName, std::shared_ptr<Cacher> cacher);
  void MapCacher(AnyBean bean, std::shared_ptr<Cacher> cacher);
  /// Null when the table is not cached.
  std::shared_ptr<Cacher> GetCacher(std::string_view tableName) const;
  /// For changes that the ORM did not see. `id` is the `CacheKey` of a primary key.
  void ClearCacheBean(AnyBean bean, const std::string& id);
  void ClearCache(const std::vector<AnyBean>& beans);

  // The schema (schema/).

  /// Every table of the database with its columns and indexes.
  Result<std::vector<brelko::Table>> DBMetas() const;
  /// Completes a description that has only its name with the columns and indexes that the database has.
  Result<> LoadTableInfo(const lumeris::Context& ctx, brelko::Table& table) const;
  /// See `Session::Sync2`.
  Result<> Sync2(const std::vector<AnyBean>& beans);
  /// Adds the tables, columns and indexes that are missing; changes, drops and reports nothing.
  Result<> Sync(const std::vector<AnyBean>& beans);
  /// In one transaction, without indexes.
  Result<> CreateTables(const std::vector<AnyBean>& beans);
  Result<> DropTables(const std::vector<TableRef>& tables);
  Result<> CreateIndexes(AnyBean bean);
  Result<> CreateUniques(AnyBean bean);
  Result<> DropIndexes(AnyBean bean);
  Result<bool> IsTableEmpty(const TableRef& table);
  Result<bool> IsTableExist(const TableRef& table);

  // Dump and import.

  /// Writes the statements that re-create tables with their indexes and rows, for a database of the type `target` or
  /// else of this one's. It streams, takes no snapshot, and leaves a partial text when it fails.
  Result<> DumpAll(io::Writer& out, std::string_view target = {}) const;
  Result<> DumpTables(const std::vector<brelko::Table>& descriptions, io::Writer& out,
                      std::string_view target = {}) const;
  /// A new file can be read by its owner only.
  Result<> DumpAllToFile(std::string_view path, std::string_view target = {}) const;
  Result<> DumpTablesToFile(const std::vector<brelko::Table>& descriptions, std::string_view path,
                            std::string_view target = {}) const;

  /// Runs statements of at most 64 KiB each, separated by semicolons, as they are and in no transaction. Stops at
  /// the first that fails.
  Result<std::vector<sql::ExecResult>> Import(io::Reader& script) const;
  Result<std::vector<sql::ExecResult>> ImportFile(std::string_view path) const;

 private:
  friend class EngineGroup;

  std::string withSchema(std::string name) const;
  void applyCacheWish(const records::Type& record, bool cache);

  std::unique_ptr<sql::DB> db;
  std::unique_ptr<brelko::Dialect> dialect;
  std::string quotes;
  std::shared_ptr<const IMapper> tableMapper;
  std::shared_ptr<const IMapper> columnMapper;
  const Zone* tzLocation;
  const Zone* databaseTZ;
  tasks::Clock* clock;
  lumeris::Context defaultContext;
  EngineGroup* engineGroup = nullptr;

  std::shared_ptr<ILogger> logger;
  bool showSQL = false;
  bool showExecTime = false;

  std::shared_mutex tablesLock;  // Taken before cacherLock.
  std::unordered_map<const records::Type*, TablePtr> tables;

  std::shared_ptr<Cacher> defaultCacher;
  bool disableGlobalCache = false;
  mutable std::shared_mutex cacherLock;
  std::map<std::string, std::shared_ptr<Cacher>, std::less<>> cachers;
};

/// An engine for a driver of brelko/registry.h and base/sql. It does not connect before its first statement.
Result<std::unique_ptr<Engine>> NewEngine(std::string_view driverName, std::string_view dataSourceName);

}  // namespace lumeris::brelko
