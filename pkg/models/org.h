#pragma once

#include <cstdint>
#include <string>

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

}  // namespace lumeris::models
