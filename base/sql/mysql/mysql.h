#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/sql/driver.h"
#include "base/sql/mysql/data_source.h"

/// The driver "mysql", for MySQL and MariaDB. See `DataSource` for its connection text.
///
/// Integers and reals come back in their kinds, binary strings as bytes, and everything else as text: decimals,
/// unsigned numbers beyond the signed range, and times unless the data source says parseTime. The server is never
/// given a local file. A statement that is cancelled costs its connection, and with it an open transaction. Each
/// connection keeps the hundred statements that it has used last prepared.
namespace lumeris::sql::mysql {

/// The payload of what the server refuses.
struct ServerError {
  int Number = 0;
  std::string Message;

  std::string Text() const { return text::Format("Error %d: %s", Number, Message); }
};

Result<std::unique_ptr<driver::Connector>> NewConnector(std::string_view dataSource);

}  // namespace lumeris::sql::mysql
