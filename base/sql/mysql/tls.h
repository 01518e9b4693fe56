#pragma once

#include <functional>
#include <optional>
#include <string_view>

#include "base/errors/result.h"
#include "base/net/tls_config.h"

namespace lumeris::sql::mysql {

struct TLSSettings {
  /// Without a `ServerName` the certificate must hold the data source's host.
  net::TLSConfig Config;
  /// Called for each new connection, so that a renewed certificate is used without a restart. Its failure counts
  /// only when the server refuses a client without a certificate.
  std::function<Result<net::KeyPair>()> LoadClientCertificate;
};

/// Makes the settings known as "tls=NAME" to the data sources that are opened from now on, in place of earlier
/// ones of that name. Safe to call from any thread.
Result<> RegisterTLS(std::string_view name, TLSSettings settings);

/// What the "tls" parameter of a data source stands for; nothing for a connection without TLS.
Result<std::optional<TLSSettings>> FindTLS(std::string_view parameter);

}  // namespace lumeris::sql::mysql
