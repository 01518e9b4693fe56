/*
 * Words schema changes and checks for Postgres, recognises server errors by their code, keeps id
 * sequences in step with inserted rows and takes an advisory lock. Auto-increment is expressed by
 * the column type, so SQLType, AutoIncrStr and WithImpliedFlags have to agree on it. Lock and
 * Unlock both go through LockKey and NameToLock to reach the same key, and must run on the same
 * session. Callers get the class through NewPostgresDialect.
 */
#include <utility>

#include "base/sql/postgres/postgres.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "brelko/session.h"
#include "pkg/services/sqlstore/migrator/server_dialects.h"

namespace lumeris::migrator {
namespace {

constexpr std::string_view UniqueViolation = "23505";
constexpr std::string_view DeadlockDetected = "40P01";

// Codes are compared as text because they may contain letters, as in "40P01". An error that holds
// no Postgres server error gives false.
bool HasCode(const Error& error, std::string_view code) {
  const auto* failure = error.As<sql::postgres::ServerError>();
  return failure != nullptr && failure->Code == code;
}

/// Only the first word of the name counts: instances that are already running lock on that.
Result<std::string> NameToLock(std::string_view dataSource) {
  const std::string name = TRY(sql::postgres::DatabaseName(dataSource));
  const auto inWord = [](char letter) { return letter == '_' || text::IsAsciiAlphanumeric(letter); };
  // Leading characters outside the word are skipped, and the word ends at the next one:
  // "main_db-test" and "-main_db" both give "main_db". Databases whose names share the first word
  // therefore share a lock. A name without a letter, digit or underscore is an error.
  const auto first = std::ranges::find_if(name, inWord);
  if (first == name.end()) {
    return errors::Format("failed to get database name");
  }
  return std::string(first, std::find_if_not(first, name.end(), inWord));
}

class PostgresDialect final : public Dialect {
 public:
  explicit PostgresDialect(std::string dataSource) : dataSource(std::move(dataSource)) {}

  std::string_view DriverName() const override { return Postgres; }

  std::string Quote(std::string_view name) const override { return text::Format(R"("%s")", name); }

  std::string BooleanStr(bool value) const override { return value ? "true" : "false"; }

  std::string LikeStr() const override { return "ILIKE"; }

  // Postgres sorts nulls as larger than any value, while MySQL and SQLite sort them as smallest;
  // the suffix gives Postgres the same order as those. "name desc " counts as descending because
  // blanks and case are ignored. The space in " DESC" keeps a column called "xdesc" from matching.
  std::string OrderBy(std::string_view order) const override {
    const bool descending = text::AsciiUpper(text::TrimSpace(order)).ends_with(" DESC");
    return text::Format("%s NULLS %s", order, descending ? "LAST" : "FIRST");
  }

  bool IsUniqueConstraintViolation(const Error& error) const override { return HasCode(error, UniqueViolation); }

  bool IsDeadlock(const Error& error) const override { return HasCode(error, DeadlockDetected); }

  std::string ErrorMessage(const Error& error) const override {
    const auto* failure = error.As<sql::postgres::ServerError>();
    return failure != nullptr ? failure->Message : "";
  }

  std::string SQLType(const Column& column) const override {
    const ColumnType& type = column.Type;
    if (type.Is(TinyInt)) {
      return "SMALLINT";
    }
    // Must precede the general auto-increment case below, which would otherwise not see these
    // words but would be the only source of SERIAL. Plain integers lose their lengths here, since
    // INTEGER takes none in Postgres.
    if (IsOneOf(type, {MediumInt, Int, Integer})) {
      return column.IsAutoIncrement ? "SERIAL" : "INTEGER";
    }
    if (IsOneOf(type, {Binary, VarBinary, TinyBlob, Blob, MediumBlob, LongBlob})) {
      return "BYTEA";
    }
    if (type.Is(TimestampZ)) {
      return "timestamp with time zone";
    }
    if (type.Is(Double)) {
      return "DOUBLE PRECISION";
    }
    if (type.Is(DateTime)) {
      return WithLengths(Timestamp, type);
    }
    if (type.Is(Float)) {
      return WithLengths(Real, type);
    }
    if (IsOneOf(type, {TinyText, MediumText, LongText})) {
      return WithLengths(Text, type);
    }
    if (type.Is(NVarchar)) {
      return WithLengths(Varchar, type);
    }
    // An auto-increment BigInt, which IdColumn makes by default, gets here and becomes SERIAL.
    // Serial and BigSerial already bring a sequence with them and keep their own words, as does
    // Uuid, which has no sequence.
    if (column.IsAutoIncrement && !IsOneOf(type, {Serial, BigSerial, Uuid})) {
      return "SERIAL";
    }
    return WithLengths(type, type);
  }

  // Empty because SERIAL in the column type already attaches the sequence.
  std::string AutoIncrStr() const override { return ""; }

  // Postgres refuses a number as the default of a boolean column, so the "0" of the schema becomes
  // FALSE. Any other text on a Bool column becomes TRUE.
  std::string Default(const Column& column) const override {
    if (column.Type.Is(Bool)) {
      return column.Default == "0" ? "FALSE" : "TRUE";
    }
    return column.Default;
  }

  // Index names are unique within a schema here, so the statement names no table; the table name
  // only helps to form the index name.
  std::string DropIndexSQL(std::string_view tableName, const Index& index) const override {
    return text::Format("DROP INDEX %s CASCADE", Quote(index.XName(tableName)));
  }

  std::string UpdateTableSQL(std::string_view tableName, const std::vector<Column>& columns) const override {
    Names changes;
    for (const Column& column : columns) {
      changes.push_back(text::Format("ALTER %s TYPE %s", Quote(column.Name), SQLType(column)));
    }
    return text::Format("ALTER TABLE %s %s;", Quote(tableName), text::Join(changes, ", "));
  }

  CheckQuery IndexCheckSQL(std::string_view tableName, std::string_view indexName) const override {
    // Only the table that statements reach: other schemas may have tables and indexes of the same names.
    return {
        "SELECT 1 FROM pg_index x JOIN pg_class t ON t.oid = x.indrelid JOIN pg_class i ON i.oid = x.indexrelid "
        "WHERE pg_table_is_visible(t.oid) AND t.relname = ? AND i.relname = ?",
        {tableName, indexName}};
  }

  // An insert with an explicit id doesn't advance the sequence, and a later insert would be
  // offered an id already in use. After org 1 is inserted that way, setval makes the next one 2.
  Result<> PostInsertId(std::string_view tableName, brelko::Session& session) const override {
    if (tableName != "org") {
      return {};
    }
    if (auto synced = session.Exec("SELECT setval('org_id_seq', (SELECT max(id) FROM org));"); !synced) {
      return errors::Format("failed to sync primary key for org table: %w", synced.Err());
    }
    return {};
  }

  Result<> PostCopyTableData(std::string_view tableName, const Names& columns,
                             brelko::Session& session) const override {
    if (std::ranges::find(columns, "id") == columns.end()) {
      return {};
    }
    const std::string table = Quote(tableName);
    std::string sequence;
    // The function parses its first argument as an identifier, so the name is passed with its
    // quotes to keep its case. The column name is taken literally.
    TRY(session.SQL("SELECT pg_get_serial_sequence(?, 'id')", table).Get(sequence));
    if (!sequence.empty()) {
      // Without rows max(id) is null, and HAVING then drops the only result row, so setval isn't
      // called. If the highest copied id is 7, the next insert gets 8.
      TRY(session.Exec(text::Format("SELECT setval(?, max(id)) FROM %s HAVING max(id) > 0", table), sequence));
    }
    return {};
  }

  // Returns at once instead of waiting: if another session holds the key, the result is
  // ErrLockNotObtained, and cfg.Timeout plays no part.
  Result<> Lock(const LockCfg& cfg) const override {
    const std::string key = TRY(LockKey());
    return RequireTrue(cfg.Session, "SELECT pg_try_advisory_lock(?)", {key}, ErrLockNotObtained);
  }

  Result<> Unlock(const LockCfg& cfg) const override {
    const std::string key = TRY(LockKey());
    return RequireTrue(cfg.Session, "SELECT pg_advisory_unlock(?)", {key}, ErrLockNotReleased);
  }

 private:
  // Serial types imply a sequence and NOT NULL in Postgres, so the flags are brought into line,
  // even after Null(). The column is taken by value and the caller's descriptor stays as it was.
  Column WithImpliedFlags(Column column) const override {
    if (IsOneOf(column.Type, {Serial, BigSerial})) {
      column.IsAutoIncrement = true;
      column.Nullable = false;
    }
    return column;
  }

  Result<std::string> LockKey() const {
    const auto name = NameToLock(dataSource);
    if (!name) {
      return errors::Format("failed to generate advisory lock key: %w", name.Err());
    }
    return LockID(*name);
  }

  const std::string dataSource;
};

}  // namespace

std::unique_ptr<Dialect> NewPostgresDialect(std::string dataSource) {
  return std::make_unique<PostgresDialect>(std::move(dataSource));
}

}  // namespace lumeris::migrator
