/*
 * Runs the four resolvers against a store on SQLite that holds a folder, a dashboard in it, one at
 * the root and one whose folder is missing. The cases cover the scopes found, the malformed ones
 * that are refused, and the errors that come from the store.
 */
#include "pkg/services/dashboards/scope_resolvers.h"

#include "pkg/services/accesscontrol/scope.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/dashboards/testkit/store.h"

namespace lumeris::dashboards {
namespace {

using Scopes = std::vector<std::string>;

class ScopeResolversTest : public testkit::DashboardsTest {
 protected:
  /// By the resolver of the scope's prefix, or by the first one if none has it.
  Result<Scopes> Resolve(const std::string& scope, int64_t orgID = 1) {
    // Made anew for each call, from the store of the running test.
    const ScopeResolver resolvers[] = {NewFolderNameScopeResolver(*dashboards), NewFolderIDScopeResolver(*dashboards),
                                       NewDashboardIDScopeResolver(*dashboards),
                                       NewDashboardUIDScopeResolver(*dashboards)};
    const auto fits = [&](const ScopeResolver& resolver) { return scope.starts_with(resolver.Prefix); };
    const auto found = std::ranges::find_if(resolvers, fits);
    return (found == std::end(resolvers) ? resolvers[0] : *found).Resolve(ctx, orgID, scope);
  }
};
INSTANTIATE_TEST_SUITE_P(, ScopeResolversTest, ::testing::Values("sqlite3"));

TEST_P(ScopeResolversTest, FindTheScopesWithUids) {
  // The colon in the title would break a resolver that splits the scope at colons.
  const models::Dashboard folder = Save("My: folder", {.IsFolder = true});
  const models::Dashboard inside = Save("Inside", {.FolderId = folder.Id});
  const models::Dashboard top = Save("Top");
  const models::Dashboard lost = Save("Lost");
  // Written straight into the table, to get a dashboard that points at a folder without a row.
  MUST(store.NewSession(ctx).Exec("UPDATE dashboard SET folder_id = 999 WHERE id = ?", lost.Id));
  const std::string folderScope = "folders:uid:" + folder.Uid;
  const std::pair<std::string, Scopes> found[] = {
      {"folders:name:My: folder", {folderScope}},
      {text::Format("folders:id:%d", folder.Id), {folderScope}},
      {"folders:id:0", {"folders:uid:general"}},
      {text::Format("dashboards:id:%d", inside.Id), {"dashboards:uid:" + inside.Uid, folderScope}},
      {"dashboards:uid:" + top.Uid, {"dashboards:uid:" + top.Uid, "folders:uid:general"}},
  };
  for (const auto& [scope, expected] : found) {
    EXPECT_EQ(MUST(Resolve(scope)), expected);
  }
  // No resolver has the prefix of "teams:id:1", so the first one gets it and must refuse it
  // itself.
  for (const char* scope :
       {"folders:name:", "folders:id:", "folders:id:x", "dashboards:id:abc", "dashboards:uid:", "teams:id:1"}) {
    EXPECT_FAILS(Resolve(scope), accesscontrol::ErrInvalidScope) << scope;
  }
  // "Top" is the title of a dashboard, which a look-up of folders must not find.
  EXPECT_FAILS(Resolve("folders:name:Top"), ErrFolderNotFound);
  // The dashboard itself exists; the error comes from its folder 999.
  EXPECT_FAILS(Resolve("dashboards:uid:" + lost.Uid), ErrFolderNotFound);
  // The same uid resolves in organisation 1 above, so only the organisation makes the difference.
  EXPECT_FAILS(Resolve("dashboards:uid:" + top.Uid, 2), ErrDashboardNotFound);
}

}  // namespace
}  // namespace lumeris::dashboards
