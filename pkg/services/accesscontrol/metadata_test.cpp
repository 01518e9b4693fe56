/*
 * Checks the metadata maps against permissions written out by hand, with no store or server
 * involved.
 */
#include "pkg/services/accesscontrol/metadata.h"

#include "base/testkit/expect.h"
#include "pkg/services/accesscontrol/permissions.h"

namespace lumeris::accesscontrol {
namespace {

TEST(MetadataTest, GivesEachResourceTheActionsThatReachIt) {
  // "folders:*" reaches all three ids, the empty one too. "folders:uid:unlisted" isn't asked for,
  // "folders:id:*" lies beside the prefix, and "folders:uid:" ends where an id would begin, so
  // "delete" shows up nowhere.
  const user::SignedInUser user =
      BackgroundUser("job", 2, roletype::RoleViewer,
                     ConcatPermissions({Allow({"read"}, "folders:*"), Allow({"write", "share"}, "folders:uid:f1"),
                                        Allow({"write"}, "folders:uid:a:b"), Allow({"write"}, "folders:uid:unlisted"),
                                        Allow({"delete"}, "folders:id:*"), Allow({"delete"}, "folders:uid:")}));
  const user::PermissionSet& permissions = user.Permissions.at(2);
  const std::map<std::string, Metadata> expected{{"f1", {{"read", true}, {"share", true}, {"write", true}}},
                                                 {"a:b", {{"read", true}, {"write", true}}},
                                                 {"", {{"read", true}}}};
  EXPECT_EQ(GetResourcesMetadata(permissions, "folders:uid:", {"f1", "a:b", ""}), expected);
  // No scope matches this prefix, so "f1" is missing altogether instead of having an empty map.
  EXPECT_THAT(GetResourcesMetadata(permissions, "teams:id:", {"f1"}), testing::IsEmpty());
}

TEST(MetadataTest, MergesOnlyActionsWithThePrefix) {
  EXPECT_EQ(MergeMeta("teams", {{"a", true}}, {{"teams:read", true}, {"users:read", true}}),
            (Metadata{{"a", true}, {"teams:read", true}}));
}

}  // namespace
}  // namespace lumeris::accesscontrol
