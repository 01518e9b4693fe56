/*
 * Writes a finished statement as SQL for the engine's database, keeping text and arguments
 * together in a fragment. GenSelectSQL, GenCountSQL and GenSumSQL choose a column list and leave
 * the rest to Select, which builds FROM and WHERE, puts the list in front and appends the later
 * clauses. GenExistSQL assembles its own shorter query, and ConvertIDSQL reworks the text of an
 * existing one. Arguments must be appended in the order of their placeholders, joins before
 * conditions; limits and offsets are written as plain numbers and need none.
 */
#include "brelko/statement/statement_sql.h"

#include "base/text/strings.h"
#include "brelko/engine.h"

namespace lumeris::brelko {
namespace {

using builder::Fragment;

/// Whether a SELECT keeps the statement's order, limit and offset.
enum class Paging : bool { Without, With };

void AppendClause(std::string& out, std::string_view keyword, std::string_view clause) {
  if (!clause.empty()) {
    out.append(keyword).append(clause);
  }
}

/// The columns that `Cols` named, of which "*" and "t.*" keep their meaning.
std::string ChosenColumns(const Statement& statement) {
  const Engine& engine = *statement.Engine;
  const std::string list =
      text::Join(statement.Cols.Names(), ", ", [&](const std::string& name) { return engine.Quote(name); });
  // Quoting also wraps the star, which would then name a column; this takes the quotes off again.
  return text::ReplaceAll(list, engine.Dialect().Quote("*"), "*");
}

std::string MappedColumns(const Statement& statement) {
  const Table& table = *statement.RefTable;
  // The table's ready-made list serves when nothing is omitted; otherwise the list is built anew.
  return statement.OmitCols.Empty() ? table.SelectList : ReadColumns(*statement.Engine, table, statement.OmitCols);
}

std::string SelectList(const Statement& statement) {
  std::string list;
  // The most explicit wish wins: the Select text, then `Cols`, then the grouped columns, then the
  // mapped ones. A join skips the mapped columns, whose unqualified names could be ambiguous
  // between tables, and ends with "*".
  if (!statement.SelectStr.empty()) {
    list = statement.SelectStr;
  } else if (!statement.Cols.Empty()) {
    list = ChosenColumns(statement);
  } else if (!statement.GroupByStr.empty()) {
    list = statement.Engine->QuoteColumns(statement.GroupByStr);
  } else if (statement.RefTable && !statement.HasJoins()) {
    list = MappedColumns(statement);
  }
  return list.empty() ? "*" : list;
}

/// " FROM ", the table with its joins, and the condition.
Result<Fragment> FromAndWhere(const Statement& statement, const builder::Cond& cond) {
  const Engine& engine = *statement.Engine;
  const std::string& name = statement.TableName();
  // SQL Server's "db..table" leaves the schema out between the dots, and such a name is written as
  // it stands.
  const bool namesDatabase = engine.DBType() == dbtype::MSSQL && name.contains("..");
  Fragment out{" FROM " + (namesDatabase ? name : engine.Quote(name)), {}};
  // Oracle does not accept AS before a table alias.
  AppendClause(out.Text, engine.DBType() == dbtype::Oracle ? " " : " AS ", engine.Quote(statement.TableAlias));
  if (statement.HasJoins()) {
    out.Text += ' ';
    out.Append(statement.Joins);
  }
  TRY(AppendCond(out, " WHERE ", cond));
  return out;
}

/// The column by which SQL Server tells the rows before the offset from the others.
Result<std::string> PagingKey(const Statement& statement) {
  if (!statement.RefTable || statement.RefTable->Columns().empty()) {
    return errors::New("an offset needs a bean that describes the table");
  }
  const Table& table = *statement.RefTable;
  // In a join the key could exist in several tables, so it takes the alias or table name.
  const std::string prefix = statement.HasJoins() ? statement.Qualifier() + "." : "";
  if (!table.PrimaryKeys.empty()) {
    return prefix + table.PrimaryKeys.front();
  }
  // Without a primary key the first index of a single column is used, and failing that the table's
  // first column.
  for (const auto& [name, index] : table.Indexes) {
    if (index.Cols.size() == 1) {
      return prefix + index.Cols.front();
    }
  }
  return prefix + table.Columns().front().Name;
}

/// `FromAndWhere` for SQL Server with an offset. Joins and conditions appear twice, and so do their arguments.
Result<Fragment> FromAndWhereSkipping(const Statement& statement) {
  const std::string key = TRY(PagingKey(statement));
  // As a member of an AND group, a condition with OR gets its parentheses.
  const Fragment source = TRY(FromAndWhere(statement, builder::And({statement.Cond})));
  // The copy becomes the outer query and `source` goes into the subquery, so a condition with one
  // argument ends up with two. For offset 20 and key id, without a condition, this adds "WHERE (id
  // NOT IN (SELECT TOP 20 id FROM ...))".
  Fragment out = source;
  out.Text += statement.Cond.IsValid() ? " AND " : " WHERE ";
  out.Text += text::Format("(%s NOT IN (SELECT TOP %d %s", key, statement.Start, key);
  out.Append(source);
  AppendClause(out.Text, " GROUP BY ", statement.GroupByStr);
  // The subquery needs the same order as the outer query, or the rows it excludes would not be the
  // ones that come first.
  AppendClause(out.Text, " ORDER BY ", statement.OrderStr);
  out.Text += "))";
  return out;
}

std::string Top(const Statement& statement) {
  const bool usesTop = statement.LimitN && statement.Engine->DBType() == dbtype::MSSQL;
  return usesTop ? text::Format("TOP %d ", *statement.LimitN) : "";
}

void ApplyLimit(std::string& query, const Statement& statement, std::string_view list) {
  const std::string_view database = statement.Engine->DBType();
  // SQL Server has its limit in TOP already. For the others an offset is written only along with a
  // limit.
  if (!statement.LimitN || database == dbtype::MSSQL) {
    return;
  }
  if (database == dbtype::Oracle) {
    // With offset 20 and limit 10 this keeps ROWNUM <= 30 and then RN > 20, which gives rows 21 to
    // 30. Oracle numbers rows as they pass the filter, so ROWNUM > 20 alone would match none; the
    // number has to be named RN in an inner query first. The sorted query sits innermost, so that
    // sorting precedes numbering, and "*" becomes "at.*" because Oracle rejects a bare star beside
    // another item.
    query = text::Format("SELECT %s FROM (SELECT %s,ROWNUM RN FROM (%s) at WHERE ROWNUM <= %d) aat WHERE RN > %d", list,
                         list == "*" ? "at.*" : list, query, statement.Start + *statement.LimitN, statement.Start);
  } else if (statement.Start > 0) {
    query += text::Format(" LIMIT %d OFFSET %d", *statement.LimitN, statement.Start);
  } else {
    query += text::Format(" LIMIT %d", *statement.LimitN);
  }
}

Result<Fragment> Select(const Statement& statement, std::string_view list, Paging paging) {
  TRY(statement.RequireTableName());
  const bool paged = paging == Paging::With;
  // A count carries its DISTINCT inside the parentheses; one in front would act on the single
  // result row.
  const bool distinct = statement.IsDistinct && !list.starts_with("count");
  const bool skipsByKey = paged && statement.Start > 0 && statement.Engine->DBType() == dbtype::MSSQL;

  Fragment out = TRY(skipsByKey ? FromAndWhereSkipping(statement) : FromAndWhere(statement, statement.Cond));
  // DISTINCT has to stand before TOP. Nothing put in front here has arguments, so those already
  // collected still match their placeholders.
  out.Text = text::Concat("SELECT ", distinct ? "DISTINCT " : "", paged ? Top(statement) : "", list, out.Text);
  AppendClause(out.Text, " GROUP BY ", statement.GroupByStr);
  // Just a space is added, so HavingStr must bring its own keyword.
  AppendClause(out.Text, " ", statement.HavingStr);
  if (paged) {
    AppendClause(out.Text, " ORDER BY ", statement.OrderStr);
    ApplyLimit(out.Text, statement, list);
  }
  // This comes last because the dialect receives the complete query.
  if (statement.IsForUpdate) {
    out.Text = statement.Engine->Dialect().ForUpdateSql(std::move(out.Text));
  }
  return out;
}

}  // namespace

std::string ReadColumns(const Engine& engine, const Table& table, const ColumnSet& omitted) {
  std::string list;
  for (const Column& column : table.Columns()) {
    // Columns that are written but not read back stay out of the list.
    if (column.MapType != MapType::OnlyToDB && !omitted.Contains(column.Name)) {
      list += list.empty() ? "" : ", ";
      engine.QuoteTo(list, column.Name);
    }
  }
  return list;
}

Result<Fragment> GenSelectSQL(const Statement& statement) {
  return Select(statement, SelectList(statement), Paging::With);
}

Result<Fragment> GenCountSQL(const Statement& statement) {
  std::string list = statement.SelectStr;
  if (list.empty()) {
    list = statement.IsDistinct ? "count(DISTINCT " + ChosenColumns(statement) + ")" : "count(*)";
  }
  // Order, limit and offset are left off, so the count covers all matching rows and not one page.
  return Select(statement, list, Paging::Without);
}

Result<Fragment> GenSumSQL(const Statement& statement, std::span<const std::string> columns) {
  const std::string list = text::Join(columns, ", ", [&](const std::string& column) {
    // A space or an opening parenthesis marks an expression, which is left unquoted: "price * qty"
    // gives COALESCE(sum(price * qty),0). The COALESCE turns the NULL of a sum over no rows into
    // 0.
    const bool isExpression = column.find_first_of(" (") != std::string::npos;
    return "COALESCE(sum(" + (isExpression ? column : statement.Engine->Quote(column)) + "),0)";
  });
  return Select(statement, list, Paging::With);
}

Result<Fragment> GenExistSQL(const Statement& statement) {
  TRY(statement.RequireTableName());
  const std::string_view database = statement.Engine->DBType();
  const bool isOracle = database == dbtype::Oracle;
  Fragment out{database == dbtype::MSSQL ? "SELECT TOP 1 * FROM " : "SELECT * FROM ", {}};
  out.Text += isOracle && !statement.Cond.IsValid() ? " " : "";
  statement.Engine->QuoteTo(out.Text, statement.TableName());
  AppendClause(out.Text, isOracle ? " " : " AS ", statement.Engine->Quote(statement.TableAlias));
  out.Text += ' ';
  out.Append(statement.Joins);
  // Oracle limits rows through the condition itself, so the parentheses are needed: in "a OR b AND
  // ROWNUM=1" the limit would bind to b alone.
  TRY(AppendCond(out, isOracle ? " WHERE (" : " WHERE ", statement.Cond));
  if (isOracle) {
    out.Text += statement.Cond.IsValid() ? ") AND ROWNUM=1" : " WHERE ROWNUM=1";
  } else if (database != dbtype::MSSQL) {
    out.Text += " LIMIT 1";
  }
  return out;
}

std::string ConvertIDSQL(const Statement& statement, std::string_view text) {
  constexpr std::string_view From = " from ";
  const size_t from = text::AsciiFindFold(text, From);
  if (!statement.RefTable || statement.RefTable->PrimaryKeys.empty() || from == std::string_view::npos) {
    return {};
  }
  const std::string keys = text::Join(statement.RefTable->PrimaryKeys, ", ",
                                      [&](const std::string& name) { return statement.Engine->Quote(name); });
  // Everything up to the matched " from " is replaced, so "select name from t where x = ?" selects
  // the quoted keys and keeps "t where x = ?". TOP is written again because it stood in the part
  // cut off, whereas a LIMIT at the end survives.
  return text::Concat("SELECT ", Top(statement), keys, " FROM ", text.substr(from + From.size()));
}

Result<> AppendCond(Fragment& out, std::string_view keyword, const builder::Cond& cond) {
  // An empty condition leaves out the keyword too, so no WHERE stands without a condition after
  // it.
  if (cond.IsValid()) {
    out.Text += keyword;
    out.Append(TRY(cond.ToSQL()));
  }
  return {};
}

}  // namespace lumeris::brelko
