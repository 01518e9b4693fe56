#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/errors/result.h"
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
/// are. A filter overrides the functions of the conditions that it adds.
class Filter {
 public:
  virtual ~Filter() = default;

  virtual std::optional<user::WhereCondition> WhereCondition() const { return std::nullopt; }
  virtual std::optional<user::InCondition> InCondition() const { return std::nullopt; }
  virtual std::optional<user::JoinCondition> JoinCondition() const { return std::nullopt; }
};

/// Makes a filter from the values, one at least, that a request gives for the filter's name.
using FilterHandler = std::function<Result<std::shared_ptr<const Filter>>(std::span<const std::string> values)>;

/// The filters that a request for the user search can name. Safe to use from any thread.
class SearchUserFilter {
 public:
  using Handlers = std::map<std::string, FilterHandler, std::less<>>;

  virtual ~SearchUserFilter() = default;

  /// Null for an unknown name, without values, and for values that the filter refuses.
  virtual std::shared_ptr<const Filter> GetFilter(std::string_view name, std::span<const std::string> values) const = 0;

  virtual const Handlers& GetFilterList() const = 0;
};

}  // namespace lumeris::user
