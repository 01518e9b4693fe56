/*
 * Puts the plug-in SDK's provider behind the `Provider` interface. Each call is forwarded to the
 * one object that the adapter owns, and its result or error comes back unchanged.
 */
#include "pkg/infra/httpclient/provider.h"

namespace lumeris::httpclient {
namespace {

class SDKProvider final : public Provider {
 public:
  explicit SDKProvider(backend::httpclient::Provider provider) : provider(std::move(provider)) {}

  Result<http::Client> New(Options options) const override { return provider.New(std::move(options)); }
  // Calls without options go to the SDK's own overload, which leaves the choice of defaults to it.
  Result<http::Client> New() const override { return provider.New(); }

  Result<http::Sender> GetTransport(Options options) const override {
    return provider.GetTransport(std::move(options));
  }
  Result<http::Sender> GetTransport() const override { return provider.GetTransport(); }

  Result<net::TLSConfig> GetTLSConfig(Options options) const override {
    return provider.GetTLSConfig(std::move(options));
  }
  Result<net::TLSConfig> GetTLSConfig() const override { return provider.GetTLSConfig(); }

 private:
  // Constant after construction, so the adapter adds no changing state to calls from several
  // threads.
  const backend::httpclient::Provider provider;
};

}  // namespace

std::unique_ptr<Provider> NewProvider(backend::httpclient::ProviderOptions options) {
  return std::make_unique<SDKProvider>(backend::httpclient::NewProvider(std::move(options)));
}

}  // namespace lumeris::httpclient
