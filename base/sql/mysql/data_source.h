#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/errors/result.h"
#include "base/time/zone.h"

namespace lumeris::sql::mysql {

/// A connection text: "user:password@tcp(host:port)/database?name=value&name=value", or with "unix(path)".
///
/// Everything but the slash may be left out. The password is taken as it stands and ends at the last "@" before the
/// last slash. Values of parameters are escaped as in a URL's query; so that every user, address and database can be
/// written, "escaped=true" says that these are escaped too, as in a URL's path.
struct DataSource {
  std::string User;
  std::string Password;
  std::string Host = "127.0.0.1";
  int Port = 3306;
  std::string Socket;  ///< The path of a Unix socket, used in place of host and port.
  std::string Database;

  bool Escaped = false;  ///< "escaped": how the text was written.

  std::string Charset = "utf8mb4";  ///< "charset", or the one that "collation" belongs to.
  std::string Collation;            ///< "collation"
  /// "tls": empty or "false" for none, "true", "skip-verify", or a name given to `RegisterTLS`.
  std::string TLS;
  bool ParseTime = false;                ///< "parseTime": dates and timestamps come back as times.
  const Zone* Location = nullptr;        ///< "loc": the zone of stored times; none is the process's.
  bool AllowNativePasswords = true;      ///< "allowNativePasswords"
  bool AllowCleartextPasswords = false;  ///< "allowCleartextPasswords"
  Duration Timeout{};                    ///< "timeout": for connecting; 0 is none.

  /// All other parameters, in their order: session variables with the SQL expressions to set them to.
  std::vector<std::pair<std::string, std::string>> Variables;
};

/// Its errors never repeat the text.
Result<DataSource> ParseDataSource(std::string_view text);

}  // namespace lumeris::sql::mysql
