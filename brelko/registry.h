#pragma once

#include <functional>
#include <memory>
#include <string_view>

#include "base/errors/result.h"
#include "brelko/uri.h"

/// The two process-wide registries through which an engine finds its dialect: a driver name gives
/// a parser, the parser names the database type, and the type gives the dialect. Both hold the
/// built-in entries from their first use on and may be used from any thread.
namespace lumeris::brelko {

class Dialect;

/// Reads the data-source strings of one driver. Its errors never quote the string, which holds a password.
class Driver {
 public:
  virtual ~Driver() = default;
  virtual Result<Uri> Parse(std::string_view driverName, std::string_view dataSourceName) const = 0;
};

/// Throws without a parser and for a name that is taken.
void RegisterDriver(std::string_view driverName, std::unique_ptr<const Driver> driver);

/// The parser of exactly that name, which lives as long as the process; null when there is none.
const Driver* QueryDriver(std::string_view driverName);

using DialectFactory = std::function<std::unique_ptr<Dialect>()>;

/// Replaces an earlier factory of the type, whose letter case does not count. Throws without a factory.
void RegisterDialect(std::string_view dbType, DialectFactory factory);

/// A new dialect, still to be initialised; null for an unknown type.
std::unique_ptr<Dialect> QueryDialect(std::string_view dbType);

/// Sets the schema of the PostgreSQL engines opened from now on: "public" at first, empty for
/// whatever the connection's search path finds.
void SetDefaultPostgresSchema(std::string_view schema);
std::string DefaultPostgresSchema();

}  // namespace lumeris::brelko
