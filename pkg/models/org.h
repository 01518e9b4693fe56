#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/records/records.h"
#include "base/time/time.h"
#include "pkg/models/roletype/roletype.h"

namespace lumeris::models {

/// A row of the table "org": one tenant of the console.
struct Org {
  int64_t Id = 0;
  int Version = 0;
  std::string Name;
  std::string Address1;
  std::string Address2;
  std::string City;
  std::string ZipCode;
  std::string State;
  std::string Country;
  Time Created;
  Time Updated;
};
RECORD(Org);

/// A row of the table "org_user": a user's membership in an organisation.
struct OrgUser {
  int64_t Id = 0;
  int64_t OrgId = 0;
  int64_t UserId = 0;
  roletype::RoleType Role;
  Time Created;
  Time Updated;
};
RECORD(OrgUser);

struct OrgDTO {
  int64_t Id = 0;
  std::string Name;
};
RECORD(OrgDTO);

/// One of a user's organisations, with the role held there.
struct UserOrgDTO {
  int64_t OrgId = 0;
  std::string Name;
  roletype::RoleType Role;
};
RECORD(UserOrgDTO);

struct Address {
  std::string Address1;
  std::string Address2;
  std::string City;
  std::string ZipCode;
  std::string State;
  std::string Country;
};
RECORD(Address);

/// Zero and empty fields don't filter.
struct SearchOrgsQuery {
  std::string Query;  ///< The beginning of the name.
  std::string Name;   ///< The whole name.
  int64_t Limit = 0;
  int64_t Page = 0;  ///< From 0.
  std::vector<int64_t> Ids;
};

struct GetOrgByIdQuery {
  int64_t Id = 0;
};

struct GetOrgByNameQuery {
  std::string Name;
};

struct CreateOrgCommand {
  std::string Name;
  int64_t UserId = 0;  ///< Its first administrator.
};
RECORD(CreateOrgCommand);

struct UpdateOrgAddressCommand {
  int64_t OrgId = 0;
  models::Address Address;
};

struct DeleteOrgCommand {
  int64_t Id = 0;
};

}  // namespace lumeris::models
