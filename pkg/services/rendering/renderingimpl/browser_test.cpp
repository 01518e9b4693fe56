#include "base/os/file.h"
#include "pkg/plugins/testkit/process.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/wiring/rendering.h"
#include "pkg/services/rendering/rendering.h"
#include "pkg/services/rendering/testkit/renderer.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::rendering {
namespace {

using lumeris::testkit::Answer;
using lumeris::testkit::Console;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

/// The size that a PNG file names in its first chunk.
std::pair<int, int> SizeOf(std::string_view png) {
  const auto number = [&](size_t at) {
    return static_cast<uint8_t>(png[at + 2]) << 8 | static_cast<uint8_t>(png[at + 3]);
  };
  return png.starts_with("\x89PNG") ? std::pair(number(16), number(20)) : std::pair(0, 0);
}

/// Has a real browser load pages of the running server.
void ExpectRenders(Console& console) {
  const lumeris::testkit::Account ann = console.NewUser("ann", "Editor");
  lumeris::testkit::Caller browser = console.As(ann);
  Service& service = *console.Services().Rendering->Service;
  console.Start();
  while (service.Version().empty()) {
    std::this_thread::yield();
  }
  EXPECT_THAT(browser.Get("/api/frontend/settings/"),
              lumeris::testkit::Answered(200, R"({"rendererAvailable": true, "rendererVersion": "3.6.1"})"));

  const Answer image = browser.Get("/render/api/user?width=300&height=200&scale=2&tz=Europe%2FRome");
  EXPECT_EQ(image.Header.Get("Content-Type"), "image/png") << image.Body;
  EXPECT_EQ(SizeOf(image.Body), std::pair(600, 400));

  const Context ctx;
  const RenderCSVResult csv = MUST(service.RenderCSV(
      ctx, {.Timeout = 1min, .OrgID = 1, .UserID = ann.ID, .OrgRole = "Editor", .Path = "api/user?a=1"}, nullptr));
  EXPECT_THAT(csv.FileName, testing::EndsWith(".csv"));
  EXPECT_THAT(MUST(os::ReadFile(csv.FilePath)), HasSubstr("ann@example.org"));

  EXPECT_THAT(MUST(service.SanitizeSVG(
                  ctx, {.Filename = "a \"b\".svg", .Content = R"(<svg onload="steal()"><script>steal()</script>
                        <defs><path id="p" d="M0 0h9"/></defs><use href="#p"/></svg>)"}))
                  .Sanitized,
              AllOf(HasSubstr("<svg>"), HasSubstr("<use"), HasSubstr("M0 0h9"), Not(HasSubstr("steal"))));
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

TEST(RenderingInABrowser, ThroughAPlugin) {
    const lumeris::testkit::TempFolder folder;
    folder.Write("renderer/plugin.json",
                 R"({"id": "images", "type": "renderer", "backend": true, "info": {"version": "3.6.1"}})");
    plugins::testkit::WriteExecutable(
        folder, "renderer/plugin_start_linux_amd64",
        "exec /usr/bin/python3 " + MUST(os::WorkingDirectory()) + "/" + testkit::RendererScript + " plugin");
    Console console("[paths]\nplugins = " + folder.Path() + "\n[plugins]\nallow_loading_unsigned_plugins = images");
    ExpectRenders(console);
}

}  // namespace
}  // namespace lumeris::rendering
