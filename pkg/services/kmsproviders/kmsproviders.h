#pragma once

#include "pkg/services/secrets/provider.h"

namespace lumeris::kmsproviders {

/// The provider that wraps data keys with the server's secret key.
inline constexpr std::string_view Default = "secretKey.v1";

/// The registry of key providers.
class Service {
 public:
  virtual ~Service() = default;

  virtual Result<secrets::Providers> Provide() const = 0;
};

/// Old settings and rows name the default provider without its key.
inline secrets::ProviderID NormalizeProviderID(const secrets::ProviderID& id) {
  return id.String() == "secretKey" ? secrets::ProviderID(Default) : id;
}

}  // namespace lumeris::kmsproviders
