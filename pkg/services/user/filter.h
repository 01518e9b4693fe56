#pragma once

#include <optional>
#include <string>

#include "base/sql/value.h"

namespace lumeris::user {

struct WhereCondition {
  std::string Condition;  ///< With one placeholder.
  sql::Value Params;
};

struct InCondition {
  std::string Condition;  ///< The column.
  sql::Values Params;
};

struct JoinCondition {
  std::string Operator;  ///< "INNER", "LEFT"
  std::string Table;
  std::string Params;  ///< The text after ON.
};

/// A further restriction of the user search, in which the table of users is called "u". Its texts become SQL as they
/// are. A filter overrides the parts that it has.
class Filter {
 public:
  virtual ~Filter() = default;

  virtual std::optional<user::WhereCondition> WhereCondition() const { return std::nullopt; }
  virtual std::optional<user::InCondition> InCondition() const { return std::nullopt; }
  virtual std::optional<user::JoinCondition> JoinCondition() const { return std::nullopt; }
};

}  // namespace lumeris::user
