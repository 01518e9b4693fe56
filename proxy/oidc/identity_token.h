#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/http/client.h"
#include "base/jose/key.h"
#include "base/json/value.h"
#include "base/time/time.h"

namespace lumeris::oidc {

/// What an OpenID provider says of itself.
struct Provider {
  std::string Issuer;
  std::string KeysURL;
  std::vector<std::string> Algorithms;  ///< With which it may sign identity tokens.
};

/// Reads the discovery document of the provider, which must name exactly this issuer.
Result<Provider> Discover(const Context& ctx, const http::Client& via, std::string_view issuer);

/// The keys of a provider. To build them takes longer than to use them, so they are kept while their text stays the
/// same. Safe to use from many tasks at once.
class KeySet {
 public:
  using Keys = std::shared_ptr<const std::vector<jose::Key>>;

  Result<Keys> Read(std::string text);

 private:
  std::mutex mutex;
  std::string lastText;
  Keys lastKeys;
};

/// The claims of an identity token that the provider has signed for `audience`, and that has not expired. Fetches the
/// provider's keys into `keys`.
Result<json::Value> VerifyIdentityToken(const Context& ctx, const http::Client& via, const Provider& provider,
                                        KeySet& keys, std::string_view audience, Time now, std::string_view token);

}  // namespace lumeris::oidc
