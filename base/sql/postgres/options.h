#pragma once

#include <functional>
#include <map>
#include <string>

#include "base/context/context.h"

/// libpq's connection options. Only for the driver.
namespace lumeris::sql::postgres {

using Options = std::map<std::string, std::string, std::less<>>;

/// The options that a data source sets.
Result<Options> ParseOptions(std::string_view dataSource);

/// Adds the addresses of the host, so that libpq need not look it up in a way that no context can end.
Result<Options> WithHostAddresses(const Context& ctx, Options options);

/// The option "connect_timeout", which libpq leaves to those who connect without blocking.
Instant ConnectDeadline(const Options& options);

}  // namespace lumeris::sql::postgres
