#include "pkg/server/testkit/console.h"
#include "pkg/server/wiring/rendering.h"
#include "pkg/services/rendering/rendering.h"
#include "pkg/services/rendering/testkit/renderer.h"

namespace lumeris::thumbs {
namespace {

using testkit::Answer;
using testkit::Answered;

TEST(PreviewsInABrowser, ShowTheDashboardAfterACrawl) {
  const rendering::testkit::RenderingServer server;
  testkit::Console console("app_mode = development\n[rendering]\nserver_url = " + server.URL() + R"(
[feature_toggles]
dashboardPreviews = true
dashboardPreviewsAdmin = true
panelTitleSearch = true)");
  testkit::Caller admin = console.As(console.Admin());
  testkit::Caller ann = console.As(console.NewUser("ann"));
  ASSERT_THAT(admin.Post("/api/dashboards/db", R"({"dashboard": {"uid": "ovens", "title": "Ovens"}})"), Answered(200));
  ASSERT_SOON(console.Services().Rendering->Service->Version(), testing::Not(testing::IsEmpty()));

  ASSERT_THAT(admin.Post("/api/admin/crawler/start", R"({"theme": "light"})"), Answered(200));
  json::Value status;
  EXPECT_SOON((status = admin.Get("/api/admin/crawler/status").Json())["state"].String(), "stopped");
  EXPECT_EQ(status["complete"].NumberText(), "1");

  const Answer image = ann.Get("/api/dashboards/uid/ovens/img/thumb/light");
  EXPECT_EQ(image.Status, 200);
  EXPECT_EQ(image.Header.Get("Content-Type"), "image/png");
  EXPECT_TRUE(image.Body.starts_with("\x89PNG"));
  EXPECT_THAT(ann.With("If-None-Match", image.Header.Get("ETag")).Get("/api/dashboards/uid/ovens/img/thumb/light"),
              Answered(304));
}

}  // namespace
}  // namespace lumeris::thumbs
