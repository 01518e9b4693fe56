#include "base/http/testkit/test_server.h"
#include "base/json/json.h"
#include "base/net/listener.h"
#include "base/os/file.h"
#include "base/testkit/process.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/featuremgmt/testkit/toggles.h"
#include "pkg/services/rendering/testkit/service.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/store/storeimpl/service.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::store {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

struct Cleaner final : rendering::testkit::UnusedService {
  Result<rendering::SanitizeSVGResponse> SanitizeSVG(const Context&,
                                                     const rendering::SanitizeSVGRequest& request) override {
    if (!Works) {
      return errors::New("no renderer");
    }
    return rendering::SanitizeSVGResponse{.Sanitized = "clean " + request.Filename};
  }

  bool Works = true;
};

/// The service over a storage.json of the test's own.
class StorageRootsTest : public testing::Test {
 protected:
  Result<std::unique_ptr<StandardStorageService>> Start(std::string_view config) {
    folder.Write("data/storage/storage.json", config);
    return StandardStorageService::New({.Cfg = cfg,
                                        .Features = toggles,
                                        .DB = *console.Services().SQLStore,
                                        .Clock = console.Clock,
                                        .Quotas = *console.Services().Quotas,
                                        .Renderer = cleaner});
  }

  void Git(std::vector<std::string> arguments) const {
    arguments.insert(arguments.begin(), {"git", "-c", "user.name=Ann", "-c", "user.email=ann@example.org"});
    const testkit::Outcome outcome = testkit::Run({.Arguments = std::move(arguments), .Directory = folder.Path()});
    ASSERT_EQ(outcome.Status, 0) << outcome.Output;
  }

  /// The address of a bare repository with one file, docs/README.md.
  std::string Repository() const {
    folder.Write("work/docs/README.md", "# Hello");
    Git({"init", "-q", "-b", "main", "work"});
    Git({"-C", "work", "add", "."});
    Git({"-C", "work", "commit", "-q", "-m", "First"});
    Git({"clone", "-q", "--bare", "work", "ann/docs.git"});
    return "file://" + folder / "ann/docs.git";
  }

  std::string Read(StandardStorageService& service, std::string_view path) const {
    const auto file = MUST(service.Read(ctx, &admin, path));
    return file ? file->Contents : "(none)";
  }

  std::string List(StandardStorageService& service, std::string_view path) const {
    const auto listing = MUST(service.List(ctx, &admin, path));
    return listing ? MUST(json::ToValue(*listing->Frame))["data"]["values"].At(0).String() : "(none)";
  }

  const Context ctx;
  const testkit::TempFolder folder;
  testkit::Console console{"app_mode = development"};
  setting::Cfg cfg = testkit::LoadCfg(text::Concat("[paths]\ndata = ", folder / "data"));
  testkit::Toggles toggles;
  Cleaner cleaner;
  const user::SignedInUser admin{.OrgID = 1, .OrgRole = roletype::RoleAdmin, .IsZephrinAdmin = true};
};

TEST_F(StorageRootsTest, DiskRootsServeWhatLiesThere) {
  cfg.StaticRootPath = folder / "public";
  folder.Write("public/img/a.txt", "public");
  folder.Write("public/secret/a.txt", "hidden");
  folder.Write("devenv/dev-dashboards/x.json", "{}");
  folder.Write("disk/Docs/README.md", "old");
  folder.Write("disk/private/a.json", "hidden");
  const auto service = MUST(Start(text::Concat(R"({"addDevEnv":true,"roots":[
      {"type":"disk","prefix":"files","name":"Files","underContentRoot":false,
       "disk":{"path":")",
                                               folder / "disk", R"(","roots":["/docs/"]}}]})")));

  EXPECT_EQ(List(*service, "/"), "[content resources system public-static devenv files]");
  EXPECT_EQ(List(*service, "content"), "[devenv files]");
  EXPECT_EQ(List(*service, "files"), "(none)");
  EXPECT_EQ(List(*service, "content/files"), "[Docs]");
  EXPECT_EQ(List(*service, "content/files/docs"), "[README.md]");
  EXPECT_EQ(Read(*service, "content/files/docs/readme.md"), "old");
  EXPECT_EQ(Read(*service, "content/files/private/a.json"), "(none)");
  EXPECT_EQ(Read(*service, "content/devenv/dev-dashboards/x.json"), "{}");
  EXPECT_EQ(Read(*service, "/public-static/img/a.txt"), "public");
  EXPECT_EQ(Read(*service, "public-static/secret/a.txt"), "(none)");
  EXPECT_EQ(MUST(service->Read(ctx, nullptr, "public-static/img/a.txt"))->Contents, "public");
  EXPECT_FAILS(service->Read(ctx, nullptr, "content/files/docs/readme.md"), ErrAccessDenied);

  const auto upload = [&](std::string path) {
    return service->Upload(
        ctx, &admin,
        {.Contents = "1", .Path = std::move(path), .EntityType = EntityTypeJSON, .OverwriteExistingFile = true});
  };
  ASSERT_OK(upload("content/files/docs/readme.md"));
  EXPECT_EQ(MUST(os::ReadFile(folder / "disk/Docs/README.md")), "1");
  ASSERT_OK(service->Delete(ctx, &admin, "content/files/docs/README.md"));
  EXPECT_FALSE(os::Stat(folder / "disk/Docs/README.md"));

  // What the root does not show can't be changed either, and nobody is told that it was.
  const std::string_view hidden = "content/files/private/a.json";
  EXPECT_FAILS(upload(std::string(hidden)), ErrAccessDenied);
  EXPECT_FAILS(service->Delete(ctx, &admin, hidden), ErrAccessDenied);
  EXPECT_FAILS(service->CreateFolder(ctx, &admin, {.Path = "content/files/new"}), ErrAccessDenied);
  EXPECT_FAILS(service->DeleteFolder(ctx, &admin, {.Path = "content/files/private", .Force = true}), ErrAccessDenied);
  EXPECT_FAILS(service->Write(ctx, &admin, hidden, {.EntityType = EntityTypeDashboard, .Body = {"{}"}}),
               ErrAccessDenied);
  EXPECT_EQ(MUST(os::ReadFile(folder / "disk/private/a.json")), "hidden");
}

TEST_F(StorageRootsTest, NestedRootsStandAtTheTopOfTheContent) {
  const auto service = MUST(Start(text::Concat(R"({"roots":[
      {"type":"disk","prefix":"files","disk":{"path":")",
                                               folder.Path(), R"("}}]})")));
  for (const std::string_view path : {"content/files", "content/files/"}) {
    EXPECT_FAILS(service->CreateFolder(ctx, &admin, {.Path = std::string(path)}), ErrValidationFailed);
    EXPECT_FAILS(service->DeleteFolder(ctx, &admin, {.Path = std::string(path), .Force = true}), ErrValidationFailed);
  }
  ASSERT_OK(service->CreateFolder(ctx, &admin, {.Path = "content/files2"}));
  EXPECT_EQ(List(*service, "content"), "[files files2]");
}

TEST_F(StorageRootsTest, GitRootsServeAClone) {
  const std::string remote = Repository();
  const std::string config = text::Concat(R"({"roots":[
      {"type":"git","prefix":"all","git":{"remote":")",
                                          remote, R"(","branch":"main"}},
      {"type":"git","prefix":"docs","git":{"remote":")",
                                          remote, R"(","root":"docs","requirePullRequest":true}}]})");
  auto service = MUST(Start(config));
  EXPECT_EQ(Read(*service, "content/all/docs/README.md"), "# Hello");
  EXPECT_EQ(List(*service, "content/docs"), "[README.md]");
  EXPECT_EQ(MUST(service->GetWorkflowOptions(&admin, "content/all/x")).at(0).Type, "save");
  EXPECT_FAILS(service->Write(ctx, &admin, "content/all/x", {.EntityType = EntityTypeDashboard, .Body = {"{}"}}),
               "github client not initialized");

  // The repository's own folder has the remote's password, and programs that git runs.
  EXPECT_EQ(List(*service, "content/all"), "[docs]");
  EXPECT_EQ(Read(*service, "content/all/.git/config"), "(none)");
  EXPECT_FAILS(
      service->Upload(ctx, &admin, {.Contents = "1", .Path = "content/all/.GIT/hooks/x", .EntityType = EntityTypeJSON}),
      ErrAccessDenied);

  MUST(os::RemoveAll(folder / "ann"));
  service = MUST(Start(config));
  EXPECT_EQ(Read(*service, "content/all/docs/README.md"), "# Hello") << "the clone of the first start is gone";
}

TEST_F(StorageRootsTest, ASilentRemoteHoldsUpOnlyThoseWhoAskForIt) {
  const auto silent = MUST(net::Listen(ctx, net::Network::TCP, "127.0.0.1:0"));
  const auto service = MUST(Start(text::Concat(R"({"roots":[
      {"type":"git","prefix":"silent","git":{"remote":"git://)",
                                               silent->Addr().String(), R"(/x"}}]})")));
  const auto connection = MUST(silent->Accept(ctx));
  EXPECT_EQ(List(*service, "content"), "[silent]");
  const CancelScope impatient = ctx.WithCancel();
  impatient.Cancel();
  EXPECT_FAILS(service->GetConfig(impatient, &admin), ErrCanceled);

  const CancelScope server = ctx.WithCancel();
  ASSERT_OK(service->Run(server));
  server.Cancel();
  EXPECT_FAILS(service->GetConfig(ctx, &admin), ErrCanceled);
}

TEST_F(StorageRootsTest, SayWhatIsWrongWithThem) {
  const testkit::LogCapture log;
  const auto service = MUST(Start(text::Concat(R"({"roots":[
      {"type":"disk","prefix":"no-path"},
      {"type":"disk","prefix":"missing","disk":{"path":"/nowhere"}},
      {"type":"disk","prefix":"off","disabled":true,"disk":{"path":"/"}},
      {"type":"git","prefix":"no-remote","disabled":true},
      {"type":"git","prefix":"refused","git":{"remote":"http://ann:s3cret@127.0.0.1:)",
                                               std::to_string(testkit::FreePort()),
                                               R"(/x","accessToken":"t0ken"}},
      {"type":"git","prefix":"odd","git":{"remote":")",
                                               Repository(), R"(","accessToken":"$NO_SUCH","pullInterval":"soon"}},
      {"type":"s3","prefix":"bucket","s3":{"secretKey":"k3y"}},
      {"type":"git","git":{"remote":"http://ann:s3cret@host/x","accessToken":"t0ken"}}]})")));
  std::map<std::string, std::vector<std::string>> notices;
  for (const RootStorageMeta& root : MUST(service->GetConfig(ctx, &admin))) {
    for (const data::Notice& notice : root.Notice) {
      notices[root.Config.Prefix].push_back(text::Concat(notice.Severity.String(), ": ", notice.Text));
    }
    EXPECT_EQ(root.Ready, !notices.contains(root.Config.Prefix) || root.Config.Prefix == "odd") << root.Config.Prefix;
    EXPECT_THAT(MUST(json::Marshal(root)), Not(testing::ContainsRegex("s3cret|t0ken")));
  }
  EXPECT_THAT(notices["no-path"], ElementsAre("error: Missing path configuration"));
  EXPECT_THAT(notices["missing"], ElementsAre("error: Failed to initialize storage"));
  EXPECT_THAT(notices["off"], ElementsAre("warning: folder is disabled (in configuration)"));
  EXPECT_THAT(notices["no-remote"], ElementsAre("error: Missing remote path configuration",
                                                "warning: folder is disabled (in configuration)"));
  EXPECT_THAT(notices["refused"], ElementsAre(HasSubstr("git: ")));
  EXPECT_THAT(notices["odd"], ElementsAre("error: Unable to find token environment variable: $NO_SUCH",
                                          "error: Invalid pull interval soon"));
  EXPECT_FAILS(service->Read(ctx, &admin, "content/missing/x"), ErrStoreNotReady);
  EXPECT_EQ(log.Find("Invalid root configuration").size(), 1);
  EXPECT_EQ(log.Find("error loading storage config").at(0).at("error"), "unsupported store: s3");
  EXPECT_THAT(text::Join(log.Lines(), "\n"), Not(testing::ContainsRegex("s3cret|t0ken|k3y")));

  EXPECT_FAILS(Start(R"({"roots":[{"type":"disk","prefix":"content"}]})"), "non-unique storage prefix: content");
}

TEST_F(StorageRootsTest, AskGitHubAboutItsOwnRepositoriesAlone) {
  std::vector<std::string> asked;
  const http::testkit::TestServer gitHub([&](http::ResponseWriter& writer, http::Request& request) {
    asked.push_back(text::Concat(request.Method, " ", request.URL.Path, " ", request.Header.Get("Authorization")));
    writer.Write(R"({"default_branch":"trunk"})").Ignore();
  });
  const testkit::LogCapture log;
  Repository();
  const auto noticesWith = [&](const std::string& remote) {
    // A clone that is there is used as it is, wherever it came from.
    const RootStorage root = NewGitStorage(
        folder / "work",
        {.Prefix = "docs", .Git = StorageGitConfig{.Remote = remote, .PullInterval = "1h", .AccessToken = "t0ken"}},
        console.Clock, gitHub.URL());
    std::vector<std::string> notices;
    for (const data::Notice& notice : MUST(root->Meta(ctx)).Notice) {
      notices.push_back(notice.Text);
    }
    return notices;
  };
  EXPECT_THAT(noticesWith("https://GitHub.com/ann/docs.git"), testing::IsEmpty());
  EXPECT_EQ(log.Find("default branch").at(0).at("branch"), "trunk");
  for (const char* remote :
       {"https://git.example.org/ann/docs.git", "https://github.com.example.org/ann/docs", "/ann/docs"}) {
    EXPECT_THAT(noticesWith(remote),
                ElementsAre("The access token is only for remotes on github.com, and not used here"));
  }
  EXPECT_THAT(asked, ElementsAre("GET /repos/ann/docs Bearer t0ken"));
}

TEST_F(StorageRootsTest, TakeOnlyWhatAFileClaimsToBe) {
  const std::string png = "\x89PNG\r\n\x1A\n";
  const std::string svg = "<?xml version='1.0'?><!-- * --><svg width='1'><g/></svg>\n";
  const struct {
    std::string Path;
    std::string Contents;
    EntityType Type;
    std::string Reason;
  } cases[] = {
      {"a.png", png, EntityTypeImage, ""},
      {"a.PNG", png, EntityTypeImage, "unsupported extension: .PNG"},
      {"a.b/png", png, EntityTypeImage, "unsupported extension: "},
      {"a.jpg", png, EntityTypeImage, "extension '.jpg' does not match the detected MimeType: image/png"},
      {"a.svg", svg, EntityTypeImage, ""},
      {"a.svg", "<svg>*</svg>", EntityTypeImage,
       "extension '.svg' does not match the detected MimeType: text/plain; charset=utf-8"},
      {"a.json", "{}", EntityTypeDashboard, ""},
      {"a.json", "{", EntityTypeJSON, "invalid json"},
      {"a.json", "{}", EntityType("panel"), "unknown entity"},
      {"a?.json", "{}", EntityTypeJSON,
       "path validation failed. error: path contains unsupported characters. path: /a?.json"},
  };
  const testkit::LogCapture log;
  const auto service = MUST(Start("{}"));
  for (const auto& [path, contents, type, reason] : cases) {
    const Result<> uploaded = service->Upload(
        ctx, &admin,
        {.Contents = contents, .Path = "resources/" + path, .EntityType = type, .OverwriteExistingFile = true});
    if (reason.empty()) {
      EXPECT_OK(uploaded) << path;
    } else {
      EXPECT_FAILS(uploaded, ErrValidationFailed) << path;
      EXPECT_EQ(log.Find("file upload validation failed").back().at("reason"), reason);
    }
  }
  EXPECT_EQ(Read(*service, "resources/a.svg"), "clean /a.svg");

  const UploadRequest request{.Contents = svg, .Path = "resources/b.svg", .EntityType = EntityTypeImage};
  cleaner.Works = false;
  EXPECT_FAILS(service->Upload(ctx, &admin, request), ErrUploadInternalError);
  const auto lenient = MUST(Start(R"({"allowUnsanitizedSvgUpload":true})"));
  ASSERT_OK(lenient->Upload(ctx, &admin, request));
  EXPECT_EQ(Read(*lenient, "resources/b.svg"), svg);
}

TEST(StorageConfig, IsWrittenOnlyWhereNothingIsLost) {
  const std::string fresh = "{\n  \"allowUnsanitizedSvgUpload\": true,\n  \"addDevEnv\": true,\n  \"roots\": null\n}";
  const std::string withoutRoots = R"({"addDevEnv":false})";
  const std::string rewritten = text::ReplaceAll(fresh, R"("addDevEnv": true)", R"("addDevEnv": false)");
  const struct {
    std::string_view Mode;
    std::optional<std::string> Before;
    std::optional<std::string> After;
    bool Succeeds = true;
  } cases[] = {
      {"development", std::nullopt, fresh},
      {"production", std::nullopt, std::nullopt},
      {"development", withoutRoots, rewritten},
      {"production", withoutRoots, withoutRoots},
      {"development", R"({"roots":[]})", R"({"roots":[]})"},
      {"development", "no JSON", "no JSON", false},
  };
  for (const auto& [mode, before, after, succeeds] : cases) {
    const testkit::TempFolder folder;
    if (before) {
      folder.Write("storage/storage.json", *before);
    }
    const setting::Cfg cfg = testkit::LoadCfg(text::Concat("app_mode = ", mode, "\n[paths]\ndata = ", folder.Path(),
                                                           "\n[storage]\nallow_unsanitized_svg_upload = true"));
    const testkit::ScopedProcessSettings process(cfg);
    EXPECT_EQ(LoadStorageConfig(cfg, testkit::Toggles{"dashboardsFromStorage"}).Outcome.Ok(), succeeds);
    const Result<std::string> written = os::ReadFile(folder / "storage/storage.json");
    EXPECT_EQ(written ? std::optional(*written) : std::nullopt, after) << mode << before.value_or("");
  }
}

}  // namespace
}  // namespace lumeris::store
