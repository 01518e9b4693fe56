#pragma once

#include <map>
#include <string>

namespace lumeris::social {

/// The OAuth providers through which users can sign in. Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  /// Whether it is enabled, for the key of each provider that the server knows.
  virtual std::map<std::string, bool> GetOAuthProviders() const = 0;
};

}  // namespace lumeris::social
