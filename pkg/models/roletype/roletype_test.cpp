/*
 * Tests which roles include which, and how roles are read from JSON and YAML, with texts among
 * them that are no role.
 */
#include "pkg/models/roletype/roletype.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/yaml/yaml.h"

namespace lumeris::roletype {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(RoleType, Order) {
  // Not a valid role, to show that Admin and Editor include it all the same and Viewer does not.
  const RoleType other("Owner");
  const auto includedBy = [&](const RoleType& role) {
    std::vector<RoleType> roles{RoleViewer, RoleEditor, RoleAdmin, other};
    // Erasing keeps the order of the list, which `ElementsAre` depends on.
    std::erase_if(roles, [&](const RoleType& each) { return !role.Includes(each); });
    return roles;
  };
  EXPECT_THAT(includedBy(RoleAdmin), ElementsAre(RoleViewer, RoleEditor, RoleAdmin, other));
  EXPECT_THAT(includedBy(RoleEditor), ElementsAre(RoleViewer, RoleEditor, other));
  EXPECT_THAT(includedBy(RoleViewer), ElementsAre(RoleViewer));
  // A role without text is equal to none of the four, so it includes none.
  EXPECT_THAT(includedBy(RoleType()), IsEmpty());

  EXPECT_THAT(RoleAdmin.Children(), ElementsAre(RoleEditor, RoleViewer));
  EXPECT_THAT(RoleEditor.Children(), ElementsAre(RoleViewer));
  EXPECT_THAT(RoleEditor.Parents(), ElementsAre(RoleAdmin));
  EXPECT_THAT(RoleViewer.Parents(), ElementsAre(RoleEditor, RoleAdmin));
  EXPECT_THAT(other.Parents(), IsEmpty());
}

TEST(RoleType, IsReadAsPeopleWriteIt) {
  EXPECT_EQ(MUST(json::Unmarshal<RoleType>(R"("editor")")), RoleEditor);
  EXPECT_EQ(MUST(json::Unmarshal<RoleType>(R"("")")), RoleViewer);
  // Null changes nothing, so the new role stays without text and does not become Viewer.
  EXPECT_EQ(MUST(json::Unmarshal<RoleType>("null")), RoleType());
  EXPECT_FALSE(json::Unmarshal<RoleType>("1").Ok());

  RoleType role;
  // Reads into an existing role, so that the next line can check what a failed reading leaves
  // behind.
  EXPECT_FAILS(json::Unmarshal(R"("aDMIN")", role), "invalid role value: ADMIN");
  EXPECT_EQ(role.String(), "ADMIN");
  // Replaces the refused text, so one failure does not spoil the next reading.
  EXPECT_OK(yaml::Unmarshal("admin", role));
  EXPECT_EQ(MUST(json::Marshal(role)), R"("Admin")");
}

}  // namespace
}  // namespace lumeris::roletype
