/*
 * Pins the exact JSON of roles, including field order and omitted fields, and the names they get
 * for people and for the log. The expected texts are compared whole, so a change to a role's field
 * descriptions shows up here.
 */
#include "pkg/services/accesscontrol/role.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "pkg/services/accesscontrol/fixed_roles.h"

namespace lumeris::accesscontrol {
namespace {

TEST(RoleTest, IsWrittenWithItsDisplayNameAndWhetherItIsGlobal) {
  // The times are never set, so the role and its permission share this text for the zero time.
  const std::string times = R"("updated":"0001-01-01T00:00:00Z","created":"0001-01-01T00:00:00Z")";
  const RoleDTO custom{.Name = "custom:a", .Permissions = Allow({"a:b"}, "a:*"), .Delegatable = false, .OrgID = 2};
  EXPECT_EQ(MUST(json::Marshal(custom)),
            R"({"version":0,"uid":"","name":"custom:a","displayName":"custom:a","description":"","group":"",)"
            R"("permissions":[{"action":"a:b","scope":"a:*",)" +
                times + R"(}],"delegatable":false,)" + times + R"(,"global":false})");
  // The same role without its DTO: the display name stays empty, as only RoleDTO falls back to the
  // name, and "hidden" is written though false.
  EXPECT_EQ(MUST(json::Marshal(custom.Role())),
            R"({"version":0,"uid":"","name":"custom:a","displayName":"","group":"","description":"","hidden":false,)" +
                times + R"(,"global":false})");
  EXPECT_EQ(MUST(json::Marshal(BuildBasicRoleDefinitions().at("Lumeris Admin"))),
            R"({"version":1,"uid":"basic_zephrin_admin","name":"basic:zephrin_admin","displayName":"Lumeris Admin",)"
            R"("description":"Lumeris Admin role","group":"Basic","hidden":true,)" +
                times + R"(,"global":true})");
}

TEST(RoleTest, IsNamedForPeopleAndForTheLog) {
  const std::tuple<RoleDTO, std::string_view, std::string_view> cases[] = {
      {{.Name = "fixed:org.users:writer:"}, "org.users writer", "[Global Role:fixed:org.users:writer:]"},
      {{.UID = "u", .Name = "fixed:a", .DisplayName = "A", .OrgID = 2}, "A", "[OrgId:2 RoleUID:u]"},
  };
  for (const auto& [role, displayName, logID] : cases) {
    EXPECT_EQ(role.GetDisplayName(), displayName);
    EXPECT_EQ(role.LogID(), logID);
  }
}

}  // namespace
}  // namespace lumeris::accesscontrol
