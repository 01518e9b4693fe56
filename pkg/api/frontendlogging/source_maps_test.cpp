#include "pkg/api/frontendlogging/source_maps.h"

#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "pkg/api/frontendlogging/sentry_event.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/plugins/store.h"
#include "pkg/server/testkit/console.h"
#include "pkg/setting/cfg.h"

namespace lumeris::frontendlogging {
namespace {

/// Its first line comes from 7:2 of the source, where the symbol "render" stands.
std::string MapOf(std::string_view source) {
  return text::Format(R"({"version": 3, "sources": ["%s"], "names": ["render"], "mappings": "AAMEA"})", source);
}

class SourceMapStoreTest : public ::testing::Test, private plugins::StaticRouteResolver {
 protected:
  std::vector<plugins::StaticRoute> Routes() const override {
    return {{"a", folder / "plugins/a"}, {"a-b", folder / "plugins/a-b"}};
  }

  std::string Resolve(const std::string& script) {
    const Result<std::optional<Frame>> resolved =
        store.ResolveSourceLocation({}, {.Filename = script, .Lineno = 1, .Colno = 500});
    return !resolved ? "error" : *resolved ? (*resolved)->String().substr(3) : "none";
  }

  const testkit::TempFolder folder;
  const setting::Cfg cfg{.AppSubURL = "/console",
                         .StaticRootPath = folder / "public",
                         .CDNRootURL = MUST(url::Parse("https://cdn.example/x"))};
  SourceMapStore store{cfg, *this};
};

TEST_F(SourceMapStoreTest, FindsMapsBesideTheirScriptsAndNowhereElse) {
  for (const char* path : {"public/build/app.js", "public/secret.js", "secret.js", "plugins/a/module.js",
                           "plugins/a-b/module.js", "plugins/secret.js"}) {
    folder.Write(std::string(path) + ".map", MapOf(path));
  }
  folder.Write("public/build/broken.js.map", "{}");
  const std::string core = "at render (core|public/build/app.js:7:2)";
  const std::pair<std::string, std::string> cases[] = {
      {"http://h:3000/public/build/app.js", core},
      {"/public/build/app.js?v=1", core},
      {"https://h/console/public/build/app.js", core},
      {"https://h/other/public/build/app.js", "none"},
      {"https://cdn.example/x/tessaly/9/public/build/app.js", core},
      {"https://other.example/x/tessaly/9/public/build/app.js", "none"},
      {"/public/plugins/a/module.js", "at render (a|plugins/a/module.js:7:2)"},
      {"/console/public/plugins/a/module.js", "at render (a|plugins/a/module.js:7:2)"},
      {"/public/plugins/a-b/module.js", "at render (a-b|plugins/a-b/module.js:7:2)"},
      {"/public/plugins/unknown/module.js", "none"},
      {"/public/build/../secret.js", "none"},
      {"/console/public/build/../secret.js", "none"},
      {"/public/build/../../secret.js", "none"},
      {"/public/build/....//....//secret.js", "none"},
      {"/public/build/%2e%2e/secret.js", "none"},
      {"/public/plugins/a/../secret.js", "none"},
      {"/public/plugins/a/..%2fsecret.js", "none"},
      {"/public/build/" + std::string(100'000, 'x'), "none"},
      {"/secret.js", "none"},
      {"", "none"},
      {"/public/build/broken.js", "error"},
      {"/public/build/app.js%00", "error"},
      {"http://[", "error"},
  };
  for (const auto& [script, place] : cases) {
    EXPECT_EQ(Resolve(script), place) << script.substr(0, 100);
  }
}

TEST_F(SourceMapStoreTest, ReadsEachMapOnce) {
  EXPECT_EQ(Resolve("/public/build/late.js"), "none");
  const std::string late = folder.Write("public/build/late.js.map", MapOf("late"));
  EXPECT_EQ(Resolve("/public/build/late.js"), "none") << "its absence is remembered";
  for (int i = 0; i < 1000; ++i) {
    Resolve(text::Format("/public/build/%d.js", i));
  }
  EXPECT_EQ(Resolve("/public/build/late.js"), "at render (core|late:7:2)") << "but not for ever";
  folder.Write("public/build/late.js.map", "changed");
  EXPECT_EQ(Resolve("/public/build/late.js"), "at render (core|late:7:2)");

  folder.Write("public/build/broken.js.map", "{}");
  EXPECT_EQ(Resolve("/public/build/broken.js"), "error");
  EXPECT_EQ(Resolve("/public/build/broken.js"), "none") << "one report can ask for it thousands of times";
}

TEST(SourceMaps, LeadFromReportsToTheSources) {
  const testkit::TempFolder folder;
  folder.Write("panel/plugin.json", R"({"id": "my-panel", "type": "panel"})");
  folder.Write("panel/module.js.map", MapOf("src/panel.ts"));
  const std::string settings = text::Format(
      "[paths]\nplugins = %s\n[plugins]\nallow_loading_unsigned_plugins = my-panel\n[log.frontend]\n", folder.Path());
  const std::string trace =
      R"({"frames": [{"function": "a", "filename": "http://h/public/plugins/my-panel/module.js", "lineno": 1, "colno": 9},
                     {"function": "b", "filename": "http://h/else.js", "lineno": 1, "colno": 9}]})";
  {
    testkit::Console console(settings);
    const testkit::LogCapture log;
    console.Stranger().Post("/log",
                            R"({"exception": {"values": [{"type": "E", "value": "v", "stacktrace": )" + trace + "}]}}");
    EXPECT_EQ(log.Find("E: v").at(0).at("stacktrace"),
              "E: v\n  at render (my-panel|src/panel.ts:7:2)\n  at b (http://h/else.js:1:9)");
  }
  testkit::Console console(settings + "provider = zephrin\n");
  const testkit::LogCapture log;
  console.Stranger().Post("/log-zephrin-javascript-agent",
                          R"({"exceptions": [{"type": "E", "value": "v", "stacktrace": )" + trace + "}]}");
  EXPECT_EQ(log.Find("E: v").at(0).at("stacktrace"),
            "E: v\n  at render (src/panel.ts:7:2)\n  at b (http://h/else.js:1:9)");
}

}  // namespace
}  // namespace lumeris::frontendlogging
