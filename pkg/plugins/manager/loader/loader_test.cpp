/*
 * Runs the real loader, registry, process manager and storage on manifests written to a temporary
 * folder. Signatures and back ends come from two maps of the fixture, which the loader's callbacks
 * look up during a load, so a test fills or changes them before it calls `Load`. The tests go from
 * finding and reading manifests over addresses, equal ids and signatures to starting and
 * unloading. What happened is then read from the result, the registry, the captured log or the
 * fake back ends.
 */
#include "pkg/plugins/manager/loader/loader.h"

#include <filesystem>

#include "base/os/file.h"
#include "base/tasks/signal.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/sandbox.h"
#include "base/text/path.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/plugins/testkit/back_end.h"

namespace lumeris::plugins::loader {
namespace {

using plugins::testkit::BackEnd;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// The order of the members matters: the process manager and the loader keep references to members
// above them, so the loader is built last and destroyed first.
class LoaderTest : public testing::Test {
 protected:
  /// Writes a manifest, and returns its folder.
  std::string Write(const std::string& place, const std::string& manifest) {
    // `Write` of the temporary folder gives back the path of the file, from which `Dir` takes the
    // folder: `root/a/plugin.json` becomes `root/a`.
    return path::Dir(folder.Write(place + "/plugin.json", manifest));
  }

  std::string Write(const std::string& place, std::string_view id, std::string_view type) {
    // The shortest manifest that is accepted, since `ReadManifest` refuses one without an id or a
    // valid type.
    return Write(place, text::Format(R"({"id": "%s", "type": "%s"})", id, type));
  }

  /// The ids of what was loaded.
  Result<std::vector<std::string>> Load(const Class& origin, const std::string& place = "") {
    std::vector<std::string> ids;
    // A load that fails as a whole is passed on. A plug-in that was merely left out is just
    // missing from the ids.
    for (const auto& plugin : TRY(loader.Load(ctx, origin, {folder / place}))) {
      ids.push_back(plugin->ID);
    }
    return ids;
  }

  std::shared_ptr<Plugin> Loaded(std::string_view id) {
    const auto plugin = registry.Plugin(id);
    // Names the missing id, since the tests use the result without looking for null.
    if (!plugin) {
      errors::Fail("%s is not registered", id);
    }
    return plugin;
  }

  const Context ctx;
  const lumeris::testkit::TempFolder folder;
  const std::string root = folder.Path();
  prom::Registry metricsRegistry;
  metrics::Catalogue metrics{metricsRegistry};
  // These four ids may load without a signature. Tests of refusals take other ids, such as `shop`
  // or `plain`.
  config::Cfg cfg{.PluginsPath = root, .PluginsAllowUnsigned = {"app", "panel", "nested", "other"}};
  registry::InMemory registry;
  lumeris::testkit::ManualClock clock;
  process::Manager processes{registry, clock};
  storage::FS storage{root, log::New("loader.fs")};
  std::map<std::string, SignatureStatus, std::less<>> signatures;  ///< Unsigned where absent.
  std::map<std::string, std::shared_ptr<BackEnd>, std::less<>> backEnds;
  Loader loader{{.Cfg = cfg,
                 .Registry = registry,
                 .BackEnds = [this](const auto& plugin) -> backendplugin::PluginFactoryFunc {
                   const auto found = backEnds.find(plugin->ID);
                   if (found == backEnds.end()) {
                     // Means that there is no back end to be had, which fails the load if the
                     // manifest asks for one.
                     return nullptr;
                   }
                   return [backEnd = found->second](auto&&, auto&&, std::vector<std::string> environment) {
                     // Kept on the fake, so that a test can look at the variables it was handed.
                     backEnd->Environment = std::move(environment);
                     return Result<std::shared_ptr<backendplugin::Plugin>>(backEnd);
                   };
                 },
                 .Signatures = [this](const Plugin& plugin) -> Result<signature::Signature> {
                   const auto found = signatures.find(plugin.ID);
                   // An absent id gives a status and not an error, so the loader's own rules
                   // decide whether the plug-in may load.
                   return signature::Signature{.Status = found != signatures.end() ? found->second : SignatureUnsigned};
                 },
                 .Processes = processes,
                 .Storage = storage,
                 .Metrics = metrics}};
};

// Folders are searched in the given order, `b` before `a`, and by name within each, where
// `Plugin.json` precedes `built`. Where a folder has a `dist`, the manifest in its `src` is passed
// over. So are those directly in `datasource/jaeger` and `panel/news`, while one in a folder below
// or in a folder of similar name is found.
TEST_F(LoaderTest, FindsManifestsInOrder) {
  for (const std::string place :
       {"b/plain", "b/built/src", "b/built/dist", "b/plain/node_modules/x", "b/Plugin.json", "a/datasource/jaeger",
        "a/datasource/jaeger/src", "a/panels/jaeger", "a/panel/news"}) {
    // The id can be the same throughout, as the finder gives back paths and leaves equal ids to
    // the loader.
    Write(place, "panel", "panel");
  }
  // Neither a file nor a dangling link named `node_modules` disturbs the search. A dangling link
  // of another name fails it, as the last step shows.
  folder.Write("a/panels/node_modules", "a file of that name");
  std::filesystem::create_symlink(root + "/nowhere", root + "/a/node_modules");
  const lumeris::testkit::LogCapture log;
  EXPECT_THAT(MUST(Finder().Find({root + "/b", root + "/missing", root + "/a"})),
              ElementsAre(root + "/b/Plugin.json/plugin.json", root + "/b/built/dist/plugin.json",
                          root + "/b/plain/plugin.json", root + "/a/datasource/jaeger/src/plugin.json",
                          root + "/a/panels/jaeger/plugin.json"));
  // A folder that doesn't exist is logged and doesn't fail the search.
  EXPECT_EQ(log.Find("Skipping finding plugins as directory does not exist").at(0).at("path"), root + "/missing");

  std::filesystem::create_symlink(root + "/nowhere", root + "/a/dangling");
  EXPECT_FAILS(Finder().Find({root + "/a"}), os::ErrNotExist);
}

// The error of `ReadManifest` goes to the log, while the load itself succeeds with nothing. Types
// are told apart by case, so `Panel` is refused, and an unknown role fails while the JSON is
// decoded.
TEST_F(LoaderTest, LeavesOutWhatIsNoManifest) {
  const std::pair<const char*, const char*> cases[] = {
      {"{", "end"},
      {"[]", "cannot read array"},
      {R"({"type": "panel"})", "did not find valid type or id properties in plugin.json"},
      {R"({"id": "x", "type": "Panel"})", "did not find valid type or id properties in plugin.json"},
      {R"({"id": "x", "type": "panel", "routes": [{"reqRole": "Owner"}]})", "invalid role value: Owner"},
  };
  for (const auto& [manifest, reason] : cases) {
    // A new capture in each round, so that the count below holds for this manifest alone.
    const lumeris::testkit::LogCapture log;
    Write("x", manifest);
    EXPECT_THAT(MUST(Load(ClassCore)), IsEmpty()) << manifest;
    const auto records = log.Find("Skipping plugin loading as its plugin.json could not be read");
    ASSERT_EQ(records.size(), 1) << manifest;
    EXPECT_THAT(records[0].at("err"), HasSubstr(reason));
  }
}

TEST_F(LoaderTest, CompletesTheRecord) {
  Write("core", R"({"id": "core", "type": "panel", "info": {"logos": {"small": "img/a.svg"}}})");
  MUST(Load(ClassCore, "core"));
  const auto core = Loaded("core");
  // A core plug-in is addressed by its type and the name of its folder, here `panel` and `core`.
  EXPECT_EQ(core->BaseURL, "public/app/plugins/panel/core");
  EXPECT_EQ(core->Module, "app/plugins/panel/core/module");
  // The small logo is relative and is joined to the base URL. The large one is missing and gets
  // the icon of the type.
  EXPECT_EQ(core->Info.Logos.Small, "public/app/plugins/panel/core/img/a.svg");
  EXPECT_EQ(core->Info.Logos.Large, "public/img/icn-panel.svg");
  EXPECT_EQ(core->Dependencies.ZephrinVersion, "*");

  // The absolute logo stays as it is, while the `..` of the screenshot is resolved:
  // `public/plugins/app` and `../img/b.png` make `public/plugins/img/b.png`. Both includes ask to
  // be the default page, and the second gives its role in lower case.
  Write("installed/app", R"({"id": "app", "type": "app",
      "info": {"logos": {"small": "https://example.org/a.svg"}, "screenshots": [{"path": "../img/b.png"}]},
      "includes": [{"type": "page", "name": "My Page", "defaultNav": true},
                   {"type": "dashboard", "name": "D", "defaultNav": true, "role": "editor"}]})");
  Write("installed/app/datasource", "nested", "datasource");
  EXPECT_THAT(MUST(Load(ClassExternal, "installed")), UnorderedElementsAre("app", "nested"));
  const auto app = Loaded("app");
  EXPECT_EQ(app->PluginDir, root + "/installed/app");
  EXPECT_EQ(app->Info.Logos.Small, "https://example.org/a.svg");
  EXPECT_EQ(app->Info.Screenshots.at(0).Path, "public/plugins/img/b.png");
  EXPECT_EQ(app->Includes.at(0).Role, roletype::RoleViewer);
  EXPECT_EQ(app->Includes.at(1).Role, roletype::RoleEditor);
  // A dashboard without uid has no page.
  EXPECT_EQ(app->DefaultNavURL, "/plugins/app/page/my-page");

  const auto nested = Loaded("nested");
  // The base URL is the app's. What the nested folder's path has beyond the app's, `/datasource`,
  // goes into the module.
  EXPECT_EQ(nested->IncludedInAppID, "app");
  EXPECT_EQ(nested->BaseURL, "public/plugins/app");
  EXPECT_EQ(nested->Module, "plugins/app/datasource/module");
}

// `shop` is unsigned and not among the allowed ids, so it is refused, while `nested` inside it is
// allowed. With no app to join, the addresses stay those that `MakePlugin` gave.
TEST_F(LoaderTest, InsideARefusedAppAPluginHasItsOwnAddresses) {
  Write("shop", "shop", "app");
  Write("shop/nested", "nested", "panel");
  EXPECT_THAT(MUST(Load(ClassExternal)), ElementsAre("nested"));
  const auto nested = Loaded("nested");
  EXPECT_EQ(nested->BaseURL, "public/plugins/nested");
  EXPECT_EQ(nested->Module, "plugins/nested/module");
  EXPECT_EQ(nested->IncludedInAppID, "");
}

// An id that was registered before the load keeps a plug-in out of the result, as with
// `installed/a`. Two of one id within the same load are both returned, but the registry takes the
// first found, `installed/b`, and the second is logged as not started.
TEST_F(LoaderTest, OfEqualIdsTheFirstHolds) {
  Write("core/a", "panel", "panel");
  Write("installed/a", "panel", "datasource");
  Write("installed/b", "other", "panel");
  Write("installed/c", "other", "datasource");
  const lumeris::testkit::LogCapture log;
  EXPECT_THAT(MUST(Load(ClassCore, "core")), ElementsAre("panel"));
  EXPECT_THAT(MUST(Load(ClassExternal, "installed")), ElementsAre("other", "other"));
  EXPECT_TRUE(Loaded("panel")->IsCorePlugin());
  // The type tells the two apart: `installed/b` is a panel, `installed/c` a data source.
  EXPECT_TRUE(Loaded("other")->IsPanel());
  EXPECT_EQ(log.Find("Could not start plugin").at(0).at("err"), "plugin other is already registered");
}

// A plug-in inside another goes by the outer one's signature: `inside` has none and loads as valid
// under `signed`, and `misled` is reported as modified like `changed`, not as invalid.
TEST_F(LoaderTest, SignaturesKeepPluginsOut) {
  Write("signed", "signed", "panel");
  Write("signed/inside", "inside", "panel");
  Write("changed", "changed", "panel");
  Write("changed/inside", "misled", "panel");
  Write("plain", "plain", "panel");
  signatures = {{"signed", SignatureValid}, {"changed", SignatureModified}, {"misled", SignatureInvalid}};
  EXPECT_THAT(MUST(Load(ClassExternal)), UnorderedElementsAre("signed", "inside"));
  EXPECT_EQ(Loaded("inside")->Signature, SignatureValid);

  // Keyed by id, so that the comparison doesn't depend on the order of the errors.
  const auto errorsByID = [this] {
    std::map<std::string, std::string> codes;
    for (const LoadingError& error : loader.PluginErrors()) {
      codes[error.PluginID] = error.ErrorCode;
    }
    return codes;
  };
  const std::map<std::string, std::string> refused = {
      {"changed", "signatureModified"}, {"misled", "signatureModified"}, {"plain", "signatureMissing"}};
  EXPECT_EQ(errorsByID(), refused);

  // Once it is signed it loads, and is no longer listed.
  signatures["plain"] = SignatureValid;
  EXPECT_THAT(MUST(Load(ClassExternal, "plain")), ElementsAre("plain"));
  EXPECT_FALSE(errorsByID().contains("plain"));

  // Has no signature and isn't among the allowed ids either, but as a bundled plug-in it loads all
  // the same.
  Write("delivered", "delivered", "panel");
  EXPECT_THAT(MUST(Load(ClassBundled, "delivered")), ElementsAre("delivered"));
}

// Settings become variables in upper case after `ZQ_PLUGIN_`. `path` and `id`, the latter in
// either case, are not handed on. A variable that the process already has wins over the setting,
// so `token` is `environment` and not `file`.
TEST_F(LoaderTest, BackEndsGetTheirSettings) {
  // The loader was built before these lines and still sees the values, since it holds the
  // configuration by reference.
  cfg.BuildVersion = "9.1.0";
  cfg.AWSAssumeRoleEnabled = true;
  cfg.AWSAllowedAuthProviders = {"keys", "default"};
  cfg.Azure.Cloud = "AzureCloud";
  cfg.PluginSettings["panel"] = {{"path", "/x"}, {"id", "1"}, {"ID", "2"}, {"api_url", "http://a"}, {"token", "file"}};
  const lumeris::testkit::ScopedEnv own("ZQ_PLUGIN_TOKEN", "environment");
  const lumeris::testkit::ScopedEnv unset("ZQ_PLUGIN_API_URL", std::nullopt);
  backEnds["panel"] = std::make_shared<BackEnd>();
  Write("x", R"({"id": "panel", "type": "panel", "backend": true})");
  MUST(Load(ClassExternal));
  EXPECT_THAT(backEnds["panel"]->Environment,
              ElementsAre("ZQ_PLUGIN_API_URL=http://a", "ZQ_PLUGIN_TOKEN=environment", "ZQ_VERSION=9.1.0",
                          "AWS_AUTH_AssumeRoleEnabled=true", "AWS_AUTH_AllowedAuthProviders=keys,default",
                          "ZQAZPL_AZURE_CLOUD=AzureCloud"));
  EXPECT_EQ(backEnds["panel"]->Starts, 1);

  // Without a back end to be had, nothing of the folder is loaded.
  Write("y/a", "other", "panel");
  Write("y/b", R"({"id": "app", "type": "panel", "backend": true})");
  EXPECT_FAILS(Load(ClassExternal, "y"), std::string("could not find backend factory for plugin"));
  // `other` needs no back end and is found first, yet it isn't registered either.
  EXPECT_EQ(registry.Plugin("other"), nullptr);
}

// `app` is found first, but its start waits for that of `panel`. Were they started one after the
// other, the wait would run out after 10 s and fail. The limit also keeps the test from hanging.
TEST_F(LoaderTest, ABackEndThatHangsHoldsUpNoOther) {
  backEnds = {{"app", std::make_shared<BackEnd>()}, {"panel", std::make_shared<BackEnd>()}};
  tasks::Signal panelHasStarted;
  backEnds["app"]->OnStart = [&] { EXPECT_OK(panelHasStarted.Wait(ctx.WithTimeout(10s))); };
  backEnds["panel"]->OnStart = [&] { panelHasStarted.Set(); };
  Write("a", R"({"id": "app", "type": "panel", "backend": true})");
  Write("b", R"({"id": "panel", "type": "panel", "backend": true})");
  EXPECT_THAT(MUST(Load(ClassExternal)), ElementsAre("app", "panel"));
  EXPECT_EQ(backEnds["app"]->Starts, 1) << "the load waits for all";
}

TEST_F(LoaderTest, UnloadTakesNestedPluginsAlong) {
  backEnds = {{"app", std::make_shared<BackEnd>()}, {"nested", std::make_shared<BackEnd>()}};
  Write("installed/app", R"({"id": "app", "type": "app", "backend": true})");
  Write("installed/app/nested", R"({"id": "nested", "type": "panel", "backend": true})");
  // Shares its id with the core plug-in, which is loaded first and holds the id. This one is
  // therefore left out of the load, though its folder goes with the app's.
  Write("installed/app/panel", "panel", "panel");
  Write("core/panel", "panel", "panel");
  MUST(Load(ClassCore, "core"));
  MUST(Load(ClassExternal, "installed"));

  ASSERT_OK(loader.Unload(ctx, "app"));
  EXPECT_FALSE(std::filesystem::exists(root + "/installed/app"));
  EXPECT_EQ(registry.Plugin("app"), nullptr);
  EXPECT_EQ(registry.Plugin("nested"), nullptr);
  for (const auto& [id, backEnd] : backEnds) {
    EXPECT_TRUE(backEnd->Decommissioned && backEnd->Exited()) << id;
  }
  // The core plug-in of the same id as a nested one stays.
  EXPECT_TRUE(Loaded("panel")->IsCorePlugin());

  // The app has left the registry by now, so a second try finds nothing to unload.
  EXPECT_FAILS(loader.Unload(ctx, "app"), ErrPluginNotInstalled);
  EXPECT_FAILS(loader.Unload(ctx, "panel"), ErrUninstallCorePlugin);
}

// The place is checked before anything is stopped. `other` lies outside the plug-ins folder, and
// `panel` lies directly in it, so that deleting its folder would take the whole plug-ins folder
// along. Both are refused with the same error.
TEST_F(LoaderTest, WhatCannotBeDeletedKeepsRunning) {
  const lumeris::testkit::TempFolder elsewhere;
  elsewhere.Write("plugin.json", R"({"id": "other", "type": "panel", "backend": true})");
  backEnds = {{"other", std::make_shared<BackEnd>()}, {"panel", std::make_shared<BackEnd>()}};
  folder.Write("plugin.json", R"({"id": "panel", "type": "panel", "backend": true})");
  MUST(loader.Load(ctx, ClassExternal, {elsewhere.Path(), root}));
  for (const std::string id : {"other", "panel"}) {
    EXPECT_FAILS(loader.Unload(ctx, id), std::string("cannot uninstall a plugin outside of the plugins directory"));
    EXPECT_FALSE(Loaded(id)->IsDecommissioned());
  }

  const std::string directory = Write("a", "app", "app");
  MUST(Load(ClassExternal, "a"));
  // A folder without its plugin.json isn't recognized as a plug-in's, so the unload fails and the
  // app stays registered.
  ASSERT_OK(os::Remove(directory + "/plugin.json"));
  EXPECT_FAILS(loader.Unload(ctx, "app"), std::string("cannot recognize as plugin folder"));
  EXPECT_NE(registry.Plugin("app"), nullptr);
}

}  // namespace
}  // namespace lumeris::plugins::loader
