#include "pkg/services/screenshot/screenshotimpl/headless.h"

#include "base/prom/exposition.h"
#include "base/prom/registry.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/rendering/rendering.h"

namespace lumeris::screenshot {
namespace {

using testing::HasSubstr;

class FakeRenderer final : public rendering::Renderer {
 public:
  Result<rendering::RenderResult> Render(const Context&, const rendering::Opts& options) override {
    Asked = options;
    return Failure ? Result<rendering::RenderResult>(*Failure) : rendering::RenderResult{"/a.png"};
  }

  rendering::Opts Asked;
  std::optional<Error> Failure;
};

TEST(HeadlessScreenshots, ShowAPanelOfTheOrganisationToItsAdministrator) {
  const Context ctx;
  testkit::Console console;
  const int64_t other = console.NewOrg("other");
  testkit::Caller admin = console.As(console.Admin());
  for (const auto& [org, title] : {std::pair(int64_t{1}, "Home sales"), {other, "Secret sales"}}) {
    ASSERT_THAT(
        admin.With("X-Zephrin-Org-Id", std::to_string(org))
            .Post("/api/dashboards/db", text::Format(R"({"dashboard": {"uid": "sales", "title": "%s"}})", title)),
        testkit::Answered(200));
  }
  FakeRenderer renderer;
  testkit::ManualClock clock;
  prom::Registry metrics;
  HeadlessScreenshotService screenshots({.Dashboards = *console.Services().Dashboards,
                                         .Renderer = renderer,
                                         .Clock = clock,
                                         .Metrics = metrics,
                                         .ConcurrentLimit = 3});

  EXPECT_EQ(MUST(screenshots.Take(ctx, {.OrgID = other, .DashboardUID = "sales", .PanelID = 7, .Theme = "blue"})).Path,
            "/a.png");
  const rendering::Opts& asked = renderer.Asked;
  EXPECT_EQ(asked.Path, text::Format("d-solo/sales/secret-sales?orgId=%d&panelId=7", other));
  EXPECT_EQ(std::tie(asked.OrgID, asked.UserID, asked.OrgRole, asked.ConcurrentLimit),
            std::tuple(other, 0, "Admin", 3));
  EXPECT_EQ(std::tie(asked.Width, asked.Height, asked.Theme), std::tuple(1000, 500, "dark"));
  EXPECT_EQ(asked.Timeout, 15s);
  EXPECT_TRUE(asked.ErrorConcurrentLimitReached && asked.ErrorRenderUnavailable);

  EXPECT_OK(screenshots.Take(
      ctx,
      {.OrgID = 1, .DashboardUID = "sales", .PanelID = 1, .Width = 9, .Height = 8, .Theme = "light", .Timeout = 1s}));
  EXPECT_EQ(std::tie(asked.OrgID, asked.Width, asked.Height, asked.Theme), std::tuple(1, 9, 8, "light"));
  EXPECT_EQ(asked.Timeout, 1s);

  EXPECT_FAILS(screenshots.Take(ctx, {.OrgID = 1, .DashboardUID = "gone"}), dashboards::ErrDashboardNotFound);
  for (const Error& failure : {Error(ErrCanceled), Error(rendering::ErrTimeout)}) {
    renderer.Failure = failure;
    const Result<Screenshot> failed = screenshots.Take(ctx, {.OrgID = 1, .DashboardUID = "sales"});
    EXPECT_FAILS(failed, failure);
    EXPECT_FAILS(failed, testing::StartsWith("failed to take screenshot: "));
  }
  const std::string exposed = prom::Expose(metrics.Gather());
  for (const char* line : {"successes_total 2", R"(failures_total{reason="dashboard_not_found"} 1)",
                           R"(failures_total{reason="context_canceled"} 1)", R"(failures_total{reason="error"} 1)",
                           R"(duration_seconds_bucket{le="0.1"} 5)"}) {
    EXPECT_THAT(exposed, HasSubstr(text::Concat("zephrin_screenshot_", line, "\n")));
  }
}

}  // namespace
}  // namespace lumeris::screenshot
