/*
 * Drives dashboard preview images through the HTTP API of a whole server, started in each test
 * from an ini text with its own feature toggles. NewDashboard creates the dashboard that the path
 * in Dark names, Upload posts an image for it, and the tests read the answers as an administrator
 * or a plain user. The first test is one long sequence, in which later steps count on the images
 * and the clock that earlier ones left.
 */
#include "pkg/services/thumbs/service.h"

#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/wiring/rendering.h"

namespace lumeris::thumbs {
namespace {

using testkit::Answer;
using testkit::Answered;
using testkit::Console;

constexpr const char* Dark = "/api/dashboards/uid/ovens/img/thumb/dark";
constexpr const char* Unknown = R"({"dashboardUID": "ovens", "error": "unknown"})";

void NewDashboard(testkit::Caller& admin) {
  ASSERT_THAT(admin.Post("/api/dashboards/db", R"({"dashboard": {"uid": "ovens", "title": "Ovens"}})"), Answered(200));
}

// The boundary x in the header has to match the --x delimiters in the body, or the form cannot be
// split into its parts.
Answer Upload(const testkit::Caller& admin, std::string_view fileName, std::string_view image) {
  return admin.With("Content-Type", "multipart/form-data; boundary=x")
      .Post(Dark,
            text::Format("--x\r\nContent-Disposition: form-data; name=\"file\"; filename=%q\r\n\r\n%s\r\n--x--\r\n",
                         fileName, image));
}

TEST(Previews, AreUploadedAndServed) {
  Console console(R"(app_mode = development
[feature_toggles]
dashboardPreviews = true
dashboardPreviewsAdmin = true
panelTitleSearch = true)");
  testkit::Caller admin = console.As(console.Admin());
  testkit::Caller ann = console.As(console.NewUser("ann"));
  NewDashboard(admin);
  EXPECT_THAT(ann.Get("/api/frontend/settings/"),
              Answered(200, R"({"dashboardPreviews": {"thumbnailsExist": false, "systemRequirements":
                               {"met": false, "requiredImageRendererPluginVersion": ""}}})"));
  // Before the first upload the answer is a bare 404. Comparing the exact body tells it from the
  // 404 with Unknown in the next test.
  const Answer missing = ann.Get(Dark);
  EXPECT_EQ(std::tie(missing.Status, missing.Body), std::tuple(404, ""));
  EXPECT_THAT(admin.Put(Dark, R"({"state": "stale"})"), Answered(500, Unknown));

  // The 9 is the length of "a picture" in bytes.
  EXPECT_THAT(Upload(admin, "a.PNG", "a picture"), Answered(200, R"({"OK": 9})"));
  const Answer first = ann.Get(Dark);
  EXPECT_EQ(std::tie(first.Status, first.Body), std::tuple(200, "a picture"));
  EXPECT_EQ(first.Header.Get("Content-Type"), "image/png");
  const std::string version(first.Header.Get("ETag"));
  EXPECT_EQ(version, std::to_string(console.Clock.Now().Unix()));
  const Answer repeated = ann.With("If-None-Match", version).Get(Dark);
  EXPECT_EQ(std::tie(repeated.Status, repeated.Body), std::tuple(304, ""));
  // The ETag is the clock's time in whole seconds. Without this step the second upload would carry
  // the same one, and ann's old version would still match.
  console.Clock.Advance(1s);
  EXPECT_THAT(Upload(admin, "b.webp", "another"), Answered(200));
  const Answer second = ann.With("If-None-Match", version).Get(Dark);
  EXPECT_EQ(std::tie(second.Status, second.Body), std::tuple(200, "another"));
  EXPECT_EQ(second.Header.Get("Content-Type"), "image/webp");

  EXPECT_THAT(ann.Get("/api/frontend/settings/"), Answered(200, R"({"dashboardPreviews": {"thumbnailsExist": true}})"));
  // Two uploads for the same dashboard and theme count as 1, since the second replaced the first.
  const std::map<std::string, json::Value> figures = console.Services().Rendering->Previews->GetUsageStats({});
  EXPECT_EQ(json::Marshal(figures).Or(""), R"({"stats.dashboard_previews.thumbnails_exist.count":1})");

  // An empty state is accepted but a missing one is refused, and "locked" is case-sensitive.
  const std::pair<const char*, const char*> states[] = {
      {R"({"state": ""})", nullptr},
      {R"({"state": "locked"})", nullptr},
      {R"({"state": "Locked"})", Unknown},
      {R"({})", Unknown},
  };
  for (const auto& [body, refusal] : states) {
    EXPECT_THAT(admin.Put(Dark, body),
                refusal == nullptr ? Answered(200, R"({"success": "true"})") : Answered(500, refusal))
        << body;
  }

  const std::tuple<const char*, int, const char*> refusals[] = {
      {"ovens/img/Thumb/dark", 400, "invalid size"},
      {"ovens/img/thumb/Dark", 400, "invalid theme"},
      {"nowhere/img/thumb/dark", 404, "code: 404"},
  };
  for (const auto& [path, status, reason] : refusals) {
    EXPECT_THAT(ann.Get(text::Concat("/api/dashboards/uid/", path)),
                Answered(status, text::Format(R"({"error": %q})", reason)));
  }
  // The second organization gets a dashboard with the same uid, to show that images are kept
  // apart: "foreign" there, still "another" for ann.
  testkit::Caller elsewhere = admin;
  ASSERT_THAT(elsewhere.Post(text::Format("/api/user/using/%d", console.NewOrg("Without a crawler"))), Answered(200));
  NewDashboard(elsewhere);
  EXPECT_THAT(Upload(elsewhere, "a.png", "foreign"), Answered(200));
  EXPECT_EQ(elsewhere.Get(Dark).Body, "foreign");
  EXPECT_EQ(ann.Get(Dark).Body, "another");
  // Back in organization 1, so that the permissions changed next belong to the dashboard that ann
  // reads.
  ASSERT_THAT(elsewhere.Post("/api/user/using/1"), Answered(200));

  ASSERT_THAT(admin.Post("/api/dashboards/uid/ovens/permissions", R"({"items": []})"), Answered(200));
  console.Clock.Advance(1min);  // Until then ann's permissions are remembered.
  EXPECT_THAT(ann.Get(Dark), Answered(403, R"({"error": "code: 403"})"));
}

TEST(Previews, AreForNobodyWhoseDataSourcesAreUnknown) {
  Console console(R"(app_mode = development
[feature_toggles]
dashboardPreviews = true
dashboardPreviewsAdmin = true)");
  testkit::Caller admin = console.As(console.Admin());
  NewDashboard(admin);
  EXPECT_THAT(Upload(admin, "a.png", "a picture"), Answered(200));
  // Without panelTitleSearch, which the first test switches on, the image is stored but withheld
  // even from the administrator who uploaded it.
  EXPECT_THAT(admin.Get(Dark), Answered(404, Unknown));
}

TEST(Previews, AreCrawledOnASchedule) {
  const testkit::LogCapture log;
  Console console("[feature_toggles]\ndashboardPreviews = true");
  console.Start();
  // Each evaluation moves the clock five minutes and then reads the log. More than two errors may
  // gather, so the first two are compared.
  EXPECT_SOON((console.Clock.Advance(5min), log.Find("Scheduled crawl error")), testing::SizeIs(testing::Ge(2)));
  const auto errors = log.Find("Scheduled crawl error");
  EXPECT_EQ(errors[0].at("theme"), "dark");
  EXPECT_EQ(errors[1].at("theme"), "light");
  EXPECT_EQ(errors[0].at("err"), "rendering plugin not available");
}

TEST(Previews, SwitchedOffSaySo) {
  Console console("app_mode = development\n[feature_toggles]\ndashboardPreviewsAdmin = true");
  testkit::Caller admin = console.As(console.Admin());
  // The first test used this path with success, so here the refusal comes from previews being off.
  for (const char* method : {"GET", "POST", "PUT"}) {
    EXPECT_THAT(admin.Do(method, Dark), Answered(400, R"({"error": "invalid size"})"));
  }
  EXPECT_THAT(admin.Get("/api/admin/crawler/status"), Answered(200, R"({"error": "Not enabled"})"));
  EXPECT_THAT(admin.Post("/api/admin/crawler/start"), Answered(200, R"({"error": "Not enabled"})"));
  EXPECT_THAT(admin.Post("/api/admin/crawler/stop"), Answered(200, R"({"error": "Not enabled"})"));
}

}  // namespace
}  // namespace lumeris::thumbs
