#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/sql/driver.h"
#include "pellow/conn.h"
#include "pellow/connect.h"

namespace lumeris::pellow {

/// Connects to one server. A program that needs more than the connection string offers sets it here, and opens the
/// database with `sql::OpenDB`.
class Connector final : public sql::driver::Connector {
 public:
  Connector(ConnectParams params, OptionalLogger log, bool processQueryText)
      : params(std::move(params)), log(std::move(log)), processQueryText(processQueryText) {}

  Result<std::unique_ptr<sql::driver::Connection>> Connect(const Context& ctx) const override;
  const Zone& TimeZone() const override { return Zone::UTC(); }

  std::string SessionInitSQL;                      ///< Runs before a connection gets a new user.
  std::unique_ptr<const pellow::Dialer> Dialer{};  ///< In place of the driver's own.

 private:
  const ConnectParams params;
  const OptionalLogger log;
  const bool processQueryText;
};

struct Driver {
  OptionalLogger Log;
  bool ProcessQueryText = false;  ///< Whether placeholders are rewritten as the server's own.

  Result<std::unique_ptr<Connector>> OpenConnector(std::string_view connectionString) const;
  /// A connection outside any pool, for a bulk load.
  Result<std::unique_ptr<Conn>> OpenConnection(const Context& ctx, std::string_view connectionString) const;
};

/// Makes "mssql", which rewrites placeholders, and "sqlserver", which doesn't, known to `sql::Open`. Harmless when
/// repeated.
void RegisterDrivers();

}  // namespace lumeris::pellow
