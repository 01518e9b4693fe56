#pragma once

#include <memory>

#include "plugin-sdk/backend/httpclient/provider.h"

namespace lumeris::httpclient {

using backend::httpclient::Middleware;
using backend::httpclient::Options;

/// Where services get the HTTP clients with which they reach data sources. Usable from any thread.
///
/// Each call makes a new pool of connections, so keep what it returns. Only bad TLS options fail.
class Provider {
 public:
  virtual ~Provider() = default;

  /// A client over such a transport as `GetTransport` gives, with the options' overall time limit.
  virtual Result<http::Client> New(Options options) const = 0;
  virtual Result<http::Client> New() const = 0;

  /// A transport inside the options' middlewares and the provider's.
  virtual Result<http::Sender> GetTransport(Options options) const = 0;
  virtual Result<http::Sender> GetTransport() const = 0;

  virtual Result<net::TLSConfig> GetTLSConfig(Options options) const = 0;
  virtual Result<net::TLSConfig> GetTLSConfig() const = 0;
};

/// The plug-in SDK's provider behind the interface. The server's own comes from `httpclientprovider::New`.
std::unique_ptr<Provider> NewProvider(backend::httpclient::ProviderOptions options = {});

}  // namespace lumeris::httpclient
