#pragma once

// Conditions that write SQL text with "?" placeholders and keep the arguments in placeholder order. Texts and column
// names become SQL as they are, so they must be the program's own; only values travel as arguments.

#include <initializer_list>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "brelko/builder/arguments.h"

namespace lumeris::brelko::builder {

class Builder;

/// A piece of SQL with the values of its placeholders.
struct Fragment {
  std::string Text;
  sql::Values Args;

  void Append(const Fragment& other);
  void Bind(const sql::Values& values);

  /// Writes a placeholder and binds the value to it.
  void AppendValue(sql::Value value);
};

/// What a column is compared with or set to: one value, a list of values, or a sub-query.
class Operand {
 public:
  Operand(const Builder& subquery);
  Operand(std::initializer_list<sql::Value> values) : Operand(sql::Values(values), true) {}

  template <class T>
  Operand(const T& values) : Operand(Arguments(values), ValueList<T>) {}

  bool IsList() const { return form == Form::List; }
  bool IsSubquery() const { return form == Form::Subquery; }

  /// "?" for a value, "?,?" for a list, the text of a sub-query.
  const Result<Fragment>& SQL() const { return written; }

 private:
  enum class Form : uint8_t { Value, List, Subquery };

  Operand(sql::Values values, bool isList);

  Form form;
  Result<Fragment> written;
};

/// Equalities by column, in ascending order of the names.
using EqMap = std::map<std::string, Operand>;

/// A condition. The empty one is not valid, writes nothing and is dropped from every group.
class Cond {
 public:
  Cond() = default;

  bool IsValid() const { return shape != Shape::Empty; }

  [[nodiscard]] Cond And(const Cond& other) const;
  [[nodiscard]] Cond Or(const Cond& other) const;

  /// Like `And` and `Or`, in place.
  void AndWith(const Cond& other);
  void OrWith(const Cond& other);

  /// The text and its arguments, or the error of a sub-query that could not be written.
  Result<Fragment> ToSQL() const;

 private:
  friend Cond Expr(std::string_view text, sql::Values args);
  friend Cond Eq(std::string_view column, const Operand& operand);
  friend Cond Eq(const EqMap& equalities);
  friend Cond In(std::string_view column, const Operand& values);
  friend Cond NotIn(std::string_view column, const Operand& values);
  friend Cond IsNull(std::string_view column);

  /// Decides where a condition needs parentheses.
  enum class Shape : uint8_t { Empty, Comparison, Raw, Equalities, AndGroup, OrGroup };

  Cond(Shape shape, Fragment written) : shape(shape), written(std::move(written)) {}

  /// `before`, the operand, `after`.
  static Cond Around(std::string before, const Operand& operand, std::string_view after);
  static Cond Membership(std::string_view column, std::string_view test, const Operand& values, const char* ifNone);

  bool NeedsParenthesesIn(Shape group) const;
  void Extend(Shape group, const Cond& member);

  Shape shape = Shape::Empty;
  Fragment written;
  std::optional<Error> failure;
};

/// A text as it stands. Not valid when it is empty.
Cond Expr(std::string_view text, sql::Values args);

template <class... Args>
Cond Expr(std::string_view text, const Args&... args) {
  return builder::Expr(text, builder::Arguments(args...));
}

/// "column=?", also for NULL; "column=(SELECT ...)" for a sub-query; `In` for a list.
Cond Eq(std::string_view column, const Operand& operand);
Cond Eq(const EqMap& equalities);

/// "column IN (?,?)". No row is in an empty list ("0=1") and every row is outside it ("0=0").
Cond In(std::string_view column, const Operand& values);
Cond NotIn(std::string_view column, const Operand& values);

Cond IsNull(std::string_view column);

Cond And(std::initializer_list<Cond> members);
Cond Or(std::initializer_list<Cond> members);

}  // namespace lumeris::brelko::builder
