/*
 * Writes beans, lists and maps as INSERT statements and returns the number of rows written.
 * InsertAny picks the path by the kind of the value: one bean, one map, a single statement for a
 * list, or one statement per element. The generators build the text and its arguments side by
 * side, so columns and values must stay in the same order. After a successful write the cache is
 * cleared, and for beans the values are written back and the after step runs. When a later row of
 * a sequence fails, the error carries the count of rows that were already written.
 */
#include <algorithm>

#include "base/text/strings.h"
#include "brelko/beans/bean_access.h"
#include "brelko/beans/bean_write.h"
#include "brelko/beans/convert.h"
#include "brelko/engine.h"
#include "brelko/error.h"
#include "brelko/session/session_cache.h"
#include "brelko/statement/statement_sql.h"

namespace lumeris::brelko {
namespace {

using builder::Fragment;
using records::Kind;
using records::Ref;

// An auto-increment column is left out while the bean's field holds no id, so that the database
// assigns one; an id that is already set is inserted like any other value.
bool IsInserted(const Statement& statement, const Column& column, Ref bean) {
  if (column.MapType == MapType::OnlyFromDB || column.IsDeleted || statement.Excludes(column)) {
    return false;
  }
  return !column.IsAutoIncrement || !IsUnassignedId(column.Field.In(records::ConstRef(bean)));
}

bool IsExpression(const ComputedColumn& computed) {
  return computed.Op == ComputedColumn::Operator::Assign;
}

/// The dialect's filters turn backticks into its own quotes.
std::string InBackticks(std::string_view name) {
  // Each side is quoted only if its backtick is missing, so a name that comes with both is not
  // quoted twice.
  return text::Concat(name.starts_with('`') ? "" : "`", name, name.ends_with('`') ? "" : "`");
}

/// A value in a select list. There no database can tell that a placeholder is a boolean.
void AppendSelected(Fragment& out, sql::Value value, std::string_view database) {
  if (value.Kind() != sql::Kind::Bool) {
    out.AppendValue(std::move(value));
  } else if (database == dbtype::MSSQL) {
    out.Text += value.Bool() ? "1" : "0";
  } else {
    out.Text += value.Bool() ? "true" : "false";
  }
}

/// One row to insert; the statement's expressions follow its columns.
struct InsertedRow {
  std::vector<std::string> Names;
  sql::Values Values;
  /// Between the placeholders of a VALUES list.
  std::string_view Separator;
  /// SQL Server's way to return the id.
  std::string Output;
};

/// With a condition on the statement, this writes the row once for each row of the table that matches.
Result<Fragment> GenInsertSQL(const Statement& statement, InsertedRow row) {
  // For columns a and b the text is INSERT INTO t (a,b) VALUES (?, ?); with a condition it becomes
  // INSERT INTO t (a,b) SELECT ?,? FROM t WHERE and the condition, with the names quoted in both.
  const Engine& engine = *statement.Engine;
  const bool conditional = statement.Cond.IsValid();
  const std::string_view separator = conditional ? "," : row.Separator;
  Fragment values;
  for (sql::Value& value : row.Values) {
    values.Text += values.Text.empty() ? "" : separator;
    if (conditional) {
      AppendSelected(values, std::move(value), engine.DBType());
    } else {
      values.AppendValue(std::move(value));
    }
  }
  // The first expression needs a separator only if a value precedes it; after that the exchange
  // leaves a plain comma. With no values and two expressions the glue is thus empty, then a comma.
  std::string_view glue = values.Text.empty() ? "" : separator;
  for (const ComputedColumn& computed : statement.Computed) {
    if (IsExpression(computed)) {
      row.Names.push_back(computed.Name);
      values.Text += std::exchange(glue, ",");
      values.Append(computed.Operand);
    }
  }

  const std::string table = engine.Quote(statement.TableName());
  Fragment out{"INSERT INTO " + table, {}};
  // Without a column there is no list to write, and databases differ in how they spell a row of
  // defaults. The Output clause has to stand before DEFAULT VALUES.
  if (row.Names.empty()) {
    out.Text += engine.DBType() == dbtype::MySQL ? " VALUES ()" : row.Output + " DEFAULT VALUES";
    return out;
  }
  out.Text += text::Concat(" (", text::Join(row.Names, ",", InBackticks), ")", row.Output);
  out.Text += conditional ? " SELECT " : " VALUES (";
  out.Append(values);
  out.Text += conditional ? " FROM " + table : ")";
  TRY(AppendCond(out, " WHERE ", statement.Cond));
  return out;
}

// SQL Server wants its clause for the id between the column names and VALUES, so it travels in the
// row, while PostgreSQL's RETURNING is appended to the finished text. RunInsert depends on both,
// as it reads the id from the returned row.
Result<Fragment> GenBeanInsertSQL(const Statement& statement, const std::vector<const Column*>& columns,
                                  sql::Values values) {
  const Engine& engine = *statement.Engine;
  const std::string& id = statement.RefTable->AutoIncrement;
  InsertedRow row{.Values = std::move(values), .Separator = ", "};
  for (const Column* column : columns) {
    row.Names.push_back(column->Name);
  }
  if (!id.empty() && engine.DBType() == dbtype::MSSQL) {
    row.Output = " OUTPUT Inserted." + id;
  }
  Fragment out = TRY(GenInsertSQL(statement, std::move(row)));
  if (!id.empty() && engine.DBType() == dbtype::Postgres) {
    out.Text += " RETURNING " + engine.Quote(id);
  }
  return out;
}

/// The filtered text of a bean's INSERT, which stays valid until the session's next; `values` become its arguments.
/// A run of beans with the same columns shares one text.
Result<std::string_view> BeanInsertText(Operation& operation, std::vector<const Column*> columns, sql::Values& values) {
  const Statement& statement = operation.Statement;
  InsertMemo& memo = operation.State().LastInsert;
  // Conditions and computed columns put text and arguments of their own into the statement, which
  // the memo's keys do not cover. Such a text is stored with a null table, so that it does not
  // match a later bean.
  const bool reusable = !statement.Cond.IsValid() && statement.Computed.empty();
  if (!reusable || memo.Table != statement.RefTable || memo.Columns != columns ||
      memo.TableName != statement.TableName()) {
    Fragment insert = TRY(GenBeanInsertSQL(statement, columns, std::move(values)));
    // Computed operands and the condition can add arguments, so the generated list replaces the
    // bound values. When the memo matches, the values already are the complete arguments, in
    // column order.
    values = std::move(insert.Args);
    memo = {reusable ? statement.RefTable : nullptr, statement.TableName(), std::move(columns),
            operation.Filter(std::move(insert.Text))};
  }
  return std::string_view(memo.Text);
}

/// The outcome of an insert, with the rows that were written before it counted in.
Result<int64_t> AddRows(int64_t earlier, const Result<int64_t>& outcome) {
  // With 2 rows written earlier and a plain failure now, the caller gets a PartialInsert of 2
  // around the error. With none written earlier the error passes through unchanged, so a count it
  // already carries is kept and not wrapped again.
  const int64_t rows = earlier + RowsInserted(outcome);
  if (outcome.Ok()) {
    return rows;
  }
  return earlier == 0 ? outcome.Err() : errors::Of(PartialInsert{rows, outcome.Err()});
}

/// The outcome of an INSERT that ran. `Id` is 0 where there is none.
struct Inserted {
  int64_t Count = 0;
  // A Result of its own, so that an id that cannot be read does not hide that the row was written.
  Result<int64_t> Id = 0;
};

Result<int64_t> IdIn(const std::optional<Operation::Row>& row, std::string_view ifNone) {
  if (!row || row->Values.empty()) {
    return errors::New(std::string(ifNone));
  }
  return row->Values.front().ToInt();
}

/// Oracle has no autoincrement: by convention a trigger draws the ids from the sequence SEQ_<table>.
Result<int64_t> LastOracleId(Operation& operation) {
  // In Oracle, currval is the number this database session last drew from the sequence, so it can
  // be asked for only after the INSERT has fired the trigger.
  const std::string query = "SELECT SEQ_" + text::AsciiUpper(operation.Statement.TableName()) + ".currval FROM DUAL";
  return IdIn(TRY(operation.WriteReturningRow(query, {})), "insert no error but not returned id");
}

Result<Inserted> RunInsert(Operation& operation, std::string_view text, sql::Values args) {
  const std::string_view database = operation.GetEngine().DBType();
  const bool hasId = !operation.Statement.RefTable->AutoIncrement.empty();
  // Here the INSERT itself returns the id as a row, so it has to run as a query; the other
  // databases report the id after a plain execution.
  if (hasId && (database == dbtype::Postgres || database == dbtype::MSSQL)) {
    const auto row = TRY(operation.WriteReturningRow(text, std::move(args)));
    return Inserted{row ? 1 : 0, IdIn(row, "insert successfully but not returned id")};
  }
  const sql::ExecResult result = TRY(operation.ExecFiltered(text, std::move(args)));
  if (!hasId || result.RowsAffected == 0) {
    // The driver would return the id of some earlier insert.
    return Inserted{result.RowsAffected};
  }
  return Inserted{result.RowsAffected,
                  database == dbtype::Oracle ? LastOracleId(operation) : result.LastInsertId.value_or(0)};
}

// An id of 0 or less means there is none, and returning early also keeps tables without an
// auto-increment column away from the AutoIncrColumn call. A field that is not an integer is left
// alone without an error.
Result<> WriteIdBack(const Table& table, Ref bean, const Result<int64_t>& newId) {
  const int64_t id = TRY(newId);
  if (id <= 0) {
    return {};
  }
  const Ref field = table.AutoIncrColumn()->Field.In(bean);
  return IsInteger(WithoutOptional(*field.type)) ? Int64ToIntValue(id, field) : Result<>();
}

Result<int64_t> InsertBean(Operation& operation, Ref given) {
  Statement& statement = operation.Statement;
  BeanWrite write(operation, BeanWrite::Verb::Insert);
  const Ref bean = Pointee(given);
  TRY(statement.SetRefBean(bean));
  TRY(statement.RequireTableName());
  // This comes before the columns are chosen and bound, so what it changes in the bean still
  // reaches the INSERT.
  write.Before(given);

  const Table& table = *statement.RefTable;
  std::vector<const Column*> columns;
  sql::Values values;
  columns.reserve(table.Columns().size());
  values.reserve(table.Columns().size());
  for (const Column& column : table.Columns()) {
    // A computed column gets no bound value here, since GenInsertSQL adds the assigned expressions
    // itself and the column would be named twice.
    if (IsInserted(statement, column, bean) && !statement.Computes(column)) {
      columns.push_back(&column);
      TRY(write.Bind(values, column, column.Field.In(bean), statement.WritesZeroAsNull(column)));
    }
  }
  const std::string_view text = TRY(BeanInsertText(operation, std::move(columns), values));
  const Inserted inserted = TRY(RunInsert(operation, text, std::move(values)));

  // The statement has run, so all of this is due even when the id cannot be had.
  ClearCacheAfterInsert(operation);
  write.WriteBack();
  const Result<> identified = WriteIdBack(table, bean, inserted.Id);
  write.After(given);
  // The row may exist although its id could not be read or stored. With a count of 1 the error
  // therefore leaves as a PartialInsert and not as a plain failure.
  TRY_OR(identified, AddRows(inserted.Count, error));
  return inserted.Count;
}

// Two rows of columns a and b give INSERT INTO t (a, b) VALUES (?, ?),(?, ?), while Oracle repeats
// the whole INTO clause for each row. There must be at least one row, because rows - 1 is unsigned
// and would wrap around at 0.
std::string GenInsertManySQL(const Statement& statement, const std::vector<const Column*>& columns, size_t rows) {
  const Engine& engine = *statement.Engine;
  const std::string names = text::Join(columns, ", ", [&](const Column* column) { return engine.Quote(column->Name); });
  const std::string into = text::Concat("INTO ", engine.Quote(statement.TableName()), " (", names, ") VALUES ");
  const std::string row = "(" + text::Join(columns, ", ", [](const Column*) { return "?"; }) + ")";
  if (engine.DBType() == dbtype::Oracle) {
    return "INSERT ALL " + text::Repeat(into + row + " ", rows) + "SELECT 1 FROM DUAL";
  }
  return "INSERT " + into + row + text::Repeat("," + row, rows - 1);
}

// One statement has one column list, so the first bean decides for the rest. Only an
// auto-increment column can differ between beans, because the other tests in IsInserted look at
// the statement and the column alone; a mixture is refused.
Result<std::vector<const Column*>> ColumnsOfMany(const Statement& statement, const std::vector<Ref>& given) {
  std::vector<const Column*> columns;
  for (const Column& column : statement.RefTable->Columns()) {
    const auto isInserted = [&](Ref bean) { return IsInserted(statement, column, Pointee(bean)); };
    const bool inserted = isInserted(given.front());
    if (column.IsAutoIncrement && std::ranges::any_of(given, [&](Ref bean) { return isInserted(bean) != inserted; })) {
      return errors::Format("either all or none of the beans of one insert may have their %s set", column.Name);
    }
    if (inserted) {
      columns.push_back(&column);
    }
  }
  return columns;
}

std::vector<Ref> ElementsOf(Ref list) {
  std::vector<Ref> elements;
  for (size_t i = 0; i < list.type->length(list.value); ++i) {
    elements.push_back(ElementAt(list, i));
  }
  return elements;
}

/// One statement for a list that is not empty.
Result<int64_t> InsertBeans(Operation& operation, const std::vector<Ref>& given) {
  Statement& statement = operation.Statement;
  BeanWrite write(operation, BeanWrite::Verb::Insert);
  // A single absent element refuses the whole list, before the first bean is dereferenced and
  // before anything is written.
  if (std::ranges::any_of(given, [](Ref bean) { return IsAbsent(bean); })) {
    return ErrParamsType;
  }
  TRY(statement.SetRefBean(Pointee(given.front())));
  TRY(statement.RequireTableName());
  for (const Ref& bean : given) {
    write.Before(bean);
  }

  const std::vector<const Column*> columns = TRY(ColumnsOfMany(statement, given));
  Fragment insert{GenInsertManySQL(statement, columns, given.size()), {}};
  insert.Args.reserve(columns.size() * given.size());
  // The arguments go bean by bean, in column order, to match the rows of placeholders: a1, b1, a2,
  // b2 for two beans with columns a and b.
  for (const Ref& bean : given) {
    for (const Column* column : columns) {
      TRY(write.Bind(insert.Args, *column, column->Field.In(Pointee(bean)), /*zeroAsNull=*/false));
    }
  }
  const sql::ExecResult result = TRY(operation.Exec(std::move(insert)));

  ClearCacheAfterInsert(operation);
  write.WriteBack();
  for (const Ref& bean : given) {
    write.After(bean);
  }
  // Only the row count is taken from the result; unlike InsertBean, this path does not look at the
  // last insert id.
  return result.RowsAffected;
}

Result<int64_t> InsertMap(Operation& operation, Ref map) {
  const Statement& statement = operation.Statement;
  ValueMap entries = TRY(ToValueMap(map));
  if (entries.empty()) {
    return ErrParamsType;
  }
  TRY(statement.RequireTableName());
  InsertedRow row{.Separator = ","};
  for (auto& entry : entries) {
    const auto replacesEntry = [&](const ComputedColumn& computed) {
      return IsExpression(computed) && computed.Sets(entry.first);
    };
    // An entry whose column is also assigned an expression is dropped in favour of the expression,
    // which GenInsertSQL appends with its name.
    if (std::ranges::none_of(statement.Computed, replacesEntry)) {
      row.Names.push_back(entry.first);
      row.Values.push_back(std::move(entry.second));
    }
  }
  const sql::ExecResult result = TRY(operation.Exec(TRY(GenInsertSQL(statement, std::move(row)))));
  ClearCacheAfterInsert(operation);
  return result.RowsAffected;
}

Result<int64_t> InsertAny(Operation& operation, Ref given) {
  const Ref value = Pointee(given);
  if (value.type->kind == Kind::Map) {
    return InsertMap(operation, value);
  }
  if (value.type->kind != Kind::List && value.type->kind != Kind::Array) {
    return InsertBean(operation, given);
  }
  const std::vector<Ref> elements = ElementsOf(value);
  const bool holdsMaps = value.type->element().kind == Kind::Map;
  // An empty list is an error unless its elements are maps, in which case the loop below does
  // nothing and the result is 0.
  if (!holdsMaps && elements.empty()) {
    return ErrNoElementsOnSlice;
  }
  if (!holdsMaps && operation.GetEngine().SupportInsertMany()) {
    return InsertBeans(operation, elements);
  }
  int64_t total = 0;
  for (const Ref& element : elements) {
    // Maps, and lists on databases without multi-row inserts, are written element by element. TRY
    // stops at the first failure, with the earlier rows counted into the error.
    total = TRY(AddRows(total, InsertAny(operation, element)));
  }
  return total;
}

}  // namespace

Result<int64_t> Session::InsertAll(std::initializer_list<Bean> beans) {
  Operation operation(*this);
  TRY(operation.Statement.Check());
  int64_t total = 0;
  for (const Bean& bean : beans) {
    // An absent bean fails only when its turn comes, so beans before it have been inserted by then
    // and are counted in the error.
    total = TRY(AddRows(total, bean ? InsertAny(operation, bean.Writable()) : ErrParamsType));
  }
  return total;
}

Result<int64_t> Session::InsertOne(const Bean& bean) {
  Operation operation(*this);
  TRY(operation.Statement.Check());
  return bean ? InsertBean(operation, bean.Writable()) : ErrParamsType;
}

Result<int64_t> Session::InsertMulti(const Bean& list) {
  Operation operation(*this);
  TRY(operation.Statement.Check());
  // An absent list gets a kind that the next test refuses, so it is never dereferenced.
  const Kind kind = list ? Pointee(list.View()).type->kind : Kind::Opaque;
  if (kind != Kind::List && kind != Kind::Array) {
    return ErrParamsType;
  }
  const std::vector<Ref> elements = ElementsOf(Pointee(list.Writable()));
  // Unlike in InsertAny, an empty list here is a success with 0 rows, and InsertBeans keeps its
  // guarantee of a first element.
  return elements.empty() ? 0 : InsertBeans(operation, elements);
}

}  // namespace lumeris::brelko
