#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "brelko/builder/cond.h"

namespace lumeris::brelko::builder {

inline constexpr errors::Named ErrNoTableName{"No table indicated"};
inline constexpr errors::Named ErrNoColumnToInsert{"No column(s) to insert"};
inline constexpr errors::Named ErrNoColumnToUpdate{"No column(s) to update"};
inline constexpr errors::Named ErrUnionOfOtherThanSelects{"Unexpected members in UNION query"};

/// A finished statement.
struct BuiltSQL : Fragment {
  /// The names by which the placeholders of SQL Server and Oracle call the arguments: p1, p2, ... Otherwise empty.
  std::vector<std::string> ArgNames;
};

/// A whole statement, to be run by a session or used as a sub-query. Names and texts become SQL as they are.
///
///   builder::Select("user_id").From("org_user").Where(builder::Eq("org_id", orgId))
class Builder {
 public:
  /// The table of a SELECT, UPDATE or DELETE.
  Builder& From(std::string table);

  /// The table of an INSERT.
  Builder& Into(std::string table);

  Builder& Where(const Cond& cond);
  Builder& Join(std::string_view joinOperator, std::string_view table, const Cond& on);
  Builder& GroupBy(std::string keys);
  Builder& OrderBy(std::string order);

  /// Adds the rows of another SELECT to those of this one.
  Builder& Union(const Builder& other);
  Builder& UnionAll(const Builder& other);

  /// Makes `ToSQL` number the placeholders as the database type "postgres", "mssql" or "oracle" does.
  Builder& Dialect(std::string dbType);

  const std::string& TableName() const { return table; }

  Result<BuiltSQL> ToSQL() const;

  /// The statement with "?" placeholders whatever the dialect, as a part of another text.
  Result<Fragment> Write() const;

 private:
  friend Builder Select(std::string columns);
  friend Builder Insert(EqMap values);
  friend Builder Update(EqMap values);
  friend Builder Delete();

  enum class Verb : uint8_t { Select, Insert, Update, Delete };

  /// A JOIN or a UNION: its keywords, and the condition or the query that follows them.
  struct Clause {
    std::string lead;
    Result<Fragment> body;
  };

  explicit Builder(Verb verb) : verb(verb) {}

  Builder& Unite(std::string keywords, const Builder& other);

  Result<Fragment> WriteSelect() const;
  Result<Fragment> WriteInsert() const;
  Result<Fragment> WriteUpdate() const;
  Result<> WriteWhere(Fragment& out) const;

  Verb verb;
  std::string table;
  std::string columns;
  EqMap values;
  std::vector<Clause> joins;
  Cond where;
  std::string groupBy;
  std::vector<Clause> unions;
  std::string orderBy;
  std::string dialect;
};

Builder Select(std::string columns = "*");
Builder Insert(EqMap values);
Builder Update(EqMap values);
Builder Delete();

/// Writes an operand where one value stands: "?", or a sub-query in parentheses.
Result<> AppendOperand(Fragment& out, const Operand& operand);

}  // namespace lumeris::brelko::builder
