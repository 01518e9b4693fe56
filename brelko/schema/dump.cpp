/*
 * Writes table definitions and rows as an SQL script, in the engine's own dialect or another. The
 * Engine methods all end in DumpTables, which writes a header and passes each table to a Dumper.
 * The Dumper reads rows through the source engine and renders names and values through the target
 * dialect. Each statement goes out as soon as it is built, so a failure leaves the earlier part
 * already written.
 */
#include "base/os/file.h"
#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "brelko/engine.h"
#include "brelko/registry.h"

namespace lumeris::brelko {
namespace {

constexpr std::string_view DumpVersion = "0.8.0.1015";

/// A dump holds every row, secrets among them.
constexpr unsigned DumpFilePermissions = 0600;

bool IsDecimalNumber(std::string_view written) {
  // The character test rejects words such as inf and nan; the parse rejects misplaced signs such
  // as 1-2.
  return written.find_first_not_of("0123456789+-.eE") == std::string_view::npos && text::ParseFloat(written).Ok();
}

/// Writes tables of an engine's database in the words of a target dialect.
class Dumper {
 public:
  // Keeps references only, so the engine, the dialect and the writer must outlive the dumper.
  Dumper(const Engine& engine, const Dialect& target, io::Writer& out) : engine(engine), target(target), out(out) {}

  Result<> Write(const Table& table) const {
    TRY(out.Write(target.CreateTableSql(withoutSequenceDefault(table), "", table.StoreEngine, "") + ";\n"));
    for (const auto& [name, index] : table.Indexes) {
      TRY(out.Write(target.CreateIndexSql(table.Name, index) + ";\n"));
    }
    TRY(writeRows(table));
    if (target.DBType() == dbtype::Postgres && !table.AutoIncrement.empty()) {
      // PostgreSQL names a serial column's sequence table_column_seq. setval reads its text
      // argument as an identifier, so any quotes around the name have to stand inside the text
      // literal.
      const std::string sequence = postgresName(text::Concat(table.Name, "_", table.AutoIncrement, "_seq"));
      // Rows are inserted with explicit keys, which does not advance the sequence. With keys 1 to
      // 3 it is set to 4, and false makes 4 itself the next value. In an empty table MAX is NULL,
      // and COALESCE gives 1.
      return out.Write(text::Format("SELECT setval(%s, COALESCE((SELECT MAX(%s) + 1 FROM %s), 1), false);\n",
                                    target.FormatText(sequence), postgresName(table.AutoIncrement),
                                    target.Quote(table.Name)));
    }
    return {};
  }

 private:
  /// PostgreSQL lists nextval(...) as the default of a serial column, and refuses it beside the serial type.
  static Table withoutSequenceDefault(Table table) {
    if (Column* key = table.GetColumn(table.AutoIncrement)) {
      key->Default.clear();
    }
    return table;
  }

  /// In quotes where PostgreSQL would otherwise read another name.
  std::string postgresName(const std::string& name) const {
    // PostgreSQL folds unquoted names to lower case, so a capital letter already calls for quotes.
    // The name id stays bare even if the dialect lists it as reserved.
    const bool plain = name.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789_.") == std::string::npos;
    return plain && (name == "id" || !target.IsReserved(text::AsciiUpper(name))) ? name : target.Quote(name);
  }

  Result<> writeRows(const Table& table) const {
    // The source's quoting and schema apply to the SELECT, the target's quoting to the INSERT.
    // Both list the columns in the same order, which lets values be matched by position.
    const std::string select = text::Concat("SELECT ", engine.Dialect().QuoteAll(table.ColumnsSeq(), ", "), " FROM ",
                                            engine.Quote(engine.TableName(table.Name, /*includeSchema=*/true)));
    const std::string insert = text::Concat("INSERT INTO ", target.Quote(table.Name), " (",
                                            target.QuoteAll(table.ColumnsSeq(), ", "), ") VALUES (");
    sql::Rows rows = TRY(engine.DB().Query(engine.DefaultContext(), select));
    // Values are paired with columns by index below, so a differing count would put them under the
    // wrong column or read past the end.
    if (rows.Columns().size() != table.Columns().size()) {
      return errors::New("unknow column error");
    }
    while (TRY(rows.Next())) {
      std::string statement = insert;
      for (size_t i = 0; i < table.Columns().size(); ++i) {
        statement += i > 0 ? ", " : "";
        statement += literal(table.Columns()[i], rows[i]);
      }
      TRY(out.Write(statement + ");\n"));
    }
    return {};
  }

  /// Only numbers and truth values go unquoted: SQLite keeps any text in a column of any type.
  std::string literal(const Column& column, const sql::Value& value) const {
    const SQLType& type = column.SQLType;
    if (value.IsNull()) {
      return "NULL";
    }
    if (value.Kind() == sql::Kind::Time) {
      return target.FormatText(timeText(column, value));
    }
    const std::string written = value.String();
    // Comes before the number test, so that 007 in a text column stays '007'.
    if (type.IsText() || type.IsTime()) {
      return target.FormatText(written);
    }
    if (type.Is("BOOL") || value.Kind() == sql::Kind::Bool) {
      return truthLiteral(value);
    }
    const bool isNumber = value.Kind() == sql::Kind::Int || value.Kind() == sql::Kind::Float;
    // The value is checked as well as the type: an INTEGER column in SQLite may hold '1); DROP
    // TABLE b; --', which fails here and is quoted below. In an untyped column the integer -5 goes
    // bare, while the text 007 is quoted.
    if ((isNumber || type.IsNumeric()) && IsDecimalNumber(written)) {
      return written;
    }
    return value.Kind() == sql::Kind::Bytes ? target.FormatBytes(written) : target.FormatText(written);
  }

  std::string truthLiteral(const sql::Value& value) const {
    // Integers are true above zero, so 2 is true and -1 false. Other values that do not convert
    // are true unless their text is empty or starts with 0.
    const bool truth = value.Kind() == sql::Kind::Int
                           ? value.Int() > 0
                           : value.ToBool().Or(!value.Text().empty() && value.Text().front() != '0');
    if (target.DBType() == dbtype::MSSQL || target.DBType() == dbtype::Oracle) {
      return truth ? "1" : "0";
    }
    return std::string(text::FormatBool(truth));
  }

  std::string timeText(const Column& column, const sql::Value& value) const {
    const Zone& zone = engine.ZoneOf(column);
    if (column.SQLType.Is("TIMESTAMPZ")) {
      return MUST(value.ToTime(zone)).Format("%Y-%m-%d %H:%M:%S%f%K");
    }
    // A zoneless value is written as it stands, because moving it into a zone would shift its
    // clock reading.
    const Time shown = value.IsZoneless() ? value.Instant() : value.Instant().In(zone);
    return shown.Format(column.SQLType.Is("TIME") ? "%H:%M:%S%f" : "%Y-%m-%d %H:%M:%S%f");
  }

  const Engine& engine;
  const Dialect& target;
  io::Writer& out;
};

/// A dialect that only writes texts, with the connection's settings such as its character set.
Result<std::unique_ptr<Dialect>> TextDialect(std::string_view dbType, Uri uri) {
  std::unique_ptr<Dialect> dialect = QueryDialect(dbType);
  if (!dialect) {
    return errors::New("Unsupported database type");
  }
  // The URI comes from the source engine and still names its type, so the target's type must be
  // set before Init.
  uri.DbType = text::AsciiLower(dbType);
  dialect->Init(nullptr, std::move(uri), "", "");
  return dialect;
}

}  // namespace

Result<> Engine::DumpTables(const std::vector<brelko::Table>& descriptions, io::Writer& out,
                            std::string_view target) const {
  std::unique_ptr<brelko::Dialect> foreign;
  if (!target.empty()) {
    foreign = TRY(TextDialect(target, dialect->URI()));
  }
  // Refers into foreign when there is one, which therefore has to live until the last table is
  // written.
  const brelko::Dialect& targetDialect = foreign ? *foreign : *dialect;
  TRY(out.Write(text::Format("/*Generated by brelko v%s %s, from %s to %s*/\n\n", DumpVersion,
                             clock->Now().In(*tzLocation).Format(layouts::DateTime), DBType(),
                             text::AsciiUpper(targetDialect.DBType()))));
  const Dumper dumper(*this, targetDialect, out);
  for (const brelko::Table& table : descriptions) {
    // Puts a blank line between tables. With no descriptions the body never runs, so front() is
    // not called on an empty vector.
    if (&table != &descriptions.front()) {
      TRY(out.Write("\n"));
    }
    TRY(dumper.Write(table));
  }
  return {};
}

Result<> Engine::DumpAll(io::Writer& out, std::string_view target) const {
  return DumpTables(TRY(DBMetas()), out, target);
}

Result<> Engine::DumpTablesToFile(const std::vector<brelko::Table>& descriptions, std::string_view path,
                                  std::string_view target) const {
  os::File file = TRY(os::File::Create(path, DumpFilePermissions));
  TRY(DumpTables(descriptions, file, target));
  // Returning the result of Close reports a failure that shows only when the file is closed.
  return file.Close();
}

Result<> Engine::DumpAllToFile(std::string_view path, std::string_view target) const {
  // DBMetas runs before the call, so if the schema cannot be read no file is created.
  return DumpTablesToFile(TRY(DBMetas()), path, target);
}

}  // namespace lumeris::brelko
