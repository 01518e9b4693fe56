#include "base/http/testkit/test_server.h"
#include "base/json/json.h"
#include "base/os/executable.h"
#include "base/os/file.h"
#include "base/tasks/queue.h"
#include "base/text/strings.h"
#include "pkg/plugins/testkit/process.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/wiring/alerting.h"
#include "pkg/server/wiring/rendering.h"
#include "pkg/services/ngalert/definitions/alertmanager_config.h"
#include "pkg/services/ngalert/notifier/multiorg_alertmanager.h"
#include "pkg/services/ngalert/store/storeimpl/dbstore.h"
#include "pkg/services/rendering/rendering.h"
#include "pkg/services/rendering/testkit/renderer.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::rendering {
namespace {

using lumeris::testkit::Answer;
using lumeris::testkit::Answered;
using lumeris::testkit::Console;
using testing::HasSubstr;

/// The size that a PNG file names in its first chunk.
std::pair<int, int> SizeOf(std::string_view png) {
  const auto number = [&](size_t at) {
    return static_cast<uint8_t>(png[at + 2]) << 8 | static_cast<uint8_t>(png[at + 3]);
  };
  return png.starts_with("\x89PNG") ? std::pair(number(16), number(20)) : std::pair(0, 0);
}

/// Returns when the renderer has told its version, and so is in use.
void AwaitRenderer(Console& console) {
  console.Start();
  ASSERT_SOON(console.Services().Rendering->Service->Version(), testing::Not(testing::IsEmpty()));
}

/// Has a real browser load pages of the running server.
void ExpectRenders(Console& console) {
  const lumeris::testkit::Account ann = console.NewUser("ann", "Editor");
  lumeris::testkit::Caller browser = console.As(ann);
  Service& service = *console.Services().Rendering->Service;
  AwaitRenderer(console);
  EXPECT_THAT(browser.Get("/api/frontend/settings/"),
              Answered(200, R"({"rendererAvailable": true, "rendererVersion": "3.6.1"})"));

  const Answer image = browser.Get("/render/api/user?width=300&height=200&scale=2&tz=Europe%2FRome");
  EXPECT_EQ(image.Header.Get("Content-Type"), "image/png") << image.Body;
  EXPECT_EQ(SizeOf(image.Body), std::pair(600, 400));

  const Context ctx;
  const RenderCSVResult csv = MUST(service.RenderCSV(
      ctx, {.Timeout = 1min, .OrgID = 1, .UserID = ann.ID, .OrgRole = "Editor", .Path = "api/user?a=1"}, nullptr));
  EXPECT_THAT(csv.FileName, testing::EndsWith(".csv"));
  EXPECT_THAT(MUST(os::ReadFile(csv.FilePath)), HasSubstr("ann@example.org"));

  const SanitizeSVGResponse clean = MUST(service.SanitizeSVG(
      ctx, {.Filename = "a \"b\".svg",
            .Content = R"svg(<svg onload="steal()"><script>steal()</script><use href="#p"/></svg>)svg"}));
  EXPECT_EQ(clean.Sanitized, R"(<svg><use href="#p"></use></svg>)");
  EXPECT_FAILS(service.SanitizeSVG(ctx, {.Filename = "a.svg", .Content = "text"}), HasSubstr("failed to sanitize"));

  EXPECT_EQ(MUST(console.Services().SQLStore->FromSession(
                ctx,
                [](db::DBSession& session) {
                  return session.Table("cache_data").Where("cache_key LIKE ?", "render-%").Count();
                })),
            0);
}

TEST(RenderingInABrowser, OverHTTP) {
  const testkit::RenderingServer server;
  Console console("[rendering]\nserver_url = " + server.URL());
  ExpectRenders(console);
}

TEST(RenderingInABrowser, AnAlertCarriesThePictureOfItsPanel) {
  const Context ctx;
  tasks::Queue<std::string> notifications{1000};
  const http::testkit::TestServer webhook{
      [&](http::ResponseWriter&, http::Request& request) { notifications.Offer(MUST(io::ReadAll(*request.Body))); }};
  const testkit::RenderingServer server;
  Console console(text::Concat("[rendering]\nserver_url = ", server.URL(), R"(
[unified_alerting.screenshots]
capture = true
upload_external_image_storage = true
[external_image_storage]
provider = local)"));
  lumeris::testkit::Caller admin = console.As(console.Admin());
  ASSERT_THAT(admin.Post("/api/folders", R"({"title": "Bakery", "uid": "bakery"})"), Answered(200));
  ASSERT_THAT(admin.Post("/api/dashboards/db", R"({"dashboard": {"title": "Ovens", "uid": "ovens"}})"), Answered(200));
  AwaitRenderer(console);
  MUST(console.Services().Rendering->Service->Render(ctx, {.Timeout = 1min, .Width = 9, .Height = 9, .Path = "?"}));

  const wiring::Alerting& alerting = *console.Services().Alerting;
  MUST(alerting.MultiOrgAlertmanager->ApplyAlertmanagerConfiguration(
      ctx, 1,
      MUST(json::Unmarshal<ngalert::definitions::PostableUserConfig>(text::Format(
          R"({"alertmanager_config": {"route": {"receiver": "bakers", "group_wait": "1s"}, "receivers": [{
              "name": "bakers", "zephrin_managed_receiver_configs": [
                {"name": "bakers", "type": "webhook", "settings": {"url": %q}}]}]}})",
          webhook.URL()))),
      {}));
  MUST(alerting.Store->InsertAlertRules(
      ctx, {{.OrgID = 1,
             .Title = "Too hot",
             .Condition = "A",
             .Data = {{.RefID = "A",
                       .DatasourceUID = "__expr__",
                       .Model = {R"({"refId": "A", "type": "math", "expression": "2 > 1"})"}}},
             .IntervalSeconds = 10,
             .UID = "hot",
             .NamespaceUID = "bakery",
             .DashboardUID = "ovens",
             .PanelID = 3,
             .RuleGroup = "Ovens",
             .NoDataState = ngalert::models::NoDataStateNoData,
             .ExecErrState = ngalert::models::ExecutionErrorStateError}}));
  Result<std::string> received = ErrDeadlineExceeded;
  for (int seconds = 0; !received && seconds < 1200; ++seconds) {
    console.Clock.Advance(1s);
    received = notifications.Receive(ctx.WithTimeout(20ms));
  }
  const json::Value alert = MUST(json::Parse(*received))["alerts"].Items()[0];
  const std::string address(alert["imageURL"].AsString().value_or(""));
  const std::string& home = console.Services().Cfg->AppURL;
  ASSERT_THAT(address, testing::StartsWith(home + "public/img/attachments/"));
  EXPECT_EQ(SizeOf(console.Stranger().Get(address.substr(home.size() - 1)).Body), std::pair(1000, 500));
}

TEST(RenderingInABrowser, ThroughAPlugin) {
  const lumeris::testkit::TempFolder folder;
  folder.Write("renderer/plugin.json",
               R"({"id": "images", "type": "renderer", "backend": true, "info": {"version": "3.6.1"}})");
  plugins::testkit::WriteExecutable(
      folder, text::Concat("renderer/plugin_start_linux_", os::Architecture),
      "exec /usr/bin/python3 " + MUST(os::WorkingDirectory()) + "/" + testkit::RendererScript + " plugin");
  Console console("[paths]\nplugins = " + folder.Path() + "\n[plugins]\nallow_loading_unsigned_plugins = images");
  ExpectRenders(console);
}

}  // namespace
}  // namespace lumeris::rendering
