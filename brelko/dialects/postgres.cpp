/*
 * Spells statements for PostgreSQL and reads tables, columns and indexes back from its catalogue.
 * In one direction AdjustedType turns a column's general type into a PostgreSQL one; in the other
 * GetColumns and GetIndexes turn catalogue rows into descriptions, with the help of ReadType and
 * ReadDefault. The schema held in the URI steers nearly all of the catalogue queries: when it is
 * set they are limited to it, and when it is empty most of them follow the server's search path.
 * Init must therefore run before the other methods.
 */
#include <map>

#include "base/text/format.h"
#include "base/text/strings.h"
#include "brelko/dialects/common.h"
#include "brelko/dialects/dialects.h"
#include "brelko/dialects/reserved_words.h"
#include "brelko/registry.h"
#include "brelko/statement/filter.h"

namespace lumeris::brelko::dialects {
namespace {

// Spellings in the map get the library's name and others are only put in upper case, so integer
// becomes INTEGER. A type that is still unknown is an error, and through TRY in GetColumns it
// fails the reading of the whole table.
Result<SQLType> ReadType(const std::string& dataType) {
  static const std::map<std::string_view, std::string> names = {
      {"character varying", "VARCHAR"},
      {"character", "VARCHAR"},
      {"timestamp without time zone", "DATETIME"},
      {"timestamp with time zone", "TIMESTAMPZ"},
      {"double precision", "DOUBLE"},
      {"boolean", "BOOL"},
      {"time without time zone", "TIME"},
      {"oid", "BIGINT"},
  };
  const auto found = names.find(dataType);
  SQLType type{.Name = found != names.end() ? found->second : text::AsciiUpper(dataType)};
  if (!type.IsKnown()) {
    return errors::Format("Unknown colType: %v", dataType);
  }
  return type;
}

/// A default without the cast that the catalogue adds to literals.
std::string ReadDefault(std::string_view listed, const SQLType& type) {
  if (type.IsTime()) {
    return std::string(text::TrimSuffix(listed, "::timestamp without time zone"));
  }
  if (!type.IsText()) {
    return std::string(listed);
  }
  // Only the cast goes and the quotes stay: 'abc'::character varying becomes 'abc'.
  for (const std::string_view cast : {"::character varying", "::text", "::bpchar"}) {
    if (listed.ends_with(cast)) {
      return std::string(text::TrimSuffix(listed, cast));
    }
  }
  // Without one of these casts, a value that opens with a quote is kept and a bare one is wrapped,
  // so abc becomes 'abc'.
  return listed.starts_with('\'') ? std::string(listed) : text::Format("'%s'", listed);
}

class Postgres final : public Dialect {
 public:
  // The default schema is filled in before the base class takes over the URI, because schema()
  // later reads it from there. A schema named in the data source is kept.
  void Init(sql::DB* db, Uri uri, std::string driverName, std::string dataSourceName) override {
    if (uri.Schema.empty()) {
      uri.Schema = DefaultPostgresSchema();
    }
    Dialect::Init(db, std::move(uri), std::move(driverName), std::move(dataSourceName));
  }

  bool IndexOnTable() const override { return false; }
  /// No keyword: the types SERIAL and BIGSERIAL count by themselves.
  std::string_view AutoIncrStr() const override { return ""; }
  bool IsReserved(std::string_view name) const override { return IsPostgresReserved(name); }
  // A dot separates parts, so public.user becomes "public"."user". An empty name gives just the
  // two quote characters, from which the engine learns its quoting pair.
  std::string Quote(std::string_view name) const override { return '"' + text::ReplaceAll(name, ".", "\".\"") + '"'; }
  // PostgreSQL's hex input form for BYTEA: the two bytes AB become '\x4142'.
  std::string FormatBytes(std::string_view bytes) const override { return text::Format("'\\x%x'", bytes); }

  std::span<const Filter* const> Filters() const override {
    // The filters and the array are static because the returned span owns nothing and must stay
    // valid after the call.
    static const IdFilter id;
    static const QuoteFilter quote;
    static const SeqFilter sequence("$", 1);
    static const Filter* const filters[] = {&id, &quote, &sequence};
    return filters;
  }

  // May change the column as well as name its type, so a caller sees the adjusted flags
  // afterwards. The integer cases come before the table of renamings because their result depends
  // on auto-increment: INT gives INTEGER or SERIAL, BIGINT gives BIGINT or BIGSERIAL.
  std::string AdjustedType(Column& column) const override {
    const SQLType& type = column.SQLType;
    if (type.Is("MEDIUMINT", "INT", "INTEGER")) {
      return column.IsAutoIncrement ? "SERIAL" : "INTEGER";
    }
    if (type.Is("BIGINT")) {
      return column.IsAutoIncrement ? "BIGSERIAL" : "BIGINT";
    }
    if (type.Is("SERIAL", "BIGSERIAL")) {
      // PostgreSQL makes a serial column NOT NULL and fills it from a sequence, so the description
      // is brought into line with that.
      column.IsAutoIncrement = true;
      column.Nullable = false;
      return type.Name + LengthSuffix(column);
    }
    if (type.Is("BINARY", "VARBINARY", "BLOB", "TINYBLOB", "MEDIUMBLOB", "LONGBLOB")) {
      return "BYTEA";
    }

    struct Renaming {
      std::string_view from;
      std::string_view to;
      // False leaves out the column's length. SMALLINT, BOOLEAN, UUID and DOUBLE PRECISION accept
      // none, and a suffix after "timestamp with time zone" would stand in the wrong place.
      bool takesLength;
    };
    static constexpr Renaming renamings[] = {
        {"TINYINT", "SMALLINT", false},
        {"BIT", "BOOLEAN", false},
        {"DATETIME", "TIMESTAMP", true},
        {"TIMESTAMPZ", "timestamp with time zone", false},
        {"FLOAT", "REAL", true},
        {"TINYTEXT", "TEXT", true},
        {"MEDIUMTEXT", "TEXT", true},
        {"LONGTEXT", "TEXT", true},
        {"NVARCHAR", "VARCHAR", true},
        {"UUID", "UUID", false},
        {"DOUBLE", "DOUBLE PRECISION", false},
    };
    for (const Renaming& renaming : renamings) {
      if (type.Is(renaming.from)) {
        return std::string(renaming.to) + (renaming.takesLength ? LengthSuffix(column) : "");
      }
    }
    // Reached only by types that matched nothing above, such as an auto-increment SMALLINT.
    if (column.IsAutoIncrement) {
      return "SERIAL";
    }
    return text::AsciiEqualFold(type.Name, "bool") ? type.Name : type.Name + LengthSuffix(column);
  }

  // A name with a dot is taken to carry its schema already; a bare one gets the connection's, so
  // users becomes "public"."users" under the schema public. Only the type is altered, not the
  // default or nullability.
  std::string ModifyColumnSql(std::string_view tableName, const Column& column) const override {
    // Quoted, because tables and columns named user, order or Title are created quoted too.
    const std::string table = tableName.contains('.') ? std::string(tableName) : inSchema(tableName);
    return text::Format("alter table %s ALTER COLUMN %s TYPE %s", Quote(table), Quote(column.Name), SqlType(column));
  }

  std::string DropIndexSql(std::string_view tableName, const Index& index) const override {
    // A PostgreSQL index lives in a schema and not under its table, so the schema, not the table,
    // qualifies its name.
    return "DROP INDEX " + Quote(inSchema(index.NameInDatabase(tableName)));
  }

  // In pg_class, relkind r is an ordinary table and p a partitioned one.
  CatalogQuery TableCheckSql(std::string_view tableName) const override {
    if (schema().empty()) {
      // Only the table that the search path finds by its bare name.
      return {"SELECT relname FROM pg_class WHERE relkind IN ('r', 'p') AND relname = ? AND pg_table_is_visible(oid)",
              {tableName}};
    }
    return {"SELECT tablename FROM pg_tables WHERE schemaname = ? AND tablename = ?", {schema(), tableName}};
  }

  CatalogQuery IndexCheckSql(std::string_view tableName, std::string_view indexName) const override {
    if (schema().empty()) {
      return {"SELECT indexname FROM pg_indexes WHERE tablename = ? AND indexname = ?", {tableName, indexName}};
    }
    return {"SELECT indexname FROM pg_indexes WHERE schemaname = ? AND tablename = ? AND indexname = ?",
            {schema(), tableName, indexName}};
  }

  Result<bool> IsColumnExist(const Context& ctx, std::string_view tableName,
                             std::string_view columnName) const override {
    // These queries number their placeholders themselves, unlike the two check queries above,
    // which use question marks. The arguments must stand in the order of the numbers, schema
    // first; aboutTable has the table first.
    const std::string select = "SELECT column_name FROM INFORMATION_SCHEMA.COLUMNS WHERE ";
    if (schema().empty()) {
      return HasRecords(ctx, {select + "table_name = $1 AND column_name = $2", {tableName, columnName}});
    }
    return HasRecords(ctx, {select + "table_schema = $1 AND table_name = $2 AND column_name = $3",
                            {schema(), tableName, columnName}});
  }

  Result<std::vector<Table>> GetTables(const Context& ctx) const override {
    if (schema().empty()) {
      // Only tables that later statements find by their bare names, and none of the server's own.
      return ReadTableNames(ctx, {"SELECT c.relname FROM pg_class c JOIN pg_namespace n ON n.oid = c.relnamespace"
                                  " WHERE c.relkind IN ('r', 'p') AND pg_table_is_visible(c.oid)"
                                  " AND n.nspname NOT IN ('pg_catalog', 'information_schema')",
                                  {}});
    }
    return ReadTableNames(ctx, {"SELECT tablename FROM pg_tables WHERE schemaname = $1", {schema()}});
  }

  Result<std::vector<Column>> GetColumns(const Context& ctx, std::string_view tableName) const override {
    // The rows below are read by position, from 0 for the name to 5 for the primary key, so a
    // change to the select list must be carried through the loop. EXISTS keeps one row for each
    // column, where a join with the constraints could repeat it. A table that is not found gives
    // an empty list, not an error.
    CatalogQuery query = aboutTable(
        "SELECT s.column_name, s.column_default, s.is_nullable, s.data_type, s.character_maximum_length,"
        " EXISTS (SELECT 1 FROM pg_constraint p"
        " WHERE p.conrelid = c.oid AND p.contype = 'p' AND s.ordinal_position = ANY (p.conkey))"
        " FROM pg_class c JOIN pg_namespace n ON n.oid = c.relnamespace"
        " JOIN INFORMATION_SCHEMA.COLUMNS s ON s.table_schema = n.nspname AND s.table_name = c.relname",
        tableName);
    // Can simply be appended, because aboutTable ends its text inside the WHERE clause.
    query.SQL += " ORDER BY s.ordinal_position";
    const auto rows = TRY(ReadCatalog(ctx, query));
    std::vector<Column> columns;
    for (const CatalogRow& row : rows) {
      Column& column = columns.emplace_back();
      column.Name = text::Trim(row[0], "\" ");
      column.Nullable = row[2] == "YES";
      // Must come before the default is read, since ReadDefault decides by the type which cast to
      // remove.
      column.SQLType = TRY(ReadType(row[3]));
      // The catalogue has NULL here for types without a character length.
      if (!row.IsNull(4)) {
        column.Length = TRY(ParseLength(row[4]));
      }
      column.IsPrimaryKey = row[5] == "true";
      if (!row.IsNull(1)) {
        column.Default = ReadDefault(row[1], column.SQLType);
        column.DefaultIsEmpty = false;
        // A serial column shows in the catalogue as an integer with a default like
        // nextval('users_id_seq'::regclass), so the default is what reveals it.
        column.IsAutoIncrement = row[1].starts_with("nextval(");
      }
    }
    return columns;
  }

  Result<IndexMap> GetIndexes(const Context& ctx, std::string_view tableName) const override {
    CatalogQuery query = aboutTable(
        "SELECT i.relname, pg_get_indexdef(i.oid) FROM pg_class c JOIN pg_namespace n ON n.oid = c.relnamespace"
        " JOIN pg_index x ON x.indrelid = c.oid JOIN pg_class i ON i.oid = x.indexrelid",
        tableName);
    // The index behind the primary key is left out, as GetColumns already reports the key on its
    // columns.
    query.SQL += " AND NOT x.indisprimary";
    const auto rows = TRY(ReadCatalog(ctx, query));
    IndexMap indexes;
    for (const CatalogRow& row : rows) {
      // The definition reads like CREATE UNIQUE INDEX name ON public.users USING btree (email):
      // its start tells the kind and its list gives the columns.
      const std::string definition = row[1];
      const IndexType type = definition.starts_with("CREATE UNIQUE INDEX") ? IndexType::Unique : IndexType::Index;
      Index index = IndexFromCatalog(row[0], tableName, type);
      index.Cols = ListedColumns(definition);
      indexes[index.Name] = index;
    }
    return indexes;
  }

 private:
  const std::string& schema() const { return URI().Schema; }

  // The result is not quoted; callers pass it through Quote, which splits it at the dot.
  std::string inSchema(std::string_view name) const {
    return schema().empty() ? std::string(name) : text::Format("%s.%s", schema(), name);
  }

  /// Limits a query over pg_class c and pg_namespace n to one table: the schema's, or without a
  /// schema the one that the search path finds.
  CatalogQuery aboutTable(const std::string& select, std::string_view tableName) const {
    const std::string named = select + " WHERE c.relkind = 'r' AND c.relname = $1";
    if (schema().empty()) {
      return {named + " AND pg_table_is_visible(c.oid)", {tableName}};
    }
    return {named + " AND n.nspname = $2", {tableName, schema()}};
  }
};

}  // namespace

std::unique_ptr<Dialect> NewPostgres() {
  return std::make_unique<Postgres>();
}

}  // namespace lumeris::brelko::dialects
