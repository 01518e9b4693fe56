#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/sql/driver.h"

/// The driver "postgres". Its data source is libpq's: "key=value" pairs or a "postgres://" URL.
///
/// Arguments go to the server as texts without a type, so it reads them as their place demands. Integers, reals,
/// booleans, bytes, dates and timestamps come back in their kinds, everything else as text. A statement that is
/// cancelled costs its connection, and with it an open transaction. Statements have no name,
/// which connection poolers need, unless the caller prepares them.
///
/// As on the other databases, looking for a value that no row can hold finds nothing, and only storing it is an error:
/// a text with a zero byte or invalid UTF-8, and, in a statement without a name, a number beyond an INTEGER column.
namespace lumeris::sql::postgres {

/// The payload of what the server refuses.
struct ServerError {
  std::string Code;  ///< The SQLSTATE, such as "23505".
  std::string Message;

  std::string Text() const { return Message; }
};

/// The database that a data source names; empty when it names none.
Result<std::string> DatabaseName(std::string_view dataSource);

Result<std::unique_ptr<driver::Connector>> NewConnector(std::string_view dataSource);

}  // namespace lumeris::sql::postgres
