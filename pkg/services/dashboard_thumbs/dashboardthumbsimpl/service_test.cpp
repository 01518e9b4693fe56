/*
 * Runs the thumbnail service against a test server's store, on each of the databases set up for
 * it. Dashboards are made through the HTTP API, so that they get real versions, and thumbnails
 * through the service itself. The first test follows one thumbnail from missing to saved, locked
 * and replaced; the second makes a dashboard for each reason to be stale or not and compares the
 * lists.
 */
#include "pkg/services/dashboard_thumbs/dashboardthumbsimpl/service.h"

#include <algorithm>

#include "base/text/strings.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::dashboardthumbs {
namespace {

using models::DashboardThumbnail;
using models::DashboardThumbnailMeta;
using testkit::Answered;

class DashboardThumbsTest : public testkit::ConsoleTest {
 protected:
  DashboardThumbsTest() : ConsoleTest("[feature_toggles]\ndashboardPreviews = true") {}

  // The panel is left at its default.
  static DashboardThumbnailMeta Dark(std::string_view uid) {
    return {.DashboardUID = std::string(uid),
            .OrgId = testkit::MainOrgID,
            .Kind = models::ThumbnailKindThumb,
            .Theme = models::ThemeDark};
  }

  // The title equals the uid so that the slug does too, which `Stale` relies on. Because of
  // "overwrite", a second call with the same uid saves the dashboard again and raises its version
  // from 1 to 2.
  void NewDashboard(std::string_view uid) {
    ASSERT_THAT(admin.Post("/api/dashboards/db",
                           text::Format(R"({"dashboard": {"uid": %q, "title": %q}, "overwrite": true})", uid, uid)),
                Answered(200));
  }

  /// The stale ones, as "one two".
  std::string Stale(const FindDashboardsWithStaleThumbnailsCommand& command) {
    auto found = MUST(thumbs->FindDashboardsWithStaleThumbnails(ctx, command));
    // The query promises no order.
    std::ranges::sort(found, {}, &DashboardWithStaleThumbnail::Uid);
    return text::Join(found, " ", [](const DashboardWithStaleThumbnail& dashboard) {
      EXPECT_EQ(std::tie(dashboard.OrgId, dashboard.Slug), std::tuple(testkit::MainOrgID, dashboard.Uid));
      return dashboard.Uid;
    });
  }

  testkit::Caller admin = console.As(console.Admin());
  // Shares the console's clock, so advancing that shows in `Updated`.
  const std::unique_ptr<Service> thumbs = ProvideService(*console.Services().SQLStore, console.Clock);
};
ON_ALL_DATABASES(DashboardThumbsTest);

TEST_P(DashboardThumbsTest, KeepOnePreviewForEachTheme) {
  NewDashboard("ovens");
  const DashboardThumbnailMeta dark = Dark("ovens");
  // The dashboard exists but has no thumbnail yet. Only saving for an unknown dashboard blames the
  // dashboard.
  EXPECT_FAILS(thumbs->GetThumbnail(ctx, dark), dashboards::ErrThumbnailNotFound);
  EXPECT_FAILS(thumbs->UpdateThumbnailState(ctx, models::ThumbnailStateStale, dark), dashboards::ErrThumbnailNotFound);
  EXPECT_FAILS(thumbs->SaveThumbnail(ctx, {Dark("nowhere"), 1, {}, "image/png", {}}), dashboards::ErrDashboardNotFound);

  // A zero byte, a byte that isn't UTF-8 and a quote would suffer if the image were handled as
  // text.
  const Bytes first = {'a', 0, 0xff, '\''};
  // The quote in the first uid has to come back escaped in the stored JSON.
  const int64_t id = MUST(thumbs->SaveThumbnail(ctx, {dark, 3, first, "image/png", {{"p\"1", "p2"}}}));
  const DashboardThumbnail made = MUST(thumbs->GetThumbnail(ctx, dark));
  EXPECT_EQ(std::tie(made.Id, made.DashboardVersion, made.Image, made.MimeType, made.DsUIDs),
            std::tuple(id, 3, first, "image/png", R"(["p\"1","p2"])"));
  EXPECT_EQ(std::tie(made.State, made.Kind, made.Theme),
            std::tie(models::ThumbnailStateDefault, dark.Kind, dark.Theme));
  EXPECT_EQ(made.Updated.Unix(), console.Clock.Now().Unix());

  // Whoever doesn't know the data sources leaves the stored ones. A lock lasts until the next image.
  MUST(thumbs->UpdateThumbnailState(ctx, models::ThumbnailStateLocked, dark));
  EXPECT_EQ(MUST(thumbs->GetThumbnail(ctx, dark)).State, models::ThumbnailStateLocked);
  // Two seconds, because the times are compared in whole seconds.
  console.Clock.Advance(2s);
  // The same id shows that the row was overwritten and no second one made.
  EXPECT_EQ(MUST(thumbs->SaveThumbnail(ctx, {dark, ManuallyUploaded, {'b'}, "image/webp", {}})), id);
  const DashboardThumbnail replaced = MUST(thumbs->GetThumbnail(ctx, dark));
  // -1 is the value of `ManuallyUploaded`. The absent list has left `DsUIDs` as it was, and the
  // lock is gone.
  EXPECT_EQ(std::tie(replaced.DashboardVersion, replaced.Image, replaced.MimeType, replaced.DsUIDs, replaced.State),
            std::tuple(-1, Bytes{'b'}, "image/webp", made.DsUIDs, models::ThumbnailStateDefault));
  EXPECT_EQ(replaced.Updated.Unix(), made.Updated.Unix() + 2);

  DashboardThumbnailMeta light = dark;
  light.Theme = models::ThemeLight;
  // Another theme gets a row of its own. The list is given but empty, hence "[]" below.
  EXPECT_NE(MUST(thumbs->SaveThumbnail(ctx, {light, 1, {'c'}, "image/png", std::vector<std::string>()})), id);
  EXPECT_EQ(MUST(thumbs->GetThumbnail(ctx, light)).DsUIDs, "[]");
  EXPECT_EQ(MUST(thumbs->GetThumbnail(ctx, dark)).Image, Bytes{'b'});
  // One dark and one light: replacing the dark one added nothing.
  EXPECT_EQ(MUST(thumbs->FindThumbnailCount(ctx)), 2);

  DashboardThumbnailMeta foreign = dark;
  // The same uid in another organisation must not lead to this thumbnail.
  foreign.OrgId = console.NewOrg("Other");
  EXPECT_FAILS(thumbs->GetThumbnail(ctx, foreign), dashboards::ErrThumbnailNotFound);
}

TEST_P(DashboardThumbsTest, AreStaleOnceTheyShowSomethingElse) {
  // Has no thumbnail either, so it would turn up in the lists if folders weren't left out.
  ASSERT_THAT(admin.Post("/api/folders", R"({"title": "Folder"})"), Answered(200));
  for (const char* uid : {"current", "edited", "locked", "marked", "missing", "sourceless", "uploaded"}) {
    NewDashboard(uid);
  }
  // Empty but present, so it is stored as "[]" and doesn't count as unknown. "sourceless" passes
  // no list at all.
  const std::vector<std::string> sources;
  for (const char* uid : {"current", "edited", "locked", "marked"}) {
    MUST(thumbs->SaveThumbnail(ctx, {Dark(uid), 1, {'a'}, "image/png", sources}));
  }
  MUST(thumbs->SaveThumbnail(ctx, {Dark("sourceless"), 1, {'a'}, "image/png", {}}));
  MUST(thumbs->SaveThumbnail(ctx, {Dark("uploaded"), ManuallyUploaded, {'a'}, "image/png", sources}));
  // Both dashboards are now at version 2 while their images show version 1. The lock keeps the
  // second one off the list all the same.
  NewDashboard("edited");
  NewDashboard("locked");
  MUST(thumbs->UpdateThumbnailState(ctx, models::ThumbnailStateLocked, Dark("locked")));
  MUST(thumbs->UpdateThumbnailState(ctx, models::ThumbnailStateStale, Dark("marked")));

  const FindDashboardsWithStaleThumbnailsCommand dark{.Theme = models::ThemeDark, .Kind = models::ThumbnailKindThumb};
  // "uploaded" fails the version check too, -1 against 1, but is held back as a manual upload.
  EXPECT_EQ(Stale(dark), "edited marked missing");
  FindDashboardsWithStaleThumbnailsCommand all = dark;
  all.IncludeThumbnailsWithEmptyDsUIDs = true;
  EXPECT_EQ(Stale(all), "edited marked missing sourceless");
  all.IncludeManuallyUploadedThumbnails = true;
  EXPECT_EQ(Stale(all), "edited marked missing sourceless uploaded");
  MUST(thumbs->UpdateThumbnailState(ctx, models::ThumbnailStateStale, Dark("uploaded")));
  // A stale mark brings an upload back even without the option for uploads.
  EXPECT_EQ(Stale(dark), "edited marked missing uploaded");
  // No light thumbnails exist, so every dashboard is listed, even the one whose dark thumbnail is
  // locked.
  EXPECT_EQ(Stale({.Theme = models::ThemeLight, .Kind = models::ThumbnailKindThumb}),
            "current edited locked marked missing sourceless uploaded");
}

}  // namespace
}  // namespace lumeris::dashboardthumbs
