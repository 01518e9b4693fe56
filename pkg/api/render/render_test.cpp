/*
 * Tests the render route with a fake renderer in place of a real one, mounted under /fake in a
 * test console. Requests go through the console's routing and sign-in, the fake records the
 * options it was asked for, and the tests compare those with the URL and check the picture or
 * error page that comes back.
 */
#include "pkg/api/render/render.h"

#include "pkg/api/routing/route_register.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/rendering/renderer.h"

namespace lumeris::api {
namespace {

using testing::HasSubstr;
using testkit::Answer;
using testkit::Answered;

// Returns Failure if one is set and otherwise FilePath. Asked holds the latest call's options,
// since each call overwrites it.
class FakeRenderer final : public rendering::Renderer {
 public:
  Result<rendering::RenderResult> Render(const Context&, const rendering::Opts& options) override {
    Asked = options;
    // One branch names the Result type so that both branches of the conditional convert to it.
    return Failure ? Result<rendering::RenderResult>(*Failure) : rendering::RenderResult{FilePath};
  }

  rendering::Opts Asked;
  std::string FilePath;
  std::optional<Error> Failure;
};

class RenderAPITest : public ::testing::Test {
 protected:
  RenderAPITest() {
    renderer.FilePath = console.Folder.Write("image", "a picture");
    console.Services().RouteRegister->Group("/fake",
                                            [this](routing::RouteRegister& routes) { area.RegisterRoutes(routes); });
    ann = console.As(console.NewUser("ann", "Editor"));
  }

  // Declared first because area takes its configuration from it. The limit of 7 is what the first
  // test expects to find in ConcurrentLimit.
  testkit::Console console{"app_mode = development\n[rendering]\nconcurrent_render_request_limit = 7"};
  FakeRenderer renderer;
  const RenderAPI area{{.Cfg = *console.Services().Cfg, .Renderer = renderer}};
  testkit::Caller ann{""};
};

TEST_F(RenderAPITest, RendersThePageAsItsCallerSeesIt) {
  const Answer image = ann.Get("/fake/render/d-solo/abc/home?orgId=1&panelId=2&x=%2F");
  EXPECT_EQ(image.Status, 200);
  EXPECT_EQ(image.Body, "a picture");
  EXPECT_EQ(image.Header.Get("Content-Type"), "image/png");
  // A copy, because the second request below overwrites renderer.Asked.
  const rendering::Opts usual = renderer.Asked;
  EXPECT_EQ(usual.Path, "d-solo/abc/home?orgId=1&panelId=2&x=%2F");
  EXPECT_EQ(std::tie(usual.Width, usual.Height, usual.DeviceScaleFactor, usual.ConcurrentLimit),
            std::tuple(800, 400, 1.0, 7));
  EXPECT_EQ(usual.Timeout, 60s);
  EXPECT_EQ(std::tie(usual.OrgID, usual.OrgRole, usual.Theme), std::tuple(1, "Editor", "dark"));
  EXPECT_EQ(usual.Headers.Get("Accept-Language"), "");

  // Width is given twice and the first value, 10, counts. The Range header asks for part of the
  // file, hence 206 instead of 200.
  EXPECT_THAT(ann.With("Accept-Language", "de, en")
                  .With("Range", "bytes=2-4")
                  .Get("/fake/render/x?width=10&height=-1&timeout=5&scale=1.5&tz=Europe%2FRome&encoding=png&width=99"),
              Answered(206));
  const rendering::Opts& asked = renderer.Asked;
  EXPECT_EQ(std::tie(asked.Width, asked.Height, asked.DeviceScaleFactor), std::tuple(10, -1, 1.5));
  EXPECT_EQ(asked.Timeout, 5s);
  EXPECT_EQ(std::tie(asked.Timezone, asked.Encoding), std::tuple("Europe/Rome", "png"));
  EXPECT_EQ(asked.Headers.Get("Accept-Language"), "de, en");
}

TEST_F(RenderAPITest, ShowsAPageForAFailure) {
  // A caller who is not signed in is redirected from this page, unlike the 401 that the quota
  // routes give.
  EXPECT_THAT(console.Stranger().Get("/fake/render/x"), Answered(302));
  // The two timeouts fail at different steps: the one ending in 8 is one more than an int64 can
  // hold and fails in parsing, while the one ending in 7 parses and fails when converted to a
  // Duration.
  const std::pair<const char*, const char*> parameters[] = {
      {"width=wide", "cannot parse width as int"},
      {"width=", "cannot parse width as int"},
      {"height=1.5", "cannot parse height as int"},
      {"timeout=9223372036854775808", "cannot parse timeout as int"},
      {"timeout=9223372036854775807", "cannot parse timeout as int"},
      {"scale=abc", "cannot parse scale as float"},
      {"width=%zz", "invalid URL escape"},
  };
  for (const auto& [query, reason] : parameters) {
    const Answer page = ann.Get(std::string("/fake/render/x?") + query);
    EXPECT_EQ(page.Status, 400) << query;
    EXPECT_THAT(page.Body, AllOf(HasSubstr("Render parameters error"), HasSubstr(reason)));
  }

  const std::pair<Error, const char*> failures[] = {
      {errors::Format("late: %w", rendering::ErrTimeout), "you can set timeout in seconds with"},
      {errors::New("no browser"), "Rendering failed."},
  };
  for (const auto& [failure, title] : failures) {
    renderer.Failure = failure;
    const Answer page = ann.Get("/fake/render/x");
    EXPECT_EQ(page.Status, 500);
    EXPECT_THAT(page.Body, HasSubstr(title));
  }
  // Failure stays set between requests, so it has to be cleared for the renderer to succeed and
  // the missing file to be what fails.
  renderer.Failure.reset();
  renderer.FilePath += ".gone";
  EXPECT_THAT(ann.Get("/fake/render/x").Body, HasSubstr("Rendering failed."));
}

}  // namespace
}  // namespace lumeris::api
