#pragma once

#include "plugin-sdk/backend/httpclient/options.h"

// Each call with options makes a new pool of connections: keep what it returns. Only bad TLS options fail.

namespace lumeris::backend::httpclient {

/// A client over `GetTransport(options)`, whose requests may take the options' `Timeout`.
Result<http::Client> New(Options options);
/// The client over the process's shared transport, without a time limit.
http::Client New();

/// A transport inside the options' middlewares. It uses the proxies that the environment names. After a redirect to
/// another server it sends none of the `SecretHeaders`, whoever set them.
Result<http::Sender> GetTransport(Options options);
/// The process's shared transport.
http::Sender GetTransport();

/// What the options' `TLS` says. Does not call `ConfigureTLSConfig`.
Result<net::TLSConfig> GetTLSConfig(const Options& options = {});

}  // namespace lumeris::backend::httpclient
