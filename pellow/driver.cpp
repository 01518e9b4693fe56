/*
 * Joins this driver to the generic `sql` layer. A connection string becomes parameters, then a
 * `Connector` that opens a session per call and wraps it in a `Conn`; `OpenConnection` goes the
 * same way without a connector.
 */
#include "pellow/driver.h"

#include <mutex>

#include "base/sql/registry.h"

namespace lumeris::pellow {
namespace {

// The flag is a template argument, so each registered name gets a plain function that carries no
// state.
template <bool ProcessQueryText>
Result<std::unique_ptr<sql::driver::Connector>> NewConnector(std::string_view connectionString) {
  return TRY(Driver{.ProcessQueryText = ProcessQueryText}.OpenConnector(connectionString));
}

}  // namespace

Result<std::unique_ptr<sql::driver::Connection>> Connector::Connect(const Context& ctx) const {
  auto session = TRY(pellow::Connect(ctx, params, Dialer.get(), log));
  auto conn = std::make_unique<Conn>(std::move(session), SessionInitSQL, processQueryText);
  // If the reset fails, `conn` is destroyed here and the caller gets only the error.
  TRY(conn->ResetSession(ctx));
  return conn;
}

Result<std::unique_ptr<Connector>> Driver::OpenConnector(std::string_view connectionString) const {
  return std::make_unique<Connector>(TRY(ParseConnectParams(connectionString)), Log, ProcessQueryText);
}

Result<std::unique_ptr<Conn>> Driver::OpenConnection(const Context& ctx, std::string_view connectionString) const {
  auto session = TRY(Connect(ctx, TRY(ParseConnectParams(connectionString)), nullptr, Log));
  return std::make_unique<Conn>(std::move(session), "", ProcessQueryText);
}

void RegisterDrivers() {
  static std::once_flag registered;
  std::call_once(registered, [] {
    sql::RegisterDriver("mssql", {NewConnector<true>});
    sql::RegisterDriver("sqlserver", {NewConnector<false>});
  });
}

}  // namespace lumeris::pellow
