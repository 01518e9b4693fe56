#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/records/keyed_fields.h"
#include "base/sql/types.h"
#include "base/sql/value.h"

/// Records to and from the rows and arguments of plain SQL sessions. Only for session.cpp.
namespace lumeris::sqlstore::session {

/// Stores the rows of one result into values of one type: records, optional records, or single values.
class RowScanner {
 public:
  /// `zone` is that of the columns without a zone.
  static Result<RowScanner> For(const records::Type& type, const std::vector<sql::Column>& columns, const Zone& zone);

  Result<> Scan(std::span<const sql::Value> row, records::Ref destination) const;

 private:
  RowScanner(const std::vector<sql::Column>& columns, const Zone& zone) : columns(columns), zone(zone) {}

  const std::vector<sql::Column>& columns;
  const Zone& zone;
  std::vector<const records::KeyedField*> fields;  // One for each column; none for a single value.
};

struct BoundQuery {
  std::string Text;
  sql::Values Args;
};

/// Replaces each ":name" by "?", and takes its argument from a record or from a map with text keys.
Result<BoundQuery> BindNames(std::string_view query, records::ConstRef source);

}  // namespace lumeris::sqlstore::session
