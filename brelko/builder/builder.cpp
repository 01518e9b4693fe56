/*
 * Collects the parts of an SQL statement and writes them out as text with arguments. Clauses come
 * out in a fixed order, whatever the order of the calls. Write checks the parts and picks the
 * writer for the verb, and ToSQL numbers the placeholders of its result for the dialect. Errors in
 * joined conditions and united queries stay in their clauses until the statement is written.
 */
#include "brelko/builder/builder.h"

#include "brelko/statement/filter.h"

namespace lumeris::brelko::builder {
namespace {

/// What stands before the number of a placeholder; nothing for a database that takes "?".
std::string_view PlaceholderPrefix(std::string_view dbType) {
  if (dbType == "postgres") {
    return "$";
  }
  if (dbType == "mssql") {
    return "@p";
  }
  return dbType == "oracle" ? ":p" : "";
}

}  // namespace

Builder Select(std::string columns) {
  Builder select(Builder::Verb::Select);
  select.columns = std::move(columns);
  return select;
}

Builder Insert(EqMap values) {
  Builder insert(Builder::Verb::Insert);
  insert.values = std::move(values);
  return insert;
}

Builder Update(EqMap values) {
  Builder update(Builder::Verb::Update);
  update.values = std::move(values);
  return update;
}

Builder Delete() {
  return Builder(Builder::Verb::Delete);
}

// Fails before it touches `out`. A plain value gives `?`, a sub-query `(SELECT ...)`.
Result<> AppendOperand(Fragment& out, const Operand& operand) {
  if (!operand.SQL().Ok()) {
    return operand.SQL().Err();
  }
  out.Text += operand.IsSubquery() ? "(" : "";
  out.Append(*operand.SQL());
  out.Text += operand.IsSubquery() ? ")" : "";
  return {};
}

Builder& Builder::From(std::string name) {
  table = std::move(name);
  return *this;
}

Builder& Builder::Into(std::string name) {
  return From(std::move(name));
}

// A further call narrows the condition with AND, while From, GroupBy and OrderBy replace what was
// there.
Builder& Builder::Where(const Cond& cond) {
  where.AndWith(cond);
  return *this;
}

Builder& Builder::Join(std::string_view joinOperator, std::string_view joined, const Cond& on) {
  joins.push_back({text::Format(" %s JOIN %s ON ", joinOperator, joined), on.ToSQL()});
  return *this;
}

Builder& Builder::GroupBy(std::string keys) {
  groupBy = std::move(keys);
  return *this;
}

Builder& Builder::OrderBy(std::string order) {
  orderBy = std::move(order);
  return *this;
}

Builder& Builder::Union(const Builder& other) {
  return Unite(" UNION ", other);
}

Builder& Builder::UnionAll(const Builder& other) {
  return Unite(" UNION ALL ", other);
}

Builder& Builder::Unite(std::string keywords, const Builder& other) {
  // The other query is written now, so later changes to it don't show here. One that isn't a
  // SELECT leaves an error for the writing to return.
  unions.push_back({std::move(keywords), other.verb == Verb::Select ? other.Write() : ErrUnionOfOtherThanSelects});
  return *this;
}

Builder& Builder::Dialect(std::string dbType) {
  dialect = std::move(dbType);
  return *this;
}

Result<BuiltSQL> Builder::ToSQL() const {
  Fragment written = TRY(Write());
  BuiltSQL out{std::move(written), {}};
  const std::string_view prefix = PlaceholderPrefix(dialect);
  if (!prefix.empty()) {
    // For postgres `a = ? AND b = ?` becomes `a = $1 AND b = $2`. Numbering waits for the whole
    // text, so the numbers run on through joins and sub-queries.
    out.Text = SeqFilter(prefix, 1).Number(out.Text);
  }
  // Of the prefixes only `@p` and `:p` end in p, so just these two get names: two arguments give
  // p1 and p2.
  for (size_t i = 1; prefix.ends_with('p') && i <= out.Args.size(); ++i) {
    out.ArgNames.push_back(text::Format("p%d", i));
  }
  return out;
}

Result<Fragment> Builder::Write() const {
  if (table.empty()) {
    return ErrNoTableName;
  }
  if (verb == Verb::Select) {
    return WriteSelect();
  }
  if (!unions.empty()) {
    return ErrUnionOfOtherThanSelects;
  }
  if (verb == Verb::Insert) {
    return WriteInsert();
  }
  if (verb == Verb::Update) {
    return WriteUpdate();
  }
  Fragment out{"DELETE FROM " + table, {}};
  TRY(WriteWhere(out));
  return out;
}

Result<Fragment> Builder::WriteSelect() const {
  Fragment out{"SELECT " + columns + " FROM " + table, {}};
  for (const Clause& join : joins) {
    out.Text += join.lead;
    out.Append(TRY(join.body));
  }
  TRY(WriteWhere(out));
  if (!groupBy.empty()) {
    out.Text += " GROUP BY " + groupBy;
  }
  for (const Clause& member : unions) {
    out.Text += member.lead;
    out.Append(TRY(member.body));
  }
  // After the unions, so that the order applies to the combined rows.
  if (!orderBy.empty()) {
    out.Text += " ORDER BY " + orderBy;
  }
  return out;
}

Result<Fragment> Builder::WriteInsert() const {
  if (values.empty()) {
    return ErrNoColumnToInsert;
  }
  Fragment out{"INSERT INTO " + table + " (", {}};
  // Gathered apart because one pass over the map fills both lists: for columns a and b, `a,b` in
  // `out` and `?,?` in `row`.
  Fragment row;
  std::string_view separator;
  for (const auto& [column, operand] : values) {
    out.Text.append(separator).append(column);
    row.Text += separator;
    TRY(AppendOperand(row, operand));
    separator = ",";
  }
  out.Text += ") VALUES (";
  out.Append(row);
  out.Text += ')';
  return out;
}

Result<Fragment> Builder::WriteUpdate() const {
  if (values.empty()) {
    return ErrNoColumnToUpdate;
  }
  Fragment out{"UPDATE " + table + " SET ", {}};
  std::string_view separator;
  for (const auto& [column, operand] : values) {
    out.Text.append(separator).append(column).append("=");
    TRY(AppendOperand(out, operand));
    separator = ",";
  }
  TRY(WriteWhere(out));
  return out;
}

Result<> Builder::WriteWhere(Fragment& out) const {
  // Without a valid condition no WHERE is written, and the statement covers all rows.
  if (where.IsValid()) {
    out.Text += " WHERE ";
    out.Append(TRY(where.ToSQL()));
  }
  return {};
}

}  // namespace lumeris::brelko::builder
