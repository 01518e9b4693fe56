/*
 * Checks the caller and account types by themselves, without a database or a server. The cases
 * cover cache keys, roles, the limit for updating the time last seen, the JSON form, and the text
 * of a login conflict.
 */
#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "pkg/services/user/model.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::user {
namespace {

using roletype::RoleAdmin;
using roletype::RoleEditor;
using roletype::RoleViewer;

// The cases with several ids fix the order of precedence: a real user comes before an API key, and
// an API key before a service account.
TEST(SignedInUser, EachKindOfIdentityHasItsOwnCacheKey) {
  const std::pair<SignedInUser, std::string_view> cases[] = {
      {{.UserID = 5, .OrgID = 2, .ApiKeyID = 9}, "2-user-5"},
      {{.OrgID = 2, .ApiKeyID = 9}, "2-apikey-9"},
      {{.UserID = 5, .OrgID = 2, .IsServiceAccount = true}, "2-service-5"},
      {{.UserID = 5, .OrgID = 2, .ApiKeyID = 9, .IsServiceAccount = true}, "2-apikey-9"},
  };
  for (const auto& [identity, key] : cases) {
    EXPECT_TRUE(identity.HasUniqueId());
    EXPECT_EQ(MUST(identity.GetCacheKey()), key);
  }
  const SignedInUser anonymous{.OrgID = 2, .IsAnonymous = true};
  EXPECT_FALSE(anonymous.HasUniqueId());
  EXPECT_FAILS(anonymous.GetCacheKey(), ErrNoUniqueID);
}

TEST(SignedInUser, AServerAdministratorHasEveryRole) {
  SignedInUser viewer{.OrgRole = RoleViewer};
  EXPECT_TRUE(viewer.HasRole(RoleViewer));
  EXPECT_FALSE(viewer.HasRole(RoleEditor));
  viewer.IsZephrinAdmin = true;
  EXPECT_TRUE(viewer.HasRole(RoleAdmin));
}

TEST(SignedInUser, LastSeenIsUpdatedAfterMoreThanFiveMinutes) {
  const Time seen = Time::FromUnix(1'700'000'000);
  const SignedInUser recent{.UserID = 1, .LastSeenAt = seen};
  // The limit itself does not count as more than five minutes; one nanosecond later does.
  EXPECT_FALSE(recent.ShouldUpdateLastSeenAt(seen + 5min));
  EXPECT_TRUE(recent.ShouldUpdateLastSeenAt(seen + 5min + 1ns));
  // A user without a recorded time is overdue at once, while a caller without a user id has
  // nothing to update.
  EXPECT_TRUE(SignedInUser{.UserID = 1}.ShouldUpdateLastSeenAt(seen));
  EXPECT_FALSE(SignedInUser().ShouldUpdateLastSeenAt(seen));
}

TEST(SignedInUser, IsSerialisedWithoutItsPermissions) {
  // The flags have all 64 bits set, a number that a double cannot hold exactly, so a detour
  // through floating point would show.
  const SignedInUser original{.UserID = 1,
                              .OrgRole = RoleEditor,
                              .Login = "ann",
                              .HelpFlags1 = {UINT64_MAX},
                              .Permissions = {{1, {{"users:read", {"users:*"}}}}}};
  const auto copy = MUST(json::Unmarshal<SignedInUser>(MUST(json::Marshal(original))));
  EXPECT_EQ(copy.OrgRole, RoleEditor);
  EXPECT_EQ(copy.HelpFlags1, original.HelpFlags1);
  EXPECT_THAT(copy.Permissions, testing::IsEmpty());
  // The empty name is left out because of omitempty, but the avatar address has no such option and
  // appears even when empty.
  EXPECT_EQ(MUST(json::Marshal(copy.ToUserDisplayDTO())), R"({"id":1,"login":"ann","avatarUrl":""})");
}

TEST(User, ALoginConflictListsTheUsers) {
  const Error conflict = errors::Of(ErrCaseInsensitiveLoginConflict{
      {{.ID = 1, .Email = "a@x.org", .Login = "a"}, {.ID = 2, .Email = "b@x.org", .Login = "A"}}});
  // The match comes from Cause, as the payload itself is of another type.
  EXPECT_TRUE(conflict.Is(ErrCaseInsensitive));
  EXPECT_EQ(conflict.Text(),
            "Found a conflict in user login information. 2 users already exist with either the same login or email: "
            "[a (email:a@x.org, id:1), A (email:b@x.org, id:2)].");
}

}  // namespace
}  // namespace lumeris::user
