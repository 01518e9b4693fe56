#pragma once

#include <string>
#include <vector>

#include "base/context/context.h"
#include "pkg/expr/mathexp/budget.h"
#include "pkg/expr/mathexp/values.h"

namespace lumeris::expr {

/// Computes values from those of other queries and expressions. It is made once for a request and doesn't change.
class Command {
 public:
  virtual ~Command() = default;

  /// The reference ids that it reads. One may be named more than once.
  virtual std::vector<std::string> NeedsVars() const = 0;

  /// What is not in `vars` counts as a query without values. All commands of a request share a budget.
  virtual Result<mathexp::Results> Execute(const Context& ctx, const mathexp::Vars& vars,
                                           mathexp::Budget& budget) const = 0;
};

}  // namespace lumeris::expr
