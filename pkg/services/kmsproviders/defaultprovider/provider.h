#pragma once

#include <memory>

#include "pkg/services/secrets/provider.h"

namespace lumeris::encryption {
class Internal;
}
namespace lumeris::setting {
class Provider;
}

namespace lumeris::defaultprovider {

/// [security] secret_key as it is written.
std::string SecretKey(const setting::Provider& settings);

/// The provider that wraps data keys with `SecretKey`, which it reads at every call.
std::unique_ptr<secrets::Provider> New(const setting::Provider& settings, const encryption::Internal& encryption);

}  // namespace lumeris::defaultprovider
