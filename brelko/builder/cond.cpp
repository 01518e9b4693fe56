/*
 * Builds conditions out of text and arguments and encloses them where grouping needs it. Expr, Eq,
 * In and IsNull make single conditions, and Extend joins them under AND or OR, with the Shape of
 * each side deciding on parentheses. A sub-query that could not be written leaves an error in its
 * operand, which Around copies into the condition, Extend carries into groups and ToSQL returns in
 * place of the text.
 */
#include "brelko/builder/cond.h"

#include "brelko/builder/builder.h"

namespace lumeris::brelko::builder {

void Fragment::Append(const Fragment& other) {
  Text += other.Text;
  Bind(other.Args);
}

void Fragment::Bind(const sql::Values& values) {
  Args.insert(Args.end(), values.begin(), values.end());
}

void Fragment::AppendValue(sql::Value value) {
  Text += '?';
  Args.push_back(std::move(value));
}

// Writes the sub-query at once: later changes to the builder don't reach the operand.
Operand::Operand(const Builder& subquery) : form(Form::Subquery), written(subquery.Write()) {}

// Braces evaluate from left to right, so the size is read before the values are moved away.
Operand::Operand(sql::Values values, bool isList)
    : form(isList ? Form::List : Form::Value), written(Fragment{Placeholders(values.size()), std::move(values)}) {}

Cond Cond::And(const Cond& other) const {
  Cond group = *this;
  group.AndWith(other);
  return group;
}

Cond Cond::Or(const Cond& other) const {
  Cond group = *this;
  group.OrWith(other);
  return group;
}

void Cond::AndWith(const Cond& other) {
  Extend(Shape::AndGroup, other);
}

void Cond::OrWith(const Cond& other) {
  Extend(Shape::OrGroup, other);
}

Result<Fragment> Cond::ToSQL() const {
  if (failure) {
    return *failure;
  }
  return written;
}

// Asked of the group so far as well as of a new member. Raw text is enclosed in both groups, as it
// may hold an OR of its own.
bool Cond::NeedsParenthesesIn(Shape group) const {
  if (group == Shape::AndGroup) {
    return shape == Shape::Raw || shape == Shape::OrGroup;
  }
  return shape == Shape::Raw || shape == Shape::AndGroup || shape == Shape::Equalities;
}

void Cond::Extend(Shape group, const Cond& member) {
  if (NeedsParenthesesIn(group)) {
    written.Text = "(" + written.Text + ")";
  }
  if (member.IsValid()) {
    if (IsValid()) {
      written.Text += group == Shape::AndGroup ? " AND " : " OR ";
    }
    const bool enclosed = member.NeedsParenthesesIn(group);
    written.Text += enclosed ? "(" : "";
    written.Append(member.written);
    written.Text += enclosed ? ")" : "";
    if (!failure) {
      failure = member.failure;
    }
  }
  // An empty member still turns this condition into a group: its text may have been enclosed
  // above, and a Raw shape would enclose it again.
  if (IsValid() || member.IsValid()) {
    shape = group;
  }
}

Cond Cond::Around(std::string before, const Operand& operand, std::string_view after) {
  Cond cond(Shape::Comparison, {std::move(before), {}});
  if (operand.SQL().Ok()) {
    cond.written.Append(*operand.SQL());
  } else {
    cond.failure = operand.SQL().Err();
  }
  cond.written.Text += after;
  return cond;
}

Cond Cond::Membership(std::string_view column, std::string_view test, const Operand& values, const char* ifNone) {
  if (column.empty()) {
    return {};
  }
  // Only a list is tested, as a sub-query may have no arguments and yet give rows, or hold an
  // error instead of a fragment.
  if (values.IsList() && values.SQL()->Args.empty()) {
    return {Shape::Comparison, {ifNone, {}}};
  }
  return Around(std::string(column).append(test), values, ")");
}

Cond Expr(std::string_view text, sql::Values args) {
  if (text.empty()) {
    return {};
  }
  return {Cond::Shape::Raw, {std::string(text), std::move(args)}};
}

Cond Eq(std::string_view column, const Operand& operand) {
  if (operand.IsList()) {
    return In(column, operand);
  }
  if (operand.IsSubquery()) {
    return Cond::Around(std::string(column) + "=(", operand, ")");
  }
  return Cond::Around(std::string(column) + "=", operand, "");
}

Cond Eq(const EqMap& equalities) {
  Cond all;
  for (const auto& [column, operand] : equalities) {
    all.AndWith(Eq(column, operand));
  }
  if (all.IsValid()) {
    // A single equality counts as a Comparison, so Or writes `c=?` bare but `(a=? AND b=?)`
    // enclosed.
    all.shape = equalities.size() > 1 ? Cond::Shape::Equalities : Cond::Shape::Comparison;
  }
  return all;
}

Cond In(std::string_view column, const Operand& values) {
  return Cond::Membership(column, " IN (", values, "0=1");
}

Cond NotIn(std::string_view column, const Operand& values) {
  return Cond::Membership(column, " NOT IN (", values, "0=0");
}

Cond IsNull(std::string_view column) {
  return {Cond::Shape::Comparison, {std::string(column) + " IS NULL", {}}};
}

Cond And(std::initializer_list<Cond> members) {
  Cond group;
  for (const Cond& member : members) {
    group.AndWith(member);
  }
  return group;
}

Cond Or(std::initializer_list<Cond> members) {
  Cond group;
  for (const Cond& member : members) {
    group.OrWith(member);
  }
  return group;
}

}  // namespace lumeris::brelko::builder
