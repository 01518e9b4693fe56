#pragma once

#include <memory>
#include <vector>

#include "base/jose/key.h"
#include "pkg/services/auth/jwt/auth.h"

namespace lumeris::jwt {

/// Where the keys come from. Safe to use from any thread.
class KeySet {
 public:
  virtual ~KeySet() = default;

  /// The keys with exactly this id, which may be none.
  virtual Result<std::vector<jose::Key>> Key(const Context& ctx, std::string_view id) const = 0;
};

std::unique_ptr<KeySet> FixedKeySet(std::vector<jose::Key> keys);

/// The one of key_file, jwk_set_file and jwk_set_url that is set.
Result<std::unique_ptr<KeySet>> ConfiguredKeySet(const setting::Cfg& cfg, remotecache::RemoteCache& cache,
                                                 const tasks::Clock& clock, http::Sender transport);

}  // namespace lumeris::jwt
