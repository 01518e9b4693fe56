/*
 * Checks the crawl and the set-up of its accounts on a test console, with fakes for the renderer
 * and the live channel. The fixture adds a second organisation, sets up the accounts and builds
 * the crawler on the same store that the tests read back from. FakeRenderer notes what it is asked
 * and answers with the file that FileFor names, so a test steers a crawl, or acts in the midst of
 * one, by replacing FileFor. Subscriber turns each broadcast status into a short line, and the
 * tests compare those lines in order.
 */
#include "pkg/services/thumbs/thumbsimpl/crawler.h"

#include "base/json/json.h"
#include "base/os/file.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/wiring/search.h"
#include "pkg/services/dashboard_thumbs/dashboardthumbsimpl/service.h"
#include "pkg/services/live/publisher.h"
#include "pkg/services/rendering/testkit/service.h"
#include "pkg/services/serviceaccounts/store.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::thumbs {
namespace {

using testing::ElementsAre;
using testkit::Answered;

class FakeSession final : public rendering::Session {
 public:
  Result<std::string> Get(const Context&, const rendering::AuthOpts&) override { return "key"; }
  void AfterRequest(const Context&, const rendering::AuthOpts&, std::string_view) override {}
  void Dispose(const Context&) override {}
};

class FakeRenderer final : public rendering::testkit::UnusedService {
 public:
  using UnusedService::Render;

  // Answers alike for every capability. A test makes the crawler refuse to run by setting
  // CurrentVersion to 1.0.0.
  Result<rendering::CapabilitySupportRequestResult> HasCapability(const Context&,
                                                                  const rendering::CapabilityName&) const override {
    return rendering::CapabilitySupportRequestResult{.IsSupported = Version() != "1.0.0",
                                                     .SemverConstraint = ">= 3.4.0"};
  }
  std::string Version() const override { return CurrentVersion; }
  Result<std::unique_ptr<rendering::Session>> CreateRenderingSession(const Context&, const rendering::AuthOpts& user,
                                                                     const rendering::SessionOpts&) override {
    // Noted for each session rather than each render, which shows how dashboards share sessions.
    SessionsOf.push_back(user.OrgID);
    return std::make_unique<FakeSession>();
  }
  Result<rendering::RenderResult> Render(const Context&, const rendering::Opts& options, rendering::Session&) override {
    // Noted before FileFor runs, so that renders that fail are counted too.
    Asked.push_back(options);
    std::string file = TRY(FileFor(options.Path));
    return rendering::RenderResult{std::move(file)};
  }

  std::string CurrentVersion = "3.6.1";
  std::function<Result<std::string>(std::string_view path)> FileFor;
  std::vector<rendering::Opts> Asked;
  std::vector<int64_t> SessionsOf;
};

class Subscriber final : public live::Publisher {
 public:
  Result<> Publish(int64_t orgID, std::string_view channel, std::string_view data) override {
    EXPECT_EQ(std::tie(orgID, channel), std::tuple(0, "zephrin/broadcast/crawler"));
    const json::Value status = MUST(json::Parse(data));
    // The form is state, complete+errors/queue: "running 1+2/0" means one done, two failed and
    // none waiting.
    Heard.push_back(text::Format("%s %s+%s/%s", status["state"].String(), status["complete"].NumberText(),
                                 status["errors"].NumberText(), status["queue"].NumberText()));
    return {};
  }

  std::vector<std::string> Heard;
};

/// With one walker, so that everything has its order.
class CrawlerTest : public ::testing::Test {
 protected:
  CrawlerTest() {
    renderer.FileFor = [this](std::string_view) -> Result<std::string> {
      return console.Folder.Write("a.png", "a picture");
    };
  }

  void NewDashboard(testkit::Caller& admin, std::string_view uid) {
    ASSERT_THAT(
        admin.Post("/console/api/dashboards/db", text::Format(R"({"dashboard": {"uid": %q, "title": %q}})", uid, uid)),
        Answered(200));
  }

  Result<> Crawl() { return crawler.Run(ctx, CrawlerModeThumbs, models::ThemeDark, models::ThumbnailKindThumb); }

  const Context ctx;
  testkit::Console console{R"([server]
root_url = http://localhost/console/
serve_from_sub_path = true
[feature_toggles]
dashboardPreviews = true
[dashboard_previews.crawler]
thread_count = 1)"};
  const OSSCrawlerAuthSetupService setup{{.ServiceAccounts = *console.Services().ServiceAccounts,
                                          .ServiceAccountsStore = *console.Services().ServiceAccountStore,
                                          .Orgs = *console.Services().Orgs}};
  searchV2::SearchService& search = *console.Services().Search->Service;
  const std::unique_ptr<dashboardthumbs::Service> store =
      dashboardthumbs::ProvideService(*console.Services().SQLStore, console.Clock);
  const SQLThumbnailRepository repository{*store, search};
  // Has to stand before auth. Setup covers the organisations that exist when it is called, and for
  // a later one AccountOf would return the empty account.
  const int64_t otherOrg = console.NewOrg("Other");
  const CrawlerAuth auth = MUST(setup.Setup(ctx));
  const DsUidsLookup lookup{search};
  FakeRenderer renderer;
  Subscriber subscriber;
  // Its Services are references, so all that it uses is declared above it and is destroyed after
  // it.
  SimpleCrawler crawler{{.Cfg = *console.Services().Cfg,
                         .Rendering = renderer,
                         .Live = subscriber,
                         .Thumbnails = repository,
                         .DsUids = lookup,
                         .Auth = auth,
                         .Clock = console.Clock}};
  testkit::Caller admin = console.As(console.Admin());
};

TEST_F(CrawlerTest, RendersEachStaleDashboardAsItsOrganisationsAccount) {
  // With no dashboard to render, the crawl broadcasts once and never gets to "running".
  EXPECT_OK(Crawl());
  EXPECT_THAT(subscriber.Heard, ElementsAre("initializing 0+0/0"));
  NewDashboard(admin, "broken");
  NewDashboard(admin, "late");
  // Switches the admin's current organisation, so that "fine" belongs to the other one while the
  // first two stay in the main one.
  ASSERT_THAT(admin.Post(text::Format("/console/api/user/using/%d", otherOrg)), Answered(200));
  NewDashboard(admin, "fine");

  const std::string picture = console.Folder.Path() + "/a.png";
  // A render that comes back with this file has timed out. The crawler must count it as an error
  // and not save it as a preview.
  const std::string placeholder = console.Folder.Write("public/img/rendering_timeout_dark.png", "too late");
  renderer.FileFor = [&](std::string_view path) -> Result<std::string> {
    if (path.contains("broken")) {
      return errors::New("no browser");
    }
    return path.contains("late") ? placeholder : console.Folder.Write("a.png", "a picture");
  };
  subscriber.Heard.clear();
  EXPECT_OK(Crawl());
  // Three wait at first. "fine" gets done, which gives 1+0/2, then "broken" and "late" fail one
  // after the other, which ends at 1+2/0.
  EXPECT_THAT(subscriber.Heard,
              ElementsAre("running 0+0/3", "running 1+0/2", "running 1+1/1", "running 1+2/0", "stopped 1+2/0"));
  // Two sessions for three renders: "broken" and "late" share that of the main organisation.
  EXPECT_THAT(renderer.SessionsOf, ElementsAre(otherOrg, testkit::MainOrgID));
  // The placeholder has to survive for the next timeout, whereas a rendered picture is removed
  // once it is in the store.
  EXPECT_TRUE(os::Stat(placeholder).Ok());
  EXPECT_FAILS(os::Stat(picture), os::ErrNotExist);

  const rendering::Opts& first = renderer.Asked.front();
  EXPECT_EQ(first.Path, "d/fine/fine?kiosk&theme=dark");
  EXPECT_EQ(std::tie(first.Width, first.Height, first.DeviceScaleFactor, first.Theme),
            std::tuple(320, 240, -5.0, "dark"));
  EXPECT_EQ(std::tie(first.OrgID, first.UserID, first.OrgRole),
            std::tuple(otherOrg, auth.AccountOf(otherOrg).UserID, "Admin"));
  const models::DashboardThumbnail saved = MUST(store->GetThumbnail(
      ctx,
      {.DashboardUID = "fine", .OrgId = otherOrg, .Kind = models::ThumbnailKindThumb, .Theme = models::ThemeDark}));
  EXPECT_EQ(AsText(saved.Image), "a picture");
  EXPECT_EQ(saved.DashboardVersion, 1);

  // "fine" has an up-to-date preview now, so just the two that failed are asked for again.
  renderer.Asked.clear();
  EXPECT_OK(Crawl());
  EXPECT_EQ(renderer.Asked.size(), 2);
}

TEST_F(CrawlerTest, StopsAfterTheDashboardAtHandAndStartsNoSecondCrawlBefore) {
  for (const char* uid : {"one", "two", "three"}) {
    NewDashboard(admin, uid);
  }
  // With no crawl under way Stop changes nothing, and the next crawl still runs.
  EXPECT_EQ(crawler.Stop().State, "initializing");
  // Runs in the middle of a render. The first inner crawl meets a running one and the second a
  // stopping one, and both return at once without an error. Had either begun, Asked would hold
  // more than one entry below.
  renderer.FileFor = [&](std::string_view) -> Result<std::string> {
    EXPECT_OK(Crawl());
    EXPECT_EQ(crawler.Stop().State, "stopping");
    EXPECT_OK(Crawl());
    return errors::New("stopped");
  };
  EXPECT_OK(Crawl());
  EXPECT_EQ(renderer.Asked.size(), 1);
  const CrawlStatus status = crawler.Status();
  // The dashboard at hand is still counted, here as an error, and the two that nobody took remain
  // in the queue.
  EXPECT_EQ(std::tie(status.State, status.Complete, status.Errors, status.Queue), std::tuple("stopped", 0, 1, 2));

  // Cancelling the context ends a crawl in the same way, after the dashboard at hand, and Run
  // doesn't report it as a failure. Asked grows from 1 to 2 although three dashboards are stale.
  const CancelScope leaving = ctx.WithCancel();
  renderer.FileFor = [&](std::string_view) -> Result<std::string> {
    leaving.Cancel();
    return errors::New("canceled");
  };
  EXPECT_OK(crawler.Run(leaving, CrawlerModeThumbs, models::ThemeDark, models::ThumbnailKindThumb));
  EXPECT_EQ(renderer.Asked.size(), 2);

  renderer.CurrentVersion = "1.0.0";
  EXPECT_FAILS(Crawl(),
               "cant run dashboard crawler - rendering service needs to be updated. current version: 1.0.0, "
               "requiredVersion: >= 3.4.0");
}

TEST_F(CrawlerTest, HasAnAdminsAccountInEachOrganisation) {
  serviceaccounts::Store& accounts = *console.Services().ServiceAccountStore;
  const CrawlerAuth::Account other = auth.AccountOf(otherOrg);
  EXPECT_EQ(other.Login, text::Format("sa-dashboard-previews-crawler-org-%d", otherOrg));
  // Takes the role away, so that the next Setup has to restore it on the existing account, with
  // the same id and login.
  MUST(accounts.UpdateServiceAccount(ctx, otherOrg, other.UserID, {.Role = roletype::RoleType("Viewer")}));
  const CrawlerAuth again = MUST(setup.Setup(ctx));
  EXPECT_EQ(again.AccountOf(otherOrg).UserID, other.UserID);
  EXPECT_EQ(again.AccountOf(otherOrg).Login, other.Login);
  EXPECT_EQ(MUST(accounts.RetrieveServiceAccount(ctx, otherOrg, other.UserID)).Role, "Admin");
  // An organisation that Setup hasn't seen gets the empty account.
  EXPECT_EQ(again.AccountOf(otherOrg + 1).UserID, 0);
}

}  // namespace
}  // namespace lumeris::thumbs
