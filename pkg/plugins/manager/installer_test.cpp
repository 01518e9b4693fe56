/*
 * Tests installations from end to end, on a temporary folder and a repository that offers prepared
 * archives. `Server` wires up the storage, registry, loader and installer and loads what the
 * folder holds; `Install` then runs the installer, and the tests compare files and running
 * versions with what they expect. Marker files decide on a plug-in's signature and the version in
 * its manifest on its back end, so the content of an archive picks the way in which an update
 * fails.
 */
#include "pkg/plugins/manager/installer.h"

#include <filesystem>

#include "base/os/file.h"
#include "base/tasks/clock.h"
#include "base/testkit/expect.h"
#include "base/testkit/on_wait.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/infra/tracing/testkit/recording_tracer.h"
#include "pkg/plugins/backendplugin/errors.h"
#include "pkg/plugins/backendplugin/grpcplugin/grpc_plugin.h"
#include "pkg/plugins/manager/client/client.h"
#include "pkg/plugins/manager/loader/loader.h"
#include "pkg/plugins/repo/repo.h"
#include "pkg/plugins/repo/testkit/repository.h"
#include "pkg/plugins/testkit/back_end.h"

namespace lumeris::plugins::manager {
namespace {

using testing::HasSubstr;
using zip::testkit::Entry;

using State = std::map<std::string, std::string>;

/// A plug-in whose folder holds a file "signed" has a valid signature, and one with "forged" an invalid one.
Result<signature::Signature> SignatureOf(const Plugin& plugin) {
  const auto has = [&](const char* name) { return std::filesystem::exists(plugin.PluginDir + name); };
  // "signed" is looked for first, so a folder with both files counts as validly signed.
  return signature::Signature{.Status = has("/signed")   ? SignatureValid
                                        : has("/forged") ? SignatureModified
                                                         : SignatureUnsigned};
}

/// What a server has for its plug-ins. A version that is a path is run as that program.
struct Server {
  Server(const std::string& plugins, const repo::Manager& repository)
      : Storage(plugins, log::New("loader.fs")), Installer(repository, Storage, Registry, Loader) {
    // Loads what is on the disk, as at a server's start. `Replaceable` is still empty, so the back
    // ends that start here make no queries.
    MUST(Loader.Load({}, ClassExternal, {plugins}));
  }

  Result<> Install(std::string_view id) {
    // Must be taken before `Add`: back ends that start or stop during the installation look up
    // here whether their id ran before.
    Replaceable = Running();
    return Installer.Add({}, id, "", {"9.1", "linux", "amd64"});
  }

  /// The versions that run, by id.
  State Running() const {
    State versions;
    for (const auto& plugin : Registry.Plugins()) {
      // `Client()` needs no null check: `Manifest` declares a back end for each plug-in, and the
      // loader registers a plug-in only after its initialization succeeded.
      if (plugin->Client()->IsRunning() && !plugin->IsDecommissioned()) {
        versions[plugin->ID] = plugin->Info.Version;
      }
    }
    return versions;
  }

  Result<std::shared_ptr<backendplugin::Plugin>> NewBackEnd(const std::string& id) {
    auto backEnd = std::make_shared<plugins::testkit::BackEnd>();
    // While its versions change places, queries wait.
    const auto query = [this, id, made = backEnd.get()] {
      // The query has to end with ErrCanceled, and it is cancelled by `leave` once it waits. If it
      // came back at once, with an answer or with the error set here, the expectation would fail.
      // Ids that didn't run before are left out, as nobody could have been using them.
      if (Replaceable.contains(id)) {
        made->Failure = backendplugin::PluginUnavailableError;
        const CancelScope call = Context().WithCancel();
        const lumeris::testkit::OnWait leave([&] { call.Cancel(); });
        EXPECT_FAILS(Client.QueryData(call, {.PluginContext = {.PluginID = id}}), ErrCanceled) << id;
        made->Failure.reset();
      }
    };
    // The back end keeps `query`, which therefore holds only the raw pointer `made`. A shared
    // pointer there would make a cycle, and the back end would never be freed.
    backEnd->OnStart = query;
    backEnd->OnStop = query;
    return std::shared_ptr<backendplugin::Plugin>(std::move(backEnd));
  }

  State Replaceable;  ///< What ran before the last installation.
  tracing::testkit::RecordingTracer Tracer;
  prom::Registry MetricsRegistry;
  metrics::Catalogue Metrics{MetricsRegistry};
  config::Cfg Cfg;
  // The order of these members matters: they are built from top to bottom and destroyed in
  // reverse, and `Processes`, `Loader`, `Installer` and `Client` all need the registry.
  registry::InMemory Registry;
  process::Manager Processes{Registry, tasks::Clock::System()};
  storage::FS Storage;
  loader::Loader Loader{{.Cfg = Cfg,
                         .Registry = Registry,
                         .BackEnds = [this](const auto& plugin) -> backendplugin::PluginFactoryFunc {
                           // The version picks the back end: "unknown" has no factory, so
                           // initialization fails; "/missing" is taken for a program, and its
                           // start fails; "2" gets a test double that starts.
                           const std::string& version = plugin->Info.Version;
                           if (version == "unknown") {
                             return nullptr;
                           }
                           if (version.starts_with('/')) {
                             return grpcplugin::NewFactory({.ExecutablePath = version}, Tracer);
                           }
                           return [this](const std::string& id, auto&&...) { return NewBackEnd(id); };
                         },
                         .Signatures = SignatureOf,
                         .Processes = Processes,
                         .Storage = Storage,
                         .Metrics = Metrics}};
  PluginInstaller Installer;
  client::Service Client{Registry, Cfg, MetricsRegistry, tasks::Clock::System()};
};

// `dependencies` goes into the JSON array as it is, so it has to be empty or a list of objects
// with commas between them.
std::string Manifest(const std::string& id, const std::string& version, const std::string& dependencies = "") {
  return text::Format(R"({"id":%q,"type":"app","backend":true,"info":{"version":%q},"dependencies":{"plugins":[%s]}})",
                      id, version, dependencies);
}

class PluginInstallerTest : public testing::Test {
 protected:
  /// Puts version 1 there, with a plug-in inside.
  void Prepare(const std::string& place) const {
    // Starts from an empty folder, as the tests call this once for each place. The inner plug-in
    // gets no "signed" of its own and relies on the signature of the one around it.
    std::filesystem::remove_all(plugins);
    folder.Write("plugins/" + place + "/plugin.json", Manifest("acme", "1"));
    folder.Write("plugins/" + place + "/inner/plugin.json", Manifest("inner", "1"));
    folder.Write("plugins/" + place + "/signed", "");
  }

  /// The content of all files in the folder `plugins`, by path.
  State Files() const {
    State files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(plugins)) {
      // Folders are listed too, with empty content, so that an empty folder left behind shows up
      // in a comparison.
      files[entry.path().lexically_relative(plugins)] =
          entry.is_directory() ? "" : MUST(os::ReadFile(entry.path().native()));
    }
    return files;
  }

  const lumeris::testkit::TempFolder folder;
  const std::string plugins = folder / "plugins";
  const repo::testkit::Repository offered;
  const repo::Manager repository{offered.URL(), false, log::New("plugin.repository"), tasks::Clock::System()};
};

TEST_F(PluginInstallerTest, AFailedUpdateLeavesTheOldVersionRunning) {
  offered.Offer("helper", "1", {{"top/plugin.json", Manifest("helper", "1")}, {"top/signed", ""}});
  const std::string helper = R"({"id":"helper","version":"1"})";
  const std::string missing = R"({"id":"missing","version":"1"})";
  // Each entry is an archive offered as version 2 and a part of the expected error. They fail at
  // different points: no manifest, a dependency that can't be downloaded, no back end factory, an
  // invalid signature, another plug-in's id, and a program that doesn't start. Where `helper` is a
  // dependency, the comparison of files also shows that it doesn't stay.
  const std::pair<std::vector<Entry>, const char*> failures[] = {
      {{{"top/module.js", ""}}, "could not find dist/plugin.json or plugin.json for acme"},
      {{{"top/plugin.json", Manifest("acme", "2", helper + "," + missing)}, {"top/signed", ""}},
       "failed to download plugin missing from repository"},
      {{{"top/plugin.json", Manifest("acme", "unknown")}, {"top/signed", ""}}, "could not find backend factory"},
      {{{"top/plugin.json", Manifest("acme", "2", helper)}, {"top/forged", ""}},
       "version 2 of plugin acme can't be loaded"},
      {{{"top/plugin.json", Manifest("other", "2")}, {"top/signed", ""}}, "version 2 of plugin acme can't be loaded"},
      {{{"top/plugin.json", Manifest("acme", "/missing")}, {"top/signed", ""}},
       "version /missing of plugin acme can't be started"},
  };
  for (const auto& [archive, error] : failures) {
    offered.Offer("acme", "2", archive);
    for (const std::string place : {"acme", "acme/dist", "by-hand/acme-1", "app/panel"}) {
      SCOPED_TRACE(text::Concat(place, ": ", error));
      Prepare(place);
      if (place == "acme/dist") {
        // Lies beside the plug-in's own folder "acme/dist", and has to survive the failed update
        // as well.
        folder.Write("plugins/acme/README", "");
      } else if (place == "app/panel") {
        // Only the whole app is signed.
        folder.Write("plugins/app/plugin.json", Manifest("app", "1"));
        // Now neither acme nor inner has a signature of its own: both depend on the link to the
        // app, the outermost plug-in around them.
        std::filesystem::rename(plugins + "/app/panel/signed", plugins + "/app/signed");
      }
      Server server(plugins, repository);
      const State files = Files();
      const State running = server.Running();
      // Without this check, two empty states would be equal below and the test would prove
      // nothing.
      ASSERT_TRUE(running.contains("acme") && running.contains("inner"));

      EXPECT_FAILS(server.Install("acme"), HasSubstr(error));
      EXPECT_EQ(Files(), files);
      EXPECT_EQ(server.Running(), running);
    }
  }
}

TEST_F(PluginInstallerTest, AnUpdateLeavesNothingBehind) {
  const std::string manifest = Manifest("acme", "2");
  offered.Offer("acme", "2", {{"top/plugin.json", manifest}, {"top/signed", ""}});
  for (const std::string place : {"acme", "acme/dist", "acme-1"}) {
    Prepare(place);
    Server server(plugins, repository);
    EXPECT_OK(server.Install("acme")) << place;
    // Wherever version 1 was, version 2 ends up in "acme". The comparison is exact, so "dist",
    // "acme-1" and the inner plug-in, which version 2 doesn't contain, must all be gone.
    EXPECT_EQ(Files(), (State{{"acme", ""}, {"acme/plugin.json", manifest}, {"acme/signed", ""}})) << place;
    EXPECT_EQ(server.Running(), (State{{"acme", "2"}})) << place;
  }
}

TEST_F(PluginInstallerTest, ABrokenVersionReplacesOnlyABrokenOne) {
  std::filesystem::create_directories(plugins);
  Server server(plugins, repository);
  int number = 0;
  const auto install = [&](const std::string& version, const std::string& inner) {
    // The repository counts 1, 2, 3, while the manifests carry the versions that pick the back
    // ends. The first call offers "1" with acme at "/bin/true", a program that exits at once
    // instead of serving.
    offered.Offer("acme", std::to_string(++number),
                  {{"top/plugin.json", Manifest("acme", version)},
                   {"top/inner/plugin.json", Manifest("inner", inner)},
                   {"top/signed", ""}});
    return server.Install("acme");
  };
  // Nothing ran before, so acme may fail to start. It still doesn't run at the next step, which is
  // why "/missing" can replace it while inner goes from "a" to "b".
  EXPECT_OK(install("/bin/true", "a"));
  EXPECT_OK(install("/missing", "b"));
  EXPECT_EQ(server.Running(), (State{{"inner", "b"}}));
  // Here acme "c" could run, but inner "b" ran and its successor can't, so the whole update is
  // undone, acme included.
  EXPECT_FAILS(install("c", "/bin/true"), std::string("version /bin/true of plugin inner can't be started"));
  EXPECT_EQ(server.Running(), (State{{"inner", "b"}}));
  EXPECT_OK(install("d", "d"));
  // Since "d" both have been running, so now a broken acme is refused too, and inner "e" goes with
  // it.
  EXPECT_FAILS(install("/bin/true", "e"), std::string("version /bin/true of plugin acme can't be started"));
  EXPECT_EQ(server.Running(), (State{{"acme", "d"}, {"inner", "d"}}));
}

TEST_F(PluginInstallerTest, AfterACrashOneWholeVersionIsThere) {
  const std::string manifest = Manifest("acme", "3");
  for (const auto& [signature, version] : {std::pair("signed", "2"), std::pair("forged", "1")}) {
    Prepare("acme/dist");
    const std::string path = folder / "a.zip";
    zip::testkit::Write(path, {{"top/plugin.json", Manifest("acme", "2")}, {text::Concat("top/", signature), ""}});
    const zip::Archive archive = MUST(zip::Archive::Open(MUST(os::File::Open(path))));
    const std::string copy = folder / "copy";
    // The callback copies the folder in the middle of an update, which is the state that a crash
    // at that moment would leave. The update itself then goes on, but its result is thrown away
    // for the copy.
    MUST(storage::FS(plugins, log::New("loader.fs")).Add("acme", archive, "", [&](const auto&) {
      std::filesystem::copy(plugins, copy, std::filesystem::copy_options::recursive);
      return Result<>();
    }));
    std::filesystem::remove_all(plugins);
    std::filesystem::rename(copy, plugins);
    // A half-written folder, complete enough to be loaded if the finder didn't pass over its name.
    folder.Write("plugins/acme~partial/plugin.json", Manifest("half", "2"));
    folder.Write("plugins/acme~partial/signed", "");

    Server server(plugins, repository);
    const State running = server.Running();
    // With a valid signature the new version 2 runs after the crash; with a forged one, version 1
    // has to be there still.
    EXPECT_EQ(running.at("acme"), version);
    EXPECT_FALSE(running.contains("half"));

    offered.Offer("acme", "3", {{"top/plugin.json", manifest}, {"top/forged", ""}});
    EXPECT_FAILS(server.Install("acme"), std::string("version 3 of plugin acme can't be loaded"));
    EXPECT_EQ(server.Running().at("acme"), version);
    offered.Offer("acme", "3", {{"top/plugin.json", manifest}, {"top/signed", ""}});
    EXPECT_OK(server.Install("acme"));
    // A successful update also clears away what the crash left, "acme~partial" included.
    EXPECT_EQ(Files(), (State{{"acme", ""}, {"acme/plugin.json", manifest}, {"acme/signed", ""}}));
  }
}

}  // namespace
}  // namespace lumeris::plugins::manager
