#pragma once

#include <string_view>

#include "pkg/services/contexthandler/identity_method.h"
#include "pkg/services/contexthandler/last_use.h"
#include "pkg/services/contexthandler/verified_keys.h"

// clang-format off
namespace lumeris {
namespace apikey { class Service; struct APIKey; }
namespace tracing { class Tracer; }
namespace user { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::contexthandler {

/// A plain API key or a service account's token in the "Authorization" field: after "Bearer", or as the password of the
/// user "api_key". It acts in its own organisation, whichever the request asks for. Its row is read for each request,
/// so a key that is deleted or revoked ends at once.
class APIKeyMethod final : public IdentityMethod {
 public:
  struct Services {
    const tasks::Clock& Clock;
    tracing::Tracer& Tracer;
    apikey::Service& APIKeys;
    user::Service& Users;
  };

  explicit APIKeyMethod(const Services& services);

  bool Identify(models::ReqContext& c, int64_t orgID) override;

 private:
  /// A few megabytes at the most.
  static constexpr size_t RememberedKeys = 10'000;

  /// Each returns the row whose secret `presented` holds.
  Result<apikey::APIKey> FindPrefixed(const Context& ctx, std::string_view presented);
  Result<apikey::APIKey> FindLegacy(const Context& ctx, std::string_view presented);

  void SignInOrRefuse(models::ReqContext& c, const apikey::APIKey& key);
  void SignInAsServiceAccount(models::ReqContext& c, int64_t serviceAccountID, int64_t orgID) const;

  const Services services;
  VerifiedKeys verified{RememberedKeys};
  LastUseStamps stamps;
};

}  // namespace lumeris::contexthandler
