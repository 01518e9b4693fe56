/*
 * Tests the image service through its factory, with a store that numbers what it saves and a
 * camera that waits for permission before each picture. The tests send permissions into the
 * camera's queue, then read tokens, paths and counters to tell a new picture from a shared one.
 * Time for the cache moves only when a test advances the manual clock, while the deadlines of
 * contexts run in real time.
 */
#include "pkg/services/ngalert/image/imageimpl/image_service.h"

#include "base/prom/exposition.h"
#include "base/prom/registry.h"
#include "base/tasks/group.h"
#include "base/tasks/queue.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/text/strings.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/ngalert/models/alert_rule.h"
#include "pkg/services/screenshot/screenshot.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::image {
namespace {

using ngalert::models::AlertRule;
using ngalert::models::Image;
using testing::HasSubstr;

AlertRule RuleOf(std::string dashboard, int64_t panel = 1, int64_t orgID = 1) {
  return {.OrgID = orgID, .DashboardUID = std::move(dashboard), .PanelID = panel};
}

/// Images get the number of their saving as their token.
class Store : public ngalert::store::ImageAdminStore {
 public:
  Result<Image> GetImage(const Context&, std::string_view) override { errors::Fail("not asked for"); }
  Result<ngalert::store::FoundImages> GetImages(const Context&, const std::vector<std::string>&) override {
    errors::Fail("not asked for");
  }
  Result<Image> SaveImage(const Context&, Image image) override {
    // A token seen twice thus proves that the image came from the cache and was not saved again.
    image.Token = std::to_string(++saved);
    return image;
  }
  Result<int64_t> DeleteExpiredImages(const Context&) override { errors::Fail("not asked for"); }

 private:
  std::atomic<int> saved = 0;
};

/// Takes each picture when the test lets it.
class Camera : public screenshot::ScreenshotService {
 public:
  // Counts the call before waiting, so Taken includes pictures that are never allowed. The path is
  // made of the options, which lets a test see whose picture it got.
  Result<screenshot::Screenshot> Take(const Context& ctx, const screenshot::ScreenshotOptions& options) override {
    ++Taken;
    const int now = ++busy;
    // Raises the maximum without a lock. A failed exchange loads the current maximum into `most`,
    // so the loop ends once this thread has stored its number or another has stored one at least
    // as high.
    for (int most = MaxAtOnce; now > most && !MaxAtOnce.compare_exchange_weak(most, now);) {
    }
    const Result<bool> allowed = Allowed.Receive(ctx);
    // Comes before the error check, so that a picture given up at its deadline no longer counts as
    // busy.
    --busy;
    TRY(allowed.Status());
    if (options.DashboardUID == "gone") {
      return dashboards::ErrDashboardNotFound;
    }
    return screenshot::Screenshot{text::Format("%d-%s-%d.png", options.OrgID, options.DashboardUID, options.PanelID)};
  }

  // Permissions can be sent ahead of the pictures, up to the queue's capacity of 100.
  tasks::Queue<bool> Allowed{100};
  std::atomic<int> Taken = 0;
  std::atomic<int> MaxAtOnce = 0;

 private:
  std::atomic<int> busy = 0;
};

class ImageServiceTest : public testing::Test {
 protected:
  ImageServiceTest() { cfg.UnifiedAlerting.Screenshots = {.Capture = true, .MaxConcurrentScreenshots = 2}; }

  Result<std::unique_ptr<ImageService>> Make() {
    return NewScreenshotImageServiceFromCfg(
        {.Cfg = cfg, .Store = store, .Screenshots = camera, .Clock = clock, .Metrics = registry});
  }

  const Context ctx;
  setting::Cfg cfg;
  Store store;
  Camera camera;
  lumeris::testkit::ManualClock clock;
  prom::Registry registry;
};

// The four permissions cover the four distinct pictures. The second request is the only hit, with
// token 1 again. Another organization and another dashboard get tokens 2 and 3, and after 61
// seconds the first panel is taken anew as token 4.
TEST_F(ImageServiceTest, SharesPicturesOfAPanelForAMinute) {
  const std::unique_ptr<ImageService> images = MUST(Make());
  for (int i = 0; i < 4; ++i) {
    MUST(camera.Allowed.Send(ctx, true));
  }
  EXPECT_EQ(MUST(images->NewImage(ctx, RuleOf("d"))).Path, "1-d-1.png");
  EXPECT_EQ(MUST(images->NewImage(ctx, RuleOf("d"))).Token, "1");
  EXPECT_EQ(MUST(images->NewImage(ctx, RuleOf("d", 1, 2))).Path, "2-d-1.png");
  EXPECT_EQ(MUST(images->NewImage(ctx, RuleOf("d1", 1))).Path, "1-d1-1.png");
  clock.Advance(61s);
  EXPECT_EQ(MUST(images->NewImage(ctx, RuleOf("d"))).Token, "4");
  const std::string metrics = prom::Expose(registry.Gather());
  EXPECT_THAT(metrics, HasSubstr("zephrin_alerting_image_cache_hits_total 1\n"));
  EXPECT_THAT(metrics, HasSubstr("zephrin_alerting_image_cache_misses_total 4\n"));
}

// The 32 callers ask for 8 dashboards, four callers each, and there are just 8 permissions. If a
// picture were taken twice, some request would wait in vain until its deadline and the group would
// report the failure.
TEST_F(ImageServiceTest, TakesEachPictureOnceAndFewAtATime) {
  const std::unique_ptr<ImageService> images = MUST(Make());
  tasks::Group callers;
  for (int i = 0; i < 32; ++i) {
    callers.Start([&images, i](const Context& ctx) {
      return images->NewImage(ctx, RuleOf(text::Format("d%d", i % 8))).Status();
    });
  }
  for (int i = 0; i < 8; ++i) {
    MUST(camera.Allowed.Send(ctx, true));
  }
  EXPECT_OK(callers.Wait());
  EXPECT_EQ(camera.Taken, 8);
  // An upper bound only, since the scheduling may happen to let fewer pictures overlap.
  EXPECT_LE(camera.MaxAtOnce, 2);
}

// Local storage gives a URL below the root URL. The WebDAV storage points to a local port where no
// server is expected, and the image must still come back, with an empty URL and the failure
// counted.
TEST_F(ImageServiceTest, UploadsPicturesIfItCan) {
  const struct {
    std::string_view storage;
    std::string_view url;
    std::string_view counter;
  } cases[] = {
      {"provider = local", "http://console/public/img/attachments/1-d-1.png", "image_upload_successes_total 1\n"},
      {"provider = webdav\n[external_image_storage.webdav]\nurl = http://127.0.0.1:1", "",
       "image_upload_failures_total 1\n"},
  };
  for (const auto& [storage, url, counter] : cases) {
    cfg = lumeris::testkit::LoadCfg(
        text::Concat("[server]\nroot_url = http://console/\n", "[unified_alerting.screenshots]\ncapture = true\n",
                     "upload_external_image_storage = true\n", "[external_image_storage]\n", storage));
    // A registry for each case keeps the counts of one out of the other.
    prom::Registry counters;
    const std::unique_ptr<ImageService> images = MUST(NewScreenshotImageServiceFromCfg(
        {.Cfg = cfg, .Store = store, .Screenshots = camera, .Clock = clock, .Metrics = counters}));
    MUST(camera.Allowed.Send(ctx, true));
    EXPECT_EQ(MUST(images->NewImage(ctx, RuleOf("d"))).URL, url);
    EXPECT_THAT(prom::Expose(counters.Gather()), HasSubstr(counter));
  }
}

// The single permission is used up by the dashboard "gone", whose absence is found only when the
// picture is taken.
TEST_F(ImageServiceTest, SaysWhyThereIsNoPicture) {
  MUST(camera.Allowed.Send(ctx, true));
  std::unique_ptr<ImageService> images = MUST(Make());
  EXPECT_FAILS(images->NewImage(ctx, RuleOf("gone")), ErrRuleWithoutDashboard);
  for (const bool capture : {true, false}) {
    // With a limit of 0 no request gets a turn, so a valid rule waits until its 10 ms run out.
    // With capturing off it fails at once. Rules without dashboard or panel fail alike in both.
    cfg.UnifiedAlerting.Screenshots = {.Capture = capture, .MaxConcurrentScreenshots = 0};
    prom::Registry others;
    images = MUST(NewScreenshotImageServiceFromCfg(
        {.Cfg = cfg, .Store = store, .Screenshots = camera, .Clock = clock, .Metrics = others}));
    EXPECT_FAILS(images->NewImage(ctx, RuleOf("")), ErrRuleWithoutDashboard);
    EXPECT_FAILS(images->NewImage(ctx, RuleOf("d", 0)), ErrRuleWithoutPanel);
    EXPECT_FAILS(images->NewImage(ctx.WithTimeout(10ms), RuleOf("d")),
                 capture ? ErrDeadlineExceeded : screenshot::ErrScreenshotsUnavailable);
  }
  // Only "gone" reached the camera; the other requests failed before or while waiting for a turn.
  EXPECT_EQ(camera.Taken, 1);

  cfg.UnifiedAlerting.Screenshots = {.Capture = true, .MaxConcurrentScreenshots = -1};
  EXPECT_FAILS(Make(), HasSubstr("[unified_alerting.screenshots] max_concurrent_screenshots"));
}

}  // namespace
}  // namespace lumeris::image
