#pragma once

#include <memory>
#include <string_view>

#include "base/sql/driver.h"

/// The drivers by name. "sqlite3", "postgres" and "mysql" are always there. Safe to use from any thread.
namespace lumeris::sql {

/// Told of every statement that is executed or queried, prepared ones too, on the thread that runs it.
class Hooks {
 public:
  virtual ~Hooks() = default;

  /// The context that it returns is used for the statement, and handed to `After` and `OnError`.
  virtual Context Before(const Context& ctx, std::string_view text, Args args) = 0;
  /// For a query this comes before its rows are read.
  virtual void After(const Context& ctx, std::string_view text, Args args) = 0;
  /// The caller gets the error that it returns.
  virtual Error OnError(const Context& ctx, const Error& error, std::string_view text, Args args) = 0;
};

struct RegisteredDriver {
  driver::Driver Driver = nullptr;
  std::shared_ptr<sql::Hooks> Hooks;  ///< May be null.
};

/// Throws when the name is taken.
void RegisterDriver(std::string_view name, RegisteredDriver entry);

Result<RegisteredDriver> FindDriver(std::string_view name);

}  // namespace lumeris::sql
