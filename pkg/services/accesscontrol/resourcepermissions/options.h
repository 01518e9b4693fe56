#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "pkg/services/accesscontrol/permissions_service.h"

namespace lumeris::sqlstore {
class DBSession;
}

/// Permissions on single resources, for any kind of resource. The kinds are in ../ossaccesscontrol.
namespace lumeris::resourcepermissions {

/// Which kinds of holder a kind of resource has.
struct Assignments {
  bool Users = false;
  bool Teams = false;
  bool BuiltInRoles = false;
};
RECORD(Assignments);

/// Fails unless the organisation has the resource.
using ResourceValidator = std::function<Result<>(const Context&, int64_t orgID, std::string_view resourceID)>;

/// Runs in the transaction that is about to write permissions on the resource. It keeps the resource from going, or
/// from getting another id, until the transaction ends, and fails when that has happened since the validation.
using ResourceKeeper = std::function<Result<>(sqlstore::DBSession&, int64_t orgID, std::string_view resourceID)>;

/// The scopes of the resources whose permissions also apply to this one.
using InheritedScopesSolver =
    std::function<Result<std::vector<std::string>>(const Context&, int64_t orgID, std::string_view resourceID)>;

/// Runs in the transaction that has just written the holder's level, the empty one included. A failure undoes it all.
template <class Holder>
using ResourceHookFunc = std::function<Result<>(sqlstore::DBSession&, int64_t orgID, Holder holder,
                                                std::string_view resourceID, std::string_view level)>;
using UserResourceHookFunc = ResourceHookFunc<accesscontrol::User>;
using TeamResourceHookFunc = ResourceHookFunc<int64_t>;
using BuiltinResourceHookFunc = ResourceHookFunc<std::string_view>;

/// One kind of resource. Each of the functions may be absent.
struct Options {
  /// "dashboards" and "uid" make the scope "dashboards:uid:abc", and the action "dashboards.permissions:read".
  std::string Resource;
  std::string ResourceAttribute;
  /// Lists leave out what comes from other than managed roles.
  bool OnlyManaged = false;
  resourcepermissions::ResourceValidator ResourceValidator;
  resourcepermissions::ResourceKeeper ResourceKeeper;
  resourcepermissions::Assignments Assignments;
  /// The actions of each level.
  std::map<std::string, std::vector<std::string>, std::less<>> PermissionsToActions;
  /// For display: the names of the two fixed roles, and their group.
  std::string ReaderRoleName;
  std::string WriterRoleName;
  std::string RoleGroup;
  UserResourceHookFunc OnSetUser;
  TeamResourceHookFunc OnSetTeam;
  BuiltinResourceHookFunc OnSetBuiltInRole;
  resourcepermissions::InheritedScopesSolver InheritedScopesSolver;

  /// What it takes to see, and to change, the permissions on a resource.
  std::string ReadAction() const { return Resource + ".permissions:read"; }
  std::string WriteAction() const { return Resource + ".permissions:write"; }

  /// The names of the levels, by increasing number of actions.
  std::vector<std::string> Levels() const;
};

}  // namespace lumeris::resourcepermissions
