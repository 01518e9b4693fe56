#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/models/org.h"
#include "pkg/models/org_user.h"
#include "pkg/models/user.h"

namespace lumeris::org {

/// Only `GetIDForNewUser` fails with this one. Everywhere else it is `models::ErrOrganizationNotFound`.
inline constexpr errors::Named ErrOrgNotFound{"organization not found"};

struct UpdateOrgCommand {
  std::string Name;  ///< An empty one changes nothing.
  int64_t OrgId = 0;
};

struct GetOrgIDForNewUserCommand {
  std::string Email;
  std::string Login;
  int64_t OrgID = 0;
  std::string OrgName;
  bool SkipOrgSetup = false;
};

/// The organisations and their members. Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  // Organisations. An unknown one is `models::ErrOrganizationNotFound`, and a name that another one has is
  // `models::ErrOrganizationNameTaken`.

  /// The organisation that a new user is to join; -1 with `SkipOrgSetup`. Under [users] auto_assign_org it is the one
  /// of the command, or else the configured one. Otherwise a new one with the command's name. Without a name it is
  /// named after the address or login, with a number behind it if that is taken.
  virtual Result<int64_t> GetIDForNewUser(const Context& ctx, const GetOrgIDForNewUserCommand& command) = 0;

  /// Under [users] auto_assign_org the configured organisation, which is made again if it is the main one and has been
  /// deleted. Otherwise a new one of that name.
  virtual Result<int64_t> GetOrCreate(const Context& ctx, std::string_view orgName) = 0;

  /// With the user as its Admin.
  virtual Result<models::Org> CreateWithMember(const Context& ctx, const models::CreateOrgCommand& command) = 0;

  virtual Result<models::Org> GetByID(const Context& ctx, const models::GetOrgByIdQuery& query) = 0;
  virtual Result<models::Org> GetByNameHandler(const Context& ctx, const models::GetOrgByNameQuery& query) = 0;

  /// Outside any transaction.
  virtual Result<models::Org> GetByName(std::string_view name) = 0;

  virtual Result<std::vector<models::OrgDTO>> Search(const Context& ctx, const models::SearchOrgsQuery& query) = 0;

  /// By name, whatever its case.
  virtual Result<std::vector<models::UserOrgDTO>> GetUserOrgList(const Context& ctx,
                                                                 const models::GetUserOrgListQuery& query) = 0;

  virtual Result<> UpdateOrg(const Context& ctx, const UpdateOrgCommand& command) = 0;

  /// Empty parts of the address stay as they are. An unknown organisation is no error.
  virtual Result<> UpdateAddress(const Context& ctx, const models::UpdateOrgAddressCommand& command) = 0;

  /// With its memberships, invitations, dashboards, data sources, API keys, alerts, annotations and stored values.
  virtual Result<> Delete(const Context& ctx, const models::DeleteOrgCommand& command) = 0;

  // Members. A change that would leave an organisation without an Admin fails with `models::ErrLastOrganizationAdmin`.

  virtual Result<> AddOrgUser(const Context& ctx, const models::AddOrgUserCommand& command) = 0;
  virtual Result<> UpdateOrgUser(const Context& ctx, const models::UpdateOrgUserCommand& command) = 0;
  virtual Result<> RemoveOrgUser(const Context& ctx, const models::RemoveOrgUserCommand& command) = 0;

  /// Gives a member the role if it is above the present one.
  virtual Result<> RaiseOrgUserRole(const Context& ctx, const models::UpdateOrgUserCommand& command) = 0;

  /// By address, without service accounts.
  virtual Result<std::vector<models::OrgUserDTO>> GetOrgUsers(const Context& ctx,
                                                              const models::GetOrgUsersQuery& query) = 0;

  /// The same in pages. Fills `TotalCount` and `OrgUsers`.
  virtual Result<models::SearchOrgUsersQueryResult> SearchOrgUsers(const Context& ctx,
                                                                   const models::SearchOrgUsersQuery& query) = 0;

  /// Adds the row itself, without any check, and returns the number of rows.
  virtual Result<int64_t> InsertOrgUser(const Context& ctx, const models::OrgUser& membership) = 0;
};

}  // namespace lumeris::org
