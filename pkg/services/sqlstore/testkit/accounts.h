#pragma once

#include <string>
#include <vector>

#include "base/testkit/expect.h"
#include "pkg/models/org_user.h"
#include "pkg/services/sqlstore/testkit/rows.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/services/user/model.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::sqlstore::testkit {

/// A store with the first administrator, "admin", in "Main Org.", which new users join as Viewers.
class AccountsTest : public StoreTest {
 protected:
  static constexpr int64_t AdminID = 1;
  static constexpr int64_t MainOrgID = 1;

  explicit AccountsTest(localcache::CacheService* cache = nullptr) : StoreTest(cache) {
    around.Cfg.AutoAssignOrgRole = "Viewer";
    MUST(store.Reset());
  }

  /// The address is the login at example.org, unless one is given.
  int64_t NewUser(const std::string& login, user::CreateUserCommand command = {});

  /// With the first administrator as its Admin.
  int64_t NewOrg(std::string_view name);

  void Join(int64_t userID, int64_t orgID, const roletype::RoleType& role);

  /// The row as it is stored.
  user::User StoredUser(int64_t userID);

  /// Somebody in "Main Org." with these permissions.
  static user::SignedInUser Holder(user::ScopesByAction permissions);

  /// From now on, keeps the events of a type that are published.
  template <class Event>
  std::shared_ptr<const std::vector<Event>> Listen() {
    auto heard = std::make_shared<std::vector<Event>>();
    around.Bus.AddEventListener<Event>([heard](const Context&, const Event& event) -> Result<> {
      heard->push_back(event);
      return {};
    });
    return heard;
  }
};

/// One field of each record, for comparing lists.
template <class Record, class Field>
std::vector<Field> Pluck(const std::vector<Record>& records, Field Record::* field) {
  std::vector<Field> values;
  for (const Record& record : records) {
    values.push_back(record.*field);
  }
  return values;
}

}  // namespace lumeris::sqlstore::testkit
