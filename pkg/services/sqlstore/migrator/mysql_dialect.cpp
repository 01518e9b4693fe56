/*
 * Words schema changes, existence checks and upserts for MySQL, recognises server errors by their
 * number and takes a lock that the server keeps by name. A column type goes through
 * TypeWithoutCharset first, then SQLType adds the character set for text. Lock and Unlock both
 * derive the lock's name from the data source, and Unlock has to run on the session that took the
 * lock. The class is local, so callers get it through NewMysqlDialect as a plain Dialect.
 */
#include <utility>

#include "base/sql/mysql/mysql.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "pkg/services/sqlstore/migrator/server_dialects.h"

namespace lumeris::migrator {
namespace {

constexpr int DuplicateEntry = 1062;
constexpr int LockDeadlock = 1213;

// An error that holds no MySQL server error, such as one raised on the client side, matches no
// number and gives false.
bool HasNumber(const Error& error, int number) {
  const auto* failure = error.As<sql::mysql::ServerError>();
  return failure != nullptr && failure->Number == number;
}

// Maps the portable word to MySQL's and keeps the lengths where the target takes them. BigSerial
// without a length becomes BIGINT(20), and NVarchar(190) becomes VARCHAR(190). Serial has to turn
// into INT because SERIAL in MySQL is shorthand for an unsigned BIGINT with further attributes.
std::string TypeWithoutCharset(const ColumnType& type) {
  if (type.Is(Bool)) {
    return "TINYINT(1)";
  }
  if (type.Is(TimestampZ)) {
    return "CHAR(64)";
  }
  if (IsOneOf(type, {BigInt, BigSerial})) {
    return type.Length > 0 || type.Length2 > 0 ? WithLengths(BigInt, type) : "BIGINT(20)";
  }
  if (type.Is(Serial)) {
    return WithLengths(Int, type);
  }
  if (type.Is(Bytea)) {
    return WithLengths(Blob, type);
  }
  return WithLengths(type.Is(NVarchar) ? Varchar : type, type);
}

class MySQLDialect final : public Dialect {
 public:
  explicit MySQLDialect(std::string dataSource) : dataSource(std::move(dataSource)) {}

  std::string_view DriverName() const override { return MySQL; }

  bool IsUniqueConstraintViolation(const Error& error) const override { return HasNumber(error, DuplicateEntry); }

  bool IsDeadlock(const Error& error) const override { return HasNumber(error, LockDeadlock); }

  std::string ErrorMessage(const Error& error) const override {
    const auto* failure = error.As<sql::mysql::ServerError>();
    return failure != nullptr ? failure->Message : "";
  }

  std::string SQLType(const Column& column) const override {
    std::string type = TypeWithoutCharset(column.Type);
    // This tests the portable type, not the mapped text. A TimestampZ column is stored as CHAR(64)
    // but isn't in the list, so it gets no character set clause.
    if (IsOneOf(column.Type, {Char, Varchar, NVarchar, TinyText, Text, MediumText, LongText})) {
      type += " CHARACTER SET utf8mb4 COLLATE utf8mb4_unicode_ci";
    }
    return type;
  }

  std::string AutoIncrStr() const override { return "AUTO_INCREMENT"; }

  bool SupportEngine() const override { return true; }

  std::string RenameColumn(const Table& table, const Column& column, std::string_view newName) const override {
    return text::Format("ALTER TABLE %s CHANGE %s %s %s", Quote(table.Name), Quote(column.Name), Quote(newName),
                        SQLType(column));
  }

  // MySQL index names are unique only within their table, so the statement has to name the table
  // too.
  std::string DropIndexSQL(std::string_view tableName, const Index& index) const override {
    return text::Format("DROP INDEX %s ON %s", Quote(index.XName(tableName)), Quote(tableName));
  }

  std::string UpdateTableSQL(std::string_view tableName, const std::vector<Column>& columns) const override {
    // The table default affects only columns added later; existing ones keep their character set
    // until a MODIFY restates it. As the default comes first, the statement is complete even when
    // no columns are passed.
    Names changes{"DEFAULT CHARACTER SET utf8mb4 COLLATE utf8mb4_unicode_ci"};
    for (const Column& column : columns) {
      changes.push_back("MODIFY " + ColStringNoPk(column));
    }
    return text::Format("ALTER TABLE %s %s;", Quote(tableName), text::Join(changes, ", "));
  }

  CheckQuery IndexCheckSQL(std::string_view tableName, std::string_view indexName) const override {
    return {
        "SELECT 1 FROM `INFORMATION_SCHEMA`.`STATISTICS` "
        "WHERE `TABLE_SCHEMA` = DATABASE() AND `TABLE_NAME`=? AND `INDEX_NAME`=?",
        {tableName, indexName}};
  }

  CheckQuery TableCheckSQL(std::string_view tableName) const override {
    return {"SELECT 1 FROM `INFORMATION_SCHEMA`.`TABLES` WHERE `TABLE_SCHEMA` = DATABASE() AND `TABLE_NAME`=?",
            {tableName}};
  }

  CheckQuery ColumnCheckSQL(std::string_view tableName, std::string_view columnName) const override {
    return {
        "SELECT 1 FROM `INFORMATION_SCHEMA`.`COLUMNS` "
        "WHERE `TABLE_SCHEMA` = DATABASE() AND `TABLE_NAME`=? AND `COLUMN_NAME`=?",
        {tableName, columnName}};
  }

  // GET_LOCK waits up to the timeout and returns 1 on success, 0 when time runs out and NULL on an
  // error, so only 1 passes. Such names are shared by the whole server, which is why the name is
  // derived from the database.
  Result<> Lock(const LockCfg& cfg) const override {
    const std::string name = TRY(LockName());
    return RequireTrue(cfg.Session, "SELECT GET_LOCK(?, ?)", {name, cfg.Timeout}, ErrLockNotObtained);
  }

  // RELEASE_LOCK returns 1 only to the session that holds the lock; 0 and NULL both end in
  // ErrLockNotReleased.
  Result<> Unlock(const LockCfg& cfg) const override {
    const std::string name = TRY(LockName());
    return RequireTrue(cfg.Session, "SELECT RELEASE_LOCK(?)", {name}, ErrLockNotReleased);
  }

 private:
  // The key columns go unused because MySQL reacts to a clash on any unique key. VALUES(x) is the
  // value the insert would have written, so a clash overwrites the listed columns with the new
  // row's data.
  std::string OnConflictSQL(const Names&, const Names& columns) const override {
    Names updates;
    for (const std::string& column : columns) {
      updates.push_back(text::Format("%s=VALUES(%s)", Quote(column), Quote(column)));
    }
    return "ON DUPLICATE KEY UPDATE " + text::Join(updates, ", ");
  }

  Result<std::string> LockName() const {
    const auto parsed = sql::mysql::ParseDataSource(dataSource);
    if (!parsed) {
      return errors::Format("failed to generate lock name: %w", parsed.Err());
    }
    return LockID(parsed->Database);
  }

  const std::string dataSource;
};

}  // namespace

std::unique_ptr<Dialect> NewMysqlDialect(std::string dataSource) {
  return std::make_unique<MySQLDialect>(std::move(dataSource));
}

}  // namespace lumeris::migrator
