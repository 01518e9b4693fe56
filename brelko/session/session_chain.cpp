/*
 * Records what a chain of calls asks for in the session's Statement, from which an operation such
 * as Find later builds its SQL. A chained call returns the session and so has no way to return an
 * error: failures go to LastError, which the operation must check before it uses the statement.
 * Joins, conditions, orders, column names and computed columns add up over repeated calls, while
 * settings such as the raw SQL, alias, key or limit replace the earlier value.
 */
#include "base/text/strings.h"
#include "brelko/builder/builder.h"
#include "brelko/engine.h"
#include "brelko/session/session_state.h"

namespace lumeris::brelko {
namespace {

using builder::Fragment;

// Text and arguments grow in the same order, the table's before those of the ON condition, so that
// placeholders keep matching their values when a sub-query brings arguments of its own. HasJoins
// must be asked before the text is extended, as it decides on the separating space.
void AppendJoin(Statement& statement, std::string_view joinOperator, const Fragment& table, std::string_view on,
                const sql::Values& args) {
  Fragment& joins = statement.Joins;
  joins.Text += text::Concat(statement.HasJoins() ? " " : "", joinOperator, " JOIN ");
  joins.Append(table);
  joins.Text += text::Concat(" ON ", on);
  joins.Bind(args);
}

/// A text is SQL here, not a value.
Result<Fragment> WriteExpression(const builder::Operand& expression) {
  Fragment written;
  TRY(builder::AppendOperand(written, expression));
  // Sub-queries and lists are ruled out first, because they need not have an argument to look at.
  // A text such as "age + 1" then becomes the SQL itself without arguments, whereas a number like
  // 5 stays a bound argument. An empty text becomes the literal '', since nothing at all would
  // break the assignment.
  if (!expression.IsSubquery() && !expression.IsList() && written.Args.front().Kind() == sql::Kind::Text) {
    const std::string& text = written.Args.front().Text();
    return Fragment{text.empty() ? "''" : text, {}};
  }
  return written;
}

}  // namespace

// A mapped bean supplies the table name and its columns too; a plain name goes through the
// engine's naming instead. When the mapping fails, name and alias stay as they were. An empty
// alias keeps one that was set earlier.
Session& Session::Table(const TableRef& table) {
  Statement& statement = state->Statement;
  if (table.Mapped.type != nullptr) {
    if (const Result<> mapped = statement.SetRefBean(table.Mapped); !mapped) {
      // Reported as well as logged: the operation would otherwise work on the table of its own bean.
      state->Engine.Logger().Error(mapped.Err());
      statement.LastError = mapped.Err();
      return *this;
    }
    statement.AltTableName = statement.BeanTableName;
  } else {
    statement.AltTableName = state->Engine.TableName(table.Name, true);
  }
  return table.Alias.empty() ? *this : Alias(table.Alias);
}

Session& Session::Alias(std::string_view alias) {
  state->Statement.TableAlias = alias;
  return *this;
}

Session& Session::JoinTable(std::string_view joinOperator, const TableRef& table, std::string_view on,
                            sql::Values args) {
  AppendJoin(state->Statement, joinOperator, {state->Engine.TableName(table, true), {}}, on, args);
  return *this;
}

Session& Session::JoinSubquery(std::string_view joinOperator, const builder::Builder& query, std::string_view on,
                               sql::Values args) {
  Result<Fragment> written = query.Write();
  if (!written) {
    state->Statement.LastError = written.Err();
    return *this;
  }
  // The sub-query is joined under the last part of its own table name: `shop`.`member` gives
  // member. Without a dot, rfind returns npos, and npos + 1 wraps to 0, which keeps the whole
  // name.
  const std::string_view name = query.TableName();
  const std::string_view alias = text::Trim(name.substr(name.rfind('.') + 1), "`");
  written->Text = text::Concat("(", written->Text, ") ", alias);
  AppendJoin(state->Statement, joinOperator, *written, on, args);
  return *this;
}

// Find runs this text as it stands, so conditions, key, order and limit from the same chain do not
// reach it.
Session& Session::RawSQL(std::string_view text, sql::Values args) {
  state->Statement.RawSQL = {std::string(text), std::move(args)};
  return *this;
}

Session& Session::SQL(const builder::Builder& query) {
  Result<builder::BuiltSQL> written = query.ToSQL();
  if (written) {
    state->Statement.RawSQL = std::move(*written);
  } else {
    // A raw SQL set earlier stays in place, so the error must stop the operation before that text
    // is run.
    state->Statement.LastError = written.Err();
  }
  return *this;
}

Session& Session::And(const builder::Cond& cond) {
  state->Statement.Cond.AndWith(cond);
  return *this;
}

Session& Session::Or(const builder::Cond& cond) {
  state->Statement.Cond.OrWith(cond);
  return *this;
}

// Names are quoted here for the engine's database, which lets a reserved word serve as a column
// name.
Session& Session::And(const builder::EqMap& equalities) {
  builder::EqMap quoted;
  for (const auto& [column, operand] : equalities) {
    quoted.emplace(state->Engine.Quote(column), operand);
  }
  return And(builder::Eq(quoted));
}

Session& Session::Or(const builder::EqMap& equalities) {
  return Or(builder::Eq(equalities));
}

Session& Session::In(std::string_view column, const builder::Operand& values) {
  return And(builder::In(state->Engine.Quote(column), values));
}

Session& Session::NotIn(std::string_view column, const builder::Operand& values) {
  return And(builder::NotIn(state->Engine.Quote(column), values));
}

// The values wait in IdParam until the operation calls ProcessIDParam, because the table with its
// key columns need not be mapped yet at this point in the chain.
Session& Session::Key(sql::Values values) {
  state->Statement.IdParam = std::move(values);
  return *this;
}

Session& Session::NoAutoCondition(bool off) {
  state->Statement.NoAutoCondition = off;
  return *this;
}

// Besides lifting the soft-delete filter, this makes Delete remove the rows even where the table
// has a deleted column, which it would otherwise update.
Session& Session::Unscoped() {
  state->Statement.Unscoped = true;
  return *this;
}

const builder::Cond& Session::Conds() const {
  return state->Statement.Cond;
}

Session& Session::Select(std::string_view list) {
  state->Statement.SelectStr = list;
  return *this;
}

Session& Session::Mark(ColumnRole role, const NameViews& names) {
  Statement& statement = state->Statement;
  ColumnSet* set = &statement.Cols;
  switch (role) {
    case ColumnRole::Distinct:
      // The names still go to Cols, like chosen ones. FindRows also looks at this flag and then
      // leaves the cacher aside.
      statement.IsDistinct = true;
      break;
    case ColumnRole::Chosen:
      break;
    case ColumnRole::Omitted:
      set = &statement.OmitCols;
      break;
    case ColumnRole::Required:
      set = &statement.MustCols;
      break;
    case ColumnRole::NullWhenZero:
      set = &statement.NullableCols;
      break;
  }
  for (const std::string_view name : names) {
    set->Add(name);
  }
  return *this;
}

Session& Session::AllCols() {
  state->Statement.UseAllCols = true;
  return *this;
}

Session& Session::UseBool() {
  state->Statement.AllUseBool = true;
  return *this;
}

Session& Session::Incr(std::string_view column, sql::Value amount) {
  // The amount stays a bound argument and does not become part of the SQL text.
  state->Statement.Computed.push_back({std::string(column), ComputedColumn::Operator::Add, {"?", {std::move(amount)}}});
  return *this;
}

Session& Session::Decr(std::string_view column, sql::Value amount) {
  state->Statement.Computed.push_back(
      {std::string(column), ComputedColumn::Operator::Subtract, {"?", {std::move(amount)}}});
  return *this;
}

Session& Session::SetExpr(std::string_view column, const builder::Operand& expression) {
  Result<Fragment> written = WriteExpression(expression);
  if (written) {
    state->Statement.Computed.push_back({std::string(column), ComputedColumn::Operator::Assign, std::move(*written)});
  } else {
    state->Statement.LastError = written.Err();
  }
  return *this;
}

Session& Session::GroupBy(std::string_view keys) {
  state->Statement.GroupByStr = keys;
  return *this;
}

Session& Session::Having(std::string_view condition) {
  // The keyword is stored with the condition, so whoever writes the SELECT must not add it again.
  state->Statement.HavingStr = text::Concat("HAVING ", condition);
  return *this;
}

// Earlier calls sort first: "age" and then "id" give "age, id".
Session& Session::OrderBy(std::string_view order) {
  std::string& all = state->Statement.OrderStr;
  all.append(all.empty() ? "" : ", ").append(order);
  return *this;
}

Session& Session::Order(const NameViews& names, std::string_view direction) {
  for (const std::string_view name : names) {
    // Backquotes are taken off first, so that a name the caller has quoted is not quoted twice.
    // The direction follows with no space added.
    OrderBy(state->Engine.Quote(text::ReplaceAll(name, "`", "")).append(direction));
  }
  return *this;
}

Session& Session::Limit(int64_t limit, std::optional<int64_t> offset) {
  state->Statement.LimitN = limit;
  // Without an offset the earlier one stays: Limit(10, 20) and then Limit(5) read 5 rows from
  // offset 20.
  state->Statement.Start = offset.value_or(state->Statement.Start);
  return *this;
}

Session& Session::BufferSize(int64_t rows) {
  state->Statement.BufferSize = rows;
  return *this;
}

Session& Session::ForUpdate() {
  state->Statement.IsForUpdate = true;
  return *this;
}

Session& Session::NoAutoTime() {
  state->Statement.UseAutoTime = false;
  return *this;
}

Session& Session::NoCache() {
  state->Statement.UseCache = false;
  return *this;
}

Session& Session::Cascade(bool load) {
  state->Statement.UseCascade = load;
  return *this;
}

// Keeps a pointer, so the caller's cache must outlive the operation that ends the chain.
Session& Session::ContextCache(brelko::ContextCache& cache) {
  state->Statement.ContextCache = &cache;
  return *this;
}

Session& Session::StoreEngine(std::string_view storeEngine) {
  state->Statement.StoreEngine = storeEngine;
  return *this;
}

Session& Session::Charset(std::string_view charset) {
  state->Statement.Charset = charset;
  return *this;
}

void Session::AppendNames(NameViews& list, std::string_view name) {
  list.push_back(name);
}

// The list receives views and not copies: the strings must stay alive and unchanged until the list
// has been used.
void Session::AppendNames(NameViews& list, std::span<const std::string> names) {
  list.insert(list.end(), names.begin(), names.end());
}

void Session::AppendNames(NameViews& list, std::span<const std::string_view> names) {
  list.insert(list.end(), names.begin(), names.end());
}

}  // namespace lumeris::brelko
