#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/context/context.h"
#include "base/tasks/mutex.h"
#include "pkg/models/roletype/roletype.h"

namespace lumeris::setting {
struct Cfg;
}

/// conf/ldap.toml explains the fields of these records.
namespace lumeris::ldap {

/// The names of the attributes that carry a user's details. "dn", in any case, is the entry's distinguished name.
struct AttributeMap {
  std::string Username;
  std::string Name;
  std::string Surname;
  std::string Email;
  std::string MemberOf;
};

struct GroupToOrgRole {
  std::string GroupDN;
  int64_t OrgId = 0;
  std::optional<bool> IsZephrinAdmin;
  /// As written, which need not be a valid role.
  roletype::RoleType OrgRole;

  /// Whether `GroupDN` is "*" or one of the groups, whatever its case.
  bool Matches(std::span<const std::string> groups) const;
};

/// Holds a password: never log one.
struct ServerConfig {
  std::string Host;
  int64_t Port = 0;
  bool UseSSL = false;
  bool StartTLS = false;
  bool SkipVerifySSL = false;
  std::string RootCACert;
  std::string ClientCert;
  std::string ClientKey;
  std::string BindDN;
  std::string BindPassword;
  int64_t Timeout = 0;  ///< Seconds.
  AttributeMap Attr;
  std::string SearchFilter;
  std::vector<std::string> SearchBaseDNs;
  std::string GroupSearchFilter;
  std::string GroupSearchFilterUserAttribute;
  std::vector<std::string> GroupSearchBaseDNs;
  std::vector<GroupToOrgRole> Groups;
  /// For each search, and each bind with a user's own password, so that a server that hangs holds neither a login nor
  /// the shutdown for ever. No key of the file: a longer `Timeout` raises it, but a short one, meant for passing on to
  /// the next host, does not lower it.
  Duration RequestTimeout = std::chrono::seconds(30);
};

struct Config {
  /// In the order in which they are tried.
  std::vector<ServerConfig> Servers;
};

/// The file that [auth.ldap] config_file names. It is read for each use, until a reload has succeeded: from then on
/// only by reloads, until one fails. Safe to use from any thread.
class ConfigFile {
 public:
  explicit ConfigFile(const setting::Cfg& cfg) : cfg(cfg) {}

  bool IsEnabled() const;

  /// Valid, and with its defaults filled in. Null while LDAP is off.
  Result<std::shared_ptr<const Config>> GetConfig(const Context& ctx);

  /// Does nothing while LDAP is off.
  Result<> ReloadConfig(const Context& ctx);

 private:
  std::shared_ptr<const Config> Held();

  const setting::Cfg& cfg;
  tasks::Mutex reading;
  std::mutex holding;
  std::shared_ptr<const Config> held;
};

}  // namespace lumeris::ldap
