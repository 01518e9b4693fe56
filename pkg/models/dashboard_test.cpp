/*
 * Checks how dashboard rows are built from JSON models and changed by commands, together with the
 * slugs, URLs, permission entries, thumbnail values and search hits around them. A row and its
 * JSON model repeat some values, such as uid and version, so several tests compare both. URLs
 * depend on the process settings, which one test replaces for itself.
 */
#include "pkg/models/dashboard.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "pkg/models/dashboard_acl.h"
#include "pkg/models/dashboard_thumbnail.h"
#include "pkg/models/dashboard_urls.h"
#include "pkg/models/folder.h"
#include "pkg/models/search_hit.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::models {
namespace {

using testing::ElementsAre;
using testing::Field;

Dashboard FromJson(std::string_view model) {
  return NewDashboardFromJson(MUST(simplejson::NewJson(model)));
}

// A model counts as existing only with an id or uid and a version that is a number; the text "3"
// won't do. Otherwise the version becomes 0 and Created is set. An id must not pass through a
// double: 9007199254740993 is 2^53 + 1, which a double can't hold. 12.9 is cut to 12, and 1e300
// stops at INT64_MAX.
TEST(Dashboard, AModelWithIdentityAndVersionIsAnExistingOne) {
  const struct {
    std::string_view model;
    int64_t id;
    int64_t version;
    bool isNew;
  } cases[] = {
      {R"({"version": 5})", 0, 0, true},
      {R"({"id": null, "uid": null, "version": 5})", 0, 0, true},
      {R"({"uid": "a"})", 0, 0, true},
      {R"({"uid": "a", "version": "3"})", 0, 0, true},
      {R"({"uid": "a", "version": 3})", 0, 3, false},
      {R"({"id": 12.9, "version": 3})", 12, 3, false},
      {R"({"id": 9007199254740993, "version": 3})", 9007199254740993, 3, false},
      {R"({"id": 1e300, "version": 3})", INT64_MAX, 3, false},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.model);
    const Dashboard dashboard = FromJson(each.model);
    EXPECT_EQ(dashboard.Id, each.id);
    EXPECT_EQ(dashboard.Version, each.version);
    // The fallback of -1 differs from each expected version, so a model without one fails here
    // instead of passing for 0.
    EXPECT_EQ(dashboard.Data.Get("version").MustInt(-1), each.version);
    EXPECT_EQ(!dashboard.Created.IsZero(), each.isNew);
    EXPECT_FALSE(dashboard.Updated.IsZero());
  }
}

TEST(Dashboard, ASaveCommandTakesFromClientsOnlyWhatIsTheirs) {
  auto command = MUST(json::Unmarshal<SaveDashboardCommand>(
      R"({"dashboard": {"title": "My Dash", "uid": "u", "veskId": 7, "tags": ["a"]},
          "folderId": 4, "orgId": 9, "pluginId": "p"})"));
  // The orgId and pluginId of the request leave no trace. With no user set, UpdatedBy is -1. The
  // permission check gets folder 4, as this model has no id of its own.
  const Dashboard dashboard = command.GetDashboardModel();
  EXPECT_EQ(dashboard.Title, "My Dash");
  EXPECT_EQ(dashboard.Slug, "my-dash");
  EXPECT_EQ(dashboard.Uid, "u");
  EXPECT_EQ(dashboard.VeskId, 7);
  EXPECT_THAT(dashboard.GetTags(), ElementsAre("a"));
  EXPECT_EQ(dashboard.GetDashboardIdForSavePermissionCheck(), 4);
  EXPECT_EQ(dashboard.UpdatedBy, -1);
  EXPECT_EQ(dashboard.OrgId, 0);
  EXPECT_EQ(dashboard.PluginId, "");

  command.OrgId = 2;
  command.UserId = 3;
  EXPECT_EQ(command.GetDashboardModel().OrgId, 2);
  EXPECT_EQ(command.GetDashboardModel().UpdatedBy, 3);
}

TEST(Dashboard, AFolderUpdateKeepsRowAndModelAlike) {
  Dashboard row = NewDashboardFolder("Old");
  EXPECT_EQ(MUST(row.Data.Encode()), R"({"schemaVersion":17,"title":"Old","version":0})");
  row.SetId(8);
  row.SetUid("kept");

  // Without a uid in the command, "kept" stays. The title loses its outer spaces and newline.
  UpdateFolderCommand{.Title = "  New name\n", .Version = 2}.UpdateDashboardModel(row, 5, 6);
  EXPECT_EQ(MUST(row.Data.Encode()), R"({"id":8,"schemaVersion":17,"title":"New name","uid":"kept","version":2})");
  EXPECT_EQ(row.OrgId, 5);

  // A given uid replaces the old one, and the folder's URL follows the new uid and title.
  UpdateFolderCommand{.Uid = "new", .Title = "New name", .Version = 3}.UpdateDashboardModel(row, 5, 6);
  const Folder folder = DashboardToFolder(row);
  EXPECT_EQ(folder.Title, "New name");
  EXPECT_EQ(folder.Url, "/dashboards/f/new/new-name");
  EXPECT_EQ(folder.Version, 3);
  EXPECT_EQ(folder.UpdatedBy, 6);
}

TEST(Dashboard, ATitleOfSymbolsStillHasASlug) {
  EXPECT_EQ(SlugifyTitle("!!!"), "ISEh");
  EXPECT_EQ(SlugifyTitle("???#"), "Pz8_Iw");
  EXPECT_EQ(SlugifyTitle(""), "");
}

TEST(Dashboard, UrlsLieUnderTheRootUrl) {
  const testkit::ScopedProcessSettings settings;
  // This one ends with a slash and the sub-path doesn't; the URL builders rely on both.
  settings->AppUrl = "https://example.org/console/";
  settings->AppSubUrl = "/console";
  EXPECT_EQ(FromJson(R"({"uid": "abc", "title": "My Dash"})").GetUrl(), "/console/d/abc/my-dash");
  EXPECT_EQ(GetKioskModeDashboardUrl("abc", "my-dash", ThemeLight), "/console/d/abc/my-dash?kiosk&theme=light");
  EXPECT_EQ(GetFullDashboardUrl("abc", "my-dash"), "https://example.org/console/d/abc/my-dash");
}

// The permission plays no part: View and Admin for user 7 are duplicates. An equal role doesn't
// match when one side names a user, and two entries without a subject don't match either.
TEST(DashboardACL, EntriesForTheSameSubjectAreDuplicates) {
  using roletype::RoleEditor;
  const struct {
    DashboardACLInfoDTO left, right;
    bool duplicate;
  } cases[] = {
      {{.Role = RoleEditor}, {.Role = RoleEditor}, true},
      {{.Role = RoleEditor}, {.Role = roletype::RoleViewer}, false},
      {{.Role = RoleEditor}, {.UserId = 7, .Role = RoleEditor}, false},
      {{.UserId = 7, .Permission = PermissionType::View}, {.UserId = 7, .Permission = PermissionType::Admin}, true},
      {{.TeamId = 7}, {.TeamId = 7}, true},
      {{.UserId = 7}, {.TeamId = 7}, false},
      {{.UserId = 7}, {.UserId = 8}, false},
      {{}, {}, false},
  };
  for (const auto& each : cases) {
    EXPECT_EQ(each.left.IsDuplicateOf(each.right), each.duplicate) << MUST(json::Marshal(each.right));
  }
}

TEST(Thumbnail, ValuesFromClientsAreChecked) {
  EXPECT_EQ(MUST(json::Unmarshal<ThumbnailState>(R"("locked")")), ThumbnailStateLocked);
  // The raw string holds JSON with its own quotes, here an empty JSON string.
  EXPECT_EQ(MUST(json::Unmarshal<ThumbnailState>(R"("")")), ThumbnailStateDefault);
  EXPECT_FAILS(json::Unmarshal<ThumbnailState>(R"("old")"),
               "JSON validation error: invalid thumbnail state value: old");
  // A number fails as the wrong JSON type, before it is compared with the known states.
  EXPECT_FALSE(json::Unmarshal<ThumbnailState>("1").Ok());

  EXPECT_EQ(MUST(ParseThumbnailKind("thumb")), ThumbnailKindThumb);
  EXPECT_FAILS(ParseThumbnailKind("large"), "unknown thumbnail kind large");
  EXPECT_EQ(MUST(ParseTheme("dark")), ThemeDark);
  EXPECT_FAILS(ParseTheme("Dark"), "unknown theme Dark");
}

// "Zeta" leads as a folder though its title sorts last. Ignoring case puts "alpha" before "Beta";
// by bytes, "B" (66) would precede "a" (97).
TEST(Hit, FoldersComeFirstThenTitlesInAnyCase) {
  HitList hits{{.Title = "Beta", .Type = HitTypeDashboard},
               {.Title = "Zeta", .Type = HitTypeFolder},
               {.Title = "alpha", .Type = HitTypeDashboard}};
  Sort(hits);
  EXPECT_THAT(hits, ElementsAre(Field(&Hit::Title, "Zeta"), Field(&Hit::Title, "alpha"), Field(&Hit::Title, "Beta")));
  EXPECT_EQ(MUST(json::Marshal(hits[0])),
            R"({"id":0,"uid":"","title":"Zeta","uri":"","url":"","slug":"","type":"dash-folder","tags":[],)"
            R"("isStarred":false,"sortMeta":0})");
}

}  // namespace
}  // namespace lumeris::models
