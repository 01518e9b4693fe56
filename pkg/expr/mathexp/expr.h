#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/expr/mathexp/budget.h"
#include "pkg/expr/mathexp/parse/tree.h"
#include "pkg/expr/mathexp/values.h"

namespace lumeris::mathexp {

/// A mathematical expression over the values of other queries, such as `$A * 2 + abs($B)`. Any number of tasks may
/// execute it.
///
/// An operator pairs the values of its two sides by their labels: a value meets all those whose labels include its own
/// or are included in them, and if each side has a single value, these two always meet. Series are combined where both
/// have a point at the same time.
class Expr {
 public:
  static Result<Expr> New(std::string_view text);

  /// The reference ids that it reads, in the order of the text and with repetitions.
  std::vector<std::string> VarNames() const { return tree.VarNames(); }

  /// What it computes is named `refID`; `$A` alone gives the very values of A. An unknown variable has no values.
  /// Stops between two operators when the context has ended.
  Result<Results> Execute(const Context& ctx, std::string_view refID, const Vars& vars, Budget& budget) const;

 private:
  explicit Expr(parse::Tree tree) : tree(std::move(tree)) {}

  parse::Tree tree;
};

}  // namespace lumeris::mathexp
