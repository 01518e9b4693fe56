/*
 * Tests the rendering service with both kinds of back end: a remote server that the test plays,
 * and a fake plug-in. The common fixture sets the service beside a test console that shares its
 * settings and key store, and gives it a clock that the test moves by hand. A test usually sets up
 * the answers, starts `Run` in the background, waits for a version and then calls the service. It
 * checks results, requests, metrics, logs and whether keys still work.
 */
#include "pkg/services/rendering/renderingimpl/service.h"

#include "base/http/testkit/test_server.h"
#include "base/os/file.h"
#include "base/tasks/group.h"
#include "base/tasks/wait.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/plugins/backendplugin/pluginextensionv2/renderer.h"
#include "pkg/plugins/renderer_manager.h"
#include "pkg/plugins/testkit/back_end.h"
#include "pkg/server/testkit/console.h"
#include "pkg/setting/cfg.h"

namespace lumeris::rendering {
namespace {

using lumeris::testkit::Answered;
using lumeris::testkit::Console;
using lumeris::testkit::TempFolder;
using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

// Ends with an open setting, to which the fixture appends the played server's address. The path
// `/sub` shows up again in the callback address.
constexpr const char* Settings = "[server]\nroot_url = http://console.example:8080/sub\n[rendering]\nserver_url = ";

// Hands out whatever `Plugin` holds at the time of the call, so a test can install a plug-in after
// the service was built. Null means that none is installed.
class InstalledRenderer final : public plugins::RendererManager {
 public:
  std::shared_ptr<plugins::Plugin> Renderer(const Context&) const override { return Plugin; }

  std::shared_ptr<plugins::Plugin> Plugin;
};

/// A rendering service of its own beside a console, which knows its keys.
class RenderingServiceTest : public testing::Test {
 protected:
  explicit RenderingServiceTest(const std::string& settings = "") : console(settings) {}

  RenderingService& Service() { return *service; }

  /// Returns when the renderer has told its version, and so is in use.
  void Run() {
    running.Start([this](const Context& ctx) { return service->Run(ctx); });
    // The service puts its back end to use before it sets the version, so a version that isn't
    // empty proves both.
    EXPECT_SOON(service->Version(), testing::Not(testing::IsEmpty()));
  }

  // Renders a public page as an image and as CSV, then once more beyond the limit, and looks for
  // the page's key in the log.
  void ExpectNoKeyOfTheirPageInTheLog(bool fails) {
    const lumeris::testkit::LogCapture log;
    const std::string path = "public-dashboards/0123456789abcdefghij?";
    EXPECT_EQ(Service().Render(ctx, {.Timeout = 1min, .Path = path}).Ok(), !fails);
    EXPECT_EQ(Service().RenderCSV(ctx, {.Timeout = 1min, .Path = path}, nullptr).Ok(), !fails);
    // With a limit of -1 the check 0 > -1 holds, so a placeholder comes back without asking the
    // renderer. That's why this succeeds even when `fails` is true.
    EXPECT_OK(Service().Render(ctx, {.Path = path, .ConcurrentLimit = -1}));
    // Three of the five lines come from the service itself: `Rendering` for the image and for the
    // CSV, and the warning about the limit.
    EXPECT_EQ(log.CountLinesWith("public-dashboards/0123..."), 5);
    EXPECT_EQ(log.CountLinesWith("0123456789"), 0) << text::Join(log.Lines(), "\n");
  }

  // An empty result means that no file was left behind.
  std::string FilesIn(std::string_view folder) const {
    return text::Join(MUST(os::ReadNames(console.Folder / text::Concat("data/", folder))), " ");
  }

  const Context ctx;
  Console console;
  const lumeris::testkit::Account ann = console.NewUser("ann", "Editor");
  // Stands still until a test advances it, so retries and refreshes that take minutes cost no
  // waiting.
  lumeris::testkit::ManualClock clock;
  prom::Registry registry;
  metrics::Catalogue metrics{registry};
  InstalledRenderer plugins;
  // Keeps references to the clock, the metrics, the plug-ins and the console's parts, so it has to
  // be declared after them.
  const std::unique_ptr<RenderingService> service =
      MUST(RenderingService::New({.Cfg = *console.Services().Cfg,
                                  .Clock = clock,
                                  .Metrics = metrics,
                                  .RemoteCache = *console.Services().RemoteCache,
                                  .RendererPluginManager = plugins}));
  // Declared last and so destroyed first, before the service that its task works on.
  tasks::Group running;
};

/// A rendering server that the test plays.
struct PlayedServer {
  /// Answers all but the version.
  std::function<void(http::ResponseWriter&, http::Request&)> Answer;
  // By default new enough for all capabilities that the service lists. Another test writes the
  // name in lower case, which is understood too.
  std::string Version = R"({"Version": "3.5.0"})";
  // A 500 makes the service try again, while a 404 is taken as version 1.0.0.
  int VersionStatus = http::StatusOK;

  // Reads the members at each request, so a test can change the answers between two calls. It
  // stands last so that they exist before the server starts.
  http::testkit::TestServer server{[this](http::ResponseWriter& writer, http::Request& request) {
    if (request.URL.Path == "/render/version") {
      writer.WriteHeader(VersionStatus);
      writer.Write(Version).Ignore();
    } else {
      Answer(writer, request);
    }
  }};
};

// The order of the bases matters: the server has to run before the fixture's settings can name its
// address.
class RemoteRendererTest : public PlayedServer, public RenderingServiceTest {
 protected:
  RemoteRendererTest() : RenderingServiceTest(Settings + server.URL() + "/render") {}
};

// The played server acts as the renderer's browser: it signs in to the console with the key it was
// given and returns what it sees there as the image.
TEST_F(RemoteRendererTest, SignsItsBrowserInWhileItRenders) {
  http::Request asked;
  std::string key;
  Answer = [&](http::ResponseWriter& writer, http::Request& request) {
    asked = request;
    key = request.URL.Query().Get("renderKey");
    lumeris::testkit::Caller browser = console.Stranger();
    // The key arrives in the query, and the browser shows it as a cookie.
    browser.Cookies["renderKey"] = key;
    writer.Write(browser.Get("/api/user").Body).Ignore();
  };
  Run();
  const RenderResult image = MUST(Service().Render(ctx, {.Timeout = 61900ms,
                                                         .OrgID = 1,
                                                         .UserID = ann.ID,
                                                         .OrgRole = "Editor",
                                                         .Width = 800,
                                                         .Height = 400,
                                                         .Path = "d-solo/a/b?orgId=1&panelId=2",
                                                         .Timezone = "UTC+02:00",
                                                         .Headers = {{"Accept-Language", "de"}}}));
  // The key differs from run to run and is replaced before comparing. 61.9 s become 61 whole
  // seconds, the sign of the time zone's offset is turned round, `render=1` is added to the page's
  // address, and the scale factor is 1 without being set.
  EXPECT_EQ(text::ReplaceAll(asked.RequestURI, key, "KEY"),
            "/render?deviceScaleFactor=1.000000&domain=console.example&encoding=&height=400&renderKey=KEY&timeout=61&"
            "timezone=UTC-02%3A00&url=http%3A%2F%2Fconsole.example%3A8080%2Fsub%2Fd-solo%2Fa%2Fb%3ForgId%3D1%26panelId"
            "%3D2%26render%3D1&width=800");
  EXPECT_EQ(asked.Header.Get("X-Auth-Token"), "-");
  EXPECT_EQ(asked.Header.Get("Accept-Language"), "de");
  EXPECT_EQ(asked.Header.Get("User-Agent"), "Zephrin/" + console.Services().Cfg->BuildVersion);
  EXPECT_THAT(image.FilePath, AllOf(HasSubstr(console.Folder / "data/png/"), EndsWith(".png")));
  // The saved file holds the console's answer, which proves that the key stood for ann.
  EXPECT_THAT(MUST(os::ReadFile(image.FilePath)), HasSubstr(R"("login":"ann")"));

  // The same key is refused once the render is over, because the service has ended it.
  lumeris::testkit::Caller late = console.Stranger();
  late.Cookies["renderKey"] = key;
  EXPECT_THAT(late.Get("/api/user"), lumeris::testkit::Says(401, "Invalid Render Key"));
}

// Renders twice in one session, as two different roles.
TEST_F(RemoteRendererTest, ASessionKeepsItsKeyUntilItIsDisposed) {
  std::vector<std::string> keys;
  Answer = [&](http::ResponseWriter&, http::Request& request) {
    keys.emplace_back(request.URL.Query().Get("renderKey"));
  };
  Run();
  const auto session = MUST(Service().CreateRenderingSession(ctx, {.OrgID = 1, .OrgRole = "Viewer"},
                                                             {.Expiry = 5min, .RefreshExpiryOnEachRequest = true}));
  for (const char* role : {"Editor", "Admin"}) {
    EXPECT_OK(Service().Render(ctx, {.Timeout = 1min, .OrgID = 2, .OrgRole = role, .Path = "d/x?a"}, *session));
    // The key stays the same, but stands for the user of the latest render: first Editor, then
    // Admin, and no longer the Viewer that the session began with.
    EXPECT_EQ(Service().GetRenderUser(ctx, keys.back()).value_or(RenderUser{}).OrgRole, role);
  }
  EXPECT_EQ(keys[0], keys[1]);
  // Disposing has to remove the key even when the caller's context has already ended.
  const CancelScope ended = ctx.WithCancel();
  ended.Cancel();
  session->Dispose(ended);
  EXPECT_FALSE(Service().GetRenderUser(ctx, keys[0]));
}

// Makes its calls from within the server's answer, where the outer render is certain to be still
// in progress and the count is 1.
TEST_F(RemoteRendererTest, BeyondTheLimitSomethingElseStandsInForAnImage) {
  std::vector<std::string> results;
  // Notes the placeholder's file name, or the error's text if there is no file.
  const auto note = [&](const Result<RenderResult>& result) {
    results.push_back(result ? std::string(text::Cut(result->FilePath, "public/img/").After)
                             : std::string(result.Err().Text()));
  };
  Answer = [&](http::ResponseWriter&, http::Request&) {
    // The nested render below reaches this handler as well. By then there are results, so it
    // returns at once and doesn't go round forever.
    if (!results.empty()) {
      return;
    }
    // No limit is given, which works as 0: the outer render starts at 0 > 0, and this one is
    // refused at 1 > 0. The odd theme must give the dark image.
    note(Service().Render(ctx, {.Path = "x?", .Theme = "../light"}));
    note(Service().Render(ctx, {.Path = "x?", .Theme = "light"}));
    note(Service().Render(ctx, {.ErrorConcurrentLimitReached = true, .Path = "x?"}));
    EXPECT_FAILS(Service().RenderCSV(ctx, {.Path = "x?"}, nullptr), ErrConcurrentLimitReached);
    // 1 > 1 is false, so this one reaches the renderer.
    EXPECT_OK(Service().Render(ctx, {.Timeout = 1min, .Path = "x?", .ConcurrentLimit = 1}));
    // The nested render has been counted down again, and only the outer one is left.
    EXPECT_EQ(metrics.RenderingQueueSize.Value(), 1);
  };
  Run();
  EXPECT_OK(Service().Render(ctx, {.Timeout = 1min, .Path = "x?"}));
  EXPECT_THAT(results, testing::ElementsAre("rendering_limit_dark.png", "rendering_limit_light.png",
                                            "rendering concurrent limit reached"));
  EXPECT_EQ(metrics.RenderingQueueSize.Value(), 0);
  // The two placeholders, the nested render and the outer one. The refusal with an error counts as
  // a failure.
  EXPECT_EQ(metrics.RenderingRequest.With({"success", "png"}).Value(), 4);
  EXPECT_EQ(metrics.RenderingRequest.With({"failure", "csv"}).Value(), 1);
}

// `status` steers the played server: 0 keeps silent until the client gives up, 200 sends half a
// file and then stalls, and 500 fails outright.
TEST_F(RemoteRendererTest, SaysWhatWentWrongAndKeepsTheKeySecret) {
  std::string key;
  int status = 500;
  std::string disposition = "attachment; filename=\"a b.csv\"";
  Answer = [&](http::ResponseWriter& writer, http::Request& request) {
    key = request.URL.Query().Get("renderKey");
    const int answer = status;  // The client may be gone before the rest.
    if (answer == 0) {
      std::ignore = tasks::WaitForEnd(request.Context);
      return;
    }
    writer.Header().Set("Content-Disposition", disposition);
    writer.WriteHeader(answer);
    writer.Write("half").Ignore();
    // Sends the head and the first bytes right away, so the client is already reading the body
    // when the server stalls.
    writer.Flush();
    if (answer == http::StatusOK) {
      std::ignore = tasks::WaitForEnd(request.Context);
    }
  };
  Run();
  const char* refused = "remote rendering request failed, status code: 500, status: 500 Internal Server Error";
  EXPECT_FAILS(Service().Render(ctx, {.Timeout = 1min, .Path = "x?"}), refused);
  EXPECT_FAILS(Service().RenderCSV(ctx, {.Timeout = 1min, .Path = "x?"}, nullptr), refused);
  disposition = "";
  // Without the header that names the file, a CSV request fails with a different error from that
  // for the status.
  EXPECT_FAILS(Service().RenderCSV(ctx, {.Timeout = 1min, .Path = "x?"}, nullptr), Not(refused));
  // The failed requests have left no files.
  EXPECT_EQ(FilesIn("png") + FilesIn("csv"), "");

  status = 0;
  // The manual clock isn't moved here, so a request's time limit runs in real time. No head
  // arrives within 100 ms, which gives an exceeded deadline and not `ErrTimeout`.
  const Result<RenderResult> silent = Service().Render(ctx, {.Timeout = 100ms, .Path = "x?"});
  EXPECT_FAILS(silent, ErrDeadlineExceeded);
  // The key is part of the address that was asked, so the error's text must not repeat that
  // address in full.
  EXPECT_FAILS(silent, AllOf(HasSubstr("failed to send request to remote rendering service: "), Not(HasSubstr(key))));
  EXPECT_FALSE(Service().GetRenderUser(ctx, key));

  // The head has to arrive in time, so this takes as long as the machine needs.
  status = http::StatusOK;
  // Starts with the earlier error, so that the loop runs at least once.
  Result<RenderResult> stuck = silent;
  // Tries 10 ms, 20 ms, 40 ms and so on until the head arrives in time. The limit then runs out
  // while the body is being read, which is the case that gives `ErrTimeout`.
  for (Duration timeout = 10ms; stuck.Is(ErrDeadlineExceeded); timeout *= 2) {
    stuck = Service().Render(ctx, {.Timeout = timeout, .Path = "x?"});
  }
  EXPECT_FAILS(stuck, ErrTimeout);
  EXPECT_FALSE(Service().GetRenderUser(ctx, key));
  // Just the last try counts as a time-out; those that got no head were counted as failures.
  EXPECT_EQ(metrics.RenderingRequest.With({"timeout", "png"}).Value(), 1);
}

TEST_F(RemoteRendererTest, TheLogOpensNoPage) {
  Answer = [](http::ResponseWriter& writer, http::Request&) {
    // Gives the CSV request the header it needs, so that it too fails because of the status.
    writer.Header().Set("Content-Disposition", "attachment");
    writer.WriteHeader(http::StatusInternalServerError);
  };
  Run();
  ExpectNoKeyOfTheirPageInTheLog(/*fails=*/true);
}

TEST_F(RemoteRendererTest, ASilentRendererDoesNotHoldUpTheServersEnd) {
  Answer = [&](http::ResponseWriter&, http::Request& request) {
    // Ends `Run` from within the answer, when the render is surely waiting. The error must then be
    // `ErrCanceled`, well before the limit of 10 s.
    running.Cancel();
    std::ignore = tasks::WaitForEnd(request.Context);
  };
  Run();
  EXPECT_FAILS(Service().Render(ctx, {.Timeout = 10s, .Path = "x?"}), ErrCanceled);
}

TEST_F(RemoteRendererTest, ItsVersionTellsWhatItCanDo) {
  VersionStatus = http::StatusInternalServerError;
  // The fixture's `Run` would wait for a version, and at first there is none.
  running.Start([this](const Context& running) { return Service().Run(running); });
  for (int failed = 1; failed <= 3; ++failed) {
    // Waits until both the refresh ticker and the pause before the next try are set. Advancing the
    // clock earlier could miss the pause.
    clock.AwaitTimers(2);
    EXPECT_FAILS(Service().HasCapability(ctx, ScalingDownImages), ErrInvalidPluginVersion);
    // The third failure is the last, so the fourth and final try gets the 404.
    VersionStatus = failed == 3 ? http::StatusNotFound : VersionStatus;
    clock.Advance(15s);
  }
  EXPECT_SOON(Service().Version(), "1.0.0");
  EXPECT_FAILS(Service().SanitizeSVG(ctx, {}),
               "svg sanitization unsupported, requires image renderer version: >= 3.5.0");

  VersionStatus = http::StatusOK;
  const struct {
    const char* version;
    bool scales;
    // Versions just below and exactly at the bounds: 3.4.0 for scaling, 3.5.0 for sanitizing.
    bool sanitizes;
  } cases[] = {{"3.3.9", false, false}, {"3.4.0", true, false}, {"3.5.0", true, true}};
  for (const auto& [version, scales, sanitizes] : cases) {
    Version = text::Format(R"({"version": "%s"})", version);
    // The ticker started 45 s before the first of these steps, so each step of 15 minutes passes
    // one tick.
    clock.Advance(15min);
    EXPECT_SOON(Service().Version(), version);
    EXPECT_EQ(MUST(Service().HasCapability(ctx, ScalingDownImages)).IsSupported, scales) << version;
    EXPECT_EQ(MUST(Service().HasCapability(ctx, SvgSanitization)).IsSupported, sanitizes) << version;
  }
  EXPECT_FAILS(Service().HasCapability(ctx, CapabilityName("Painting")), ErrUnknownCapability);
}

// Keeps the last image request for the test to look at, and answers with the error text in
// `Failure`.
class FakeRendererPlugin final : public pluginextensionv2::RendererPlugin {
 public:
  Result<pluginextensionv2::RenderResponse> Render(const Context& ctx,
                                                   const pluginextensionv2::RenderRequest& request) override {
    Asked = request;
    WaitIfLate(ctx);
    return pluginextensionv2::RenderResponse{.Error = Failure};
  }
  Result<pluginextensionv2::RenderCSVResponse> RenderCSV(const Context& ctx,
                                                         const pluginextensionv2::RenderCSVRequest&) override {
    WaitIfLate(ctx);
    return pluginextensionv2::RenderCSVResponse{.Error = Failure, .FileName = "a.csv"};
  }
  Result<pluginextensionv2::SanitizeResponse> Sanitize(const Context&,
                                                       const pluginextensionv2::SanitizeRequest& request) override {
    return pluginextensionv2::SanitizeResponse{.Error = Failure, .Sanitized = request.Config};
  }

  pluginextensionv2::RenderRequest Asked;
  std::string Failure;
  bool IsLate = false;

 private:
  // Waits for the context's end but reports no error, so it is up to the caller to notice that the
  // answer came late.
  void WaitIfLate(const Context& ctx) const {
    if (IsLate) {
      std::ignore = tasks::WaitForEnd(ctx);
    }
  }
};

class PluginRendererTest : public RenderingServiceTest {
 protected:
  // Names no rendering server, so the service turns to the plug-in. Protocol and address are those
  // that can't go into a callback address as they are.
  PluginRendererTest() : RenderingServiceTest("[server]\nprotocol = h2\nhttp_addr = 0.0.0.0") {}

  // Works before or after `Run`, as the service asks for the plug-in anew at each call.
  void Install() {
    plugins::JSONData manifest;
    manifest.Info.Version = "3.5.0";
    plugins.Plugin = std::make_shared<plugins::Plugin>(std::move(manifest));
    plugins.Plugin->PluginDir = folder.Path();
    plugins.Plugin->RegisterClient(backEnd);
    plugins.Plugin->SetRenderer(renderer);
  }

  const TempFolder folder;
  const std::shared_ptr<plugins::testkit::BackEnd> backEnd = std::make_shared<plugins::testkit::BackEnd>();
  const std::shared_ptr<FakeRendererPlugin> renderer = std::make_shared<FakeRendererPlugin>();
};

TEST_F(PluginRendererTest, TellsThePluginAllAndTheCallerWhatWentWrong) {
  Install();
  // Must be there before the end of `Run`, which is to delete it.
  const std::string debugLog = folder.Write("chrome-win/debug.log", "");
  Run();
  // The width of 2^40 doesn't fit the plug-in's 32-bit field and must arrive as the largest value
  // that does.
  EXPECT_OK(Service().Render(
      ctx, {.Timeout = 1min, .Width = int64_t{1} << 40, .Path = "x?a", .Timezone = "UTC-5", .DeviceScaleFactor = 2.5}));
  const pluginextensionv2::RenderRequest& asked = renderer->Asked;
  EXPECT_EQ(asked.Url, text::Concat("https://localhost:", console.Services().Cfg->HTTPPort, "/x?a&render=1"));
  EXPECT_EQ(std::tie(asked.Domain, asked.Timezone, asked.Timeout, asked.DeviceScaleFactor, asked.Width),
            std::tuple("localhost", "UTC+5", 60, 2.5, INT32_MAX));

  renderer->IsLate = true;
  EXPECT_FAILS(Service().Render(ctx, {.Timeout = 1ms, .Path = "x?"}), ErrTimeout);
  // Unlike a late image, a late CSV answer is accepted.
  EXPECT_EQ(MUST(Service().RenderCSV(ctx, {.Timeout = 1ms, .Path = "x?"}, nullptr)).FileName, "a.csv");
  renderer->IsLate = false;
  renderer->Failure = "no page";
  EXPECT_FAILS(Service().Render(ctx, {.Timeout = 1min, .Path = "x?"}), "rendering failed: no page");
  EXPECT_FAILS(Service().SanitizeSVG(ctx, {}), "sanitizer - plugin: failed to sanitize: no page");
  running.Cancel();
  // The log is removed as the last step of `Run`, so the test waits for that before it looks.
  EXPECT_OK(running.Wait());
  EXPECT_FAILS(os::Stat(debugLog), os::ErrNotExist);
}

TEST_F(PluginRendererTest, TheLogOpensNoPage) {
  Install();
  Run();
  ExpectNoKeyOfTheirPageInTheLog(/*fails=*/false);
}

TEST_F(PluginRendererTest, OneThatComesLaterIsNotUsed) {
  // Finds no plug-in and returns at once, so it needs no background task.
  EXPECT_OK(Service().Run(ctx));
  for (const bool isInstalled : {false, true}) {
    EXPECT_EQ(Service().IsAvailable(ctx), isInstalled);
    EXPECT_THAT(MUST(Service().Render(ctx, {.Path = "x?"})).FilePath,
                EndsWith("/public/img/rendering_plugin_not_installed.png"));
    EXPECT_FAILS(Service().Render(ctx, {.ErrorRenderUnavailable = true, .Path = "x?"}), ErrRenderUnavailable);
    EXPECT_FAILS(Service().RenderCSV(ctx, {.Path = "x?"}, nullptr), ErrRenderUnavailable);
    // Once a plug-in is installed, the check for availability passes, but there is still no
    // version to read. That error keeps `SanitizeSVG` from using a back end that was never set.
    EXPECT_FAILS(Service().SanitizeSVG(ctx, {}), isInstalled ? ErrInvalidPluginVersion : ErrRenderUnavailable);
    // Takes effect for the second round: a plug-in is now available, yet images still get the
    // placeholder.
    Install();
  }
  // An empty theme gives the dark image, a wrapped `ErrTimeout` still counts as a time-out, and
  // other errors share one image.
  for (const auto& [theme, error, name] : {std::tuple("", Error(ErrTimeout), "timeout_dark"),
                                           {"light", errors::Format("late: %w", ErrTimeout), "timeout_light"},
                                           {"light", Error(ErrRenderUnavailable), "error_light"}}) {
    const std::string path = MUST(Service().RenderErrorImage(theme, error)).FilePath;
    EXPECT_THAT(path, EndsWith(text::Concat("public/img/rendering_", name, ".png")));
    // The signature of a PNG file contains these letters, so the placeholder is really there and
    // is an image.
    EXPECT_THAT(MUST(os::ReadFile(path)), HasSubstr("PNG"));
  }
}

}  // namespace
}  // namespace lumeris::rendering
