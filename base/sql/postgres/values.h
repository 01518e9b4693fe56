#pragma once

#include <libpq-fe.h>

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/sql/types.h"
#include "base/sql/value.h"

/// Values to and from libpq. Only for the driver.
namespace lumeris::sql::postgres {

/// Arguments as libpq takes them. It points into the arguments, which must outlive it.
struct Parameters {
  std::vector<Oid> Types;  ///< 0 leaves it to the server.
  std::vector<const char*> Pointers;
  std::vector<int> Lengths;
  std::vector<int> Formats;
  std::vector<std::string> Written;  ///< Text forms of arguments that are no texts; never grows once it is in use.
};

Result<Parameters> EncodeArguments(const PGconn* handle, std::string_view statement, Args args);

std::vector<Column> DescribeColumns(const PGresult* result);

/// Reads the result's first row.
void ReadRow(const PGresult* result, std::span<Value> row);

}  // namespace lumeris::sql::postgres
