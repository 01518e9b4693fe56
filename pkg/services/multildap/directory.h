#pragma once

#include "pkg/login/directory.h"

// clang-format off
namespace lumeris {
namespace ldap { class ConfigFile; }
namespace setting { struct Cfg; }
}  // namespace lumeris
// clang-format on

namespace lumeris::multildap {

/// Checks passwords against the servers that the configuration names at that moment.
class Directory final : public login::Directory {
 public:
  Directory(const setting::Cfg& cfg, ldap::ConfigFile& configFile) : cfg(cfg), configFile(configFile) {}

  Result<models::ExternalUserInfo> Login(const Context& ctx, const models::LoginUserQuery& query) override;

 private:
  const setting::Cfg& cfg;
  ldap::ConfigFile& configFile;
};

}  // namespace lumeris::multildap
