#include "pkg/plugins/repo/repo.h"

#include <atomic>
#include <optional>

#include "base/crypto/hash.h"
#include "base/http/testkit/raw_server.h"
#include "base/http/testkit/test_server.h"
#include "base/os/file.h"
#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/plugins/repo/testkit/repository.h"

namespace lumeris::plugins::repo {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

class RepositoryTest : public testing::Test {
 protected:
  const Context ctx;
  const testkit::Repository repository;
  lumeris::testkit::ManualClock clock;
  const Manager manager{repository.URL(), false, log::New("plugin.repository"), clock};
  const CompatOpts options{.ZephrinVersion = "9.1", .OS = "Linux", .Arch = "amd64"};
};

TEST_F(RepositoryTest, ChoosesTheVersionThatFits) {
  repository.Describe("clock", R"([
      {"version": "4", "arch": {"darwin-amd64": {"sha256": "d"}}},
      {"version": "2", "arch": {"any": {"sha256": "a"}, "linux-amd64": {"sha256": "l"}}},
      {"version": "3", "arch": {"any": {"sha256": "a"}}},
      {"version": "1"}, {"version": "0", "arch": {}}, {"version": "v5"}])");
  repository.Describe("mac",
                      R"([{"version": "4", "arch": {"darwin-amd64": {"sha256": "d"}}}, {"version": "1", "arch": {}}])");
  const std::tuple<const char*, const char*, const char*> good[] = {
      {"", "2", "l"}, {"3", "3", "a"}, {" ^ 3", "3", "a"}, {"v1", "1", ""}, {"vv5", "v5", ""}};
  for (const auto& [requested, version, checksum] : good) {
    const PluginDownloadOptions chosen = MUST(manager.GetPluginDownloadOptions(ctx, "clock", requested, options));
    EXPECT_EQ(chosen.Version, version) << requested;
    EXPECT_EQ(chosen.Checksum, checksum) << requested;
    EXPECT_EQ(chosen.PluginZipURL, text::Format("%s/clock/versions/%s/download", repository.URL(), version));
  }
  EXPECT_EQ(repository.Requests().at(0), "GET /api/repo/clock 9.1 Linux amd64 lumeris 9.1");

  const std::tuple<const char*, const char*, const char*> bad[] = {
      {"clock", "7", "clock v7 either does not exist or is not supported on your system (Lumeris v9.1 linux-amd64)"},
      {"clock", "v4", "clock v4 is not supported on your system (Lumeris v9.1 linux-amd64)"},
      {"clock", "0", "clock v0 is not supported on your system (Lumeris v9.1 linux-amd64)"},
      {"mac", "9", "mac v9 is not supported on your system (Lumeris v9.1 linux-amd64)"},
      {"none", "", "no such plugin (Lumeris v9.1 linux-amd64)"},
      {"a?b#c d%", "", "no such plugin (Lumeris v9.1 linux-amd64)"},
      {"plain", "", "what? (Lumeris v9.1 linux-amd64)"},
      {"broken", "", "API returned invalid status: 500 Internal Server Error"},
      {"../repo/clock", "", "\"../repo/clock\" is no valid plugin id"},
  };
  for (const auto& [id, requested, error] : bad) {
    EXPECT_FAILS(manager.GetPluginDownloadOptions(ctx, id, requested, options), std::string(error));
  }
  EXPECT_THAT(repository.Requests(), Contains(HasSubstr("/api/repo/a%3Fb%23c%20d%25 ")));
  repository.Describe("junk", "{");
  EXPECT_FALSE(manager.GetPluginDownloadOptions(ctx, "junk", "", options));
}

TEST_F(RepositoryTest, OpensOnlyTheArchiveThatWasPromised) {
  repository.Offer("clock", "1.0", {{"clock/plugin.json", "{}"}});
  EXPECT_EQ(MUST(manager.GetPluginArchive(ctx, "clock", "", options)).Members().at(0).Name, "clock/plugin.json");

  const std::string address = repository.URL() + "/clock/versions/1.0/download";
  EXPECT_OK(manager.GetPluginArchiveByURL(ctx, address, "", options));
  EXPECT_FAILS(manager.GetPluginArchiveByURL(ctx, address, "ABC", options),
               "failed to download plugin archive: expected SHA256 checksum does not match the downloaded archive - "
               "please contact administrator");
  const Result<zip::Archive> missing = manager.GetPluginArchiveByURL(ctx, address + "s", "", options);
  ASSERT_FALSE(missing);
  EXPECT_EQ(missing.Err().As<Response4xxError>()->StatusCode, 404);
  EXPECT_FAILS(manager.GetPluginArchiveByURL(ctx, repository.URL() + "/repo/clock", "", options),
               "zip: Not a zip archive");

  const lumeris::testkit::TempFolder folder;
  zip::testkit::Write(folder / "local.zip", {{"a", ""}});
  EXPECT_EQ(MUST(manager.GetPluginArchiveByURL(ctx, folder / "local.zip", "ignored", options)).Members().size(), 1);
}

TEST_F(RepositoryTest, ItsPasswordStaysOutOfTheLog) {
  repository.Offer("clock", "1.0", {{"clock/plugin.json", "{}"}});
  const Manager signedIn("http://ann:geheim@" + repository.URL().substr(7), false, log::New("plugin.repository"),
                         clock);
  const lumeris::testkit::LogCapture log;
  EXPECT_OK(signedIn.GetPluginArchive(ctx, "clock", "", options));
  EXPECT_THAT(log.Lines(), ElementsAre(HasSubstr("from repo http://ann:xxxxx@"), HasSubstr("from http://ann:xxxxx@")));

  const Manager mistyped("http://ann:geheim@[::1", false, log::New("plugin.repository"), clock);
  EXPECT_FAILS(mistyped.GetPluginArchive(ctx, "clock", "", options), "invalid URL");
}

TEST_F(RepositoryTest, ADownloadThatBreaksOffBeginsAnewOnce) {
  const lumeris::testkit::TempFolder folder;
  zip::testkit::Write(folder / "a.zip", {{"a", "text"}});
  const std::string archive = MUST(os::ReadFile(folder / "a.zip"));
  const std::string whole = text::Format("HTTP/1.1 200 OK\r\nContent-Length: %d\r\n\r\n", archive.size()) + archive;
  // It is longer than the archive, and must leave nothing behind.
  const std::string half = "HTTP/1.1 200 OK\r\nContent-Length: 99999\r\n\r\n" + std::string(50'000, 'x');
  const std::string refusal = "HTTP/1.1 403 Forbidden\r\nContent-Length: 2\r\n\r\nno";
  const std::string checksum = crypto::Sha256Hex(archive);

  const struct {
    std::vector<std::string> answers;
    std::string checksum;
    std::string error;
  } cases[] = {
      {{half, whole}, checksum, ""},
      {{half, half}, "", "failed to compute SHA256 checksum: "},
      {{half, refusal}, "", "no ("},
      {{refusal}, "", "no ("},
      {{whole}, "ABC", "expected SHA256 checksum does not match"},
  };
  for (const auto& [answers, promised, error] : cases) {
    http::testkit::RawServer server;
    tasks::Group download;
    download.Start([&](const Context& running) -> Result<> {
      const zip::Archive received = TRY(manager.GetPluginArchiveByURL(running, server.URL(), promised, options));
      EXPECT_EQ(received.Members().size(), 1);
      return {};
    });
    for (const std::string& answer : answers) {
      const auto peer = server.Accept();
      peer->ReadThrough("\r\n\r\n");
      peer->Send(answer);
    }
    // One request more would wait here for an answer.
    const Result<> outcome = download.Wait();
    EXPECT_EQ(outcome.Ok(), error.empty());
    if (!error.empty()) {
      EXPECT_FAILS(outcome, HasSubstr(error));
    }
  }
}

TEST_F(RepositoryTest, ADownloadMayTakeLongButNotStandStill) {
  http::testkit::RawServer server;
  std::atomic<bool> ended = false;
  tasks::Group download;
  download.Start([&](const Context& running) -> Result<> {
    const Result<zip::Archive> archive = manager.GetPluginArchiveByURL(running, server.URL(), "", options);
    ended = true;
    return archive.Status();
  });
  const auto peer = server.Accept();
  peer->ReadThrough("\r\n\r\n");
  peer->Send("HTTP/1.1 200 OK\r\n\r\n");
  // Socket buffers hold some 36 MiB at most, which is less than a minute's worth.
  const std::string piece(1 << 20, 'x');
  for (int second = 0; second < 90; ++second) {
    peer->Send(piece);
    clock.Advance(1s);
  }
  EXPECT_FALSE(ended);
  ASSERT_SOON((clock.Advance(1s), ended.load()), true);
  EXPECT_FAILS(download.Wait(), HasSubstr("the repository has stopped sending"));
}

TEST_F(RepositoryTest, ADownloadOutlivesItsClientButNotTheServer) {
  http::testkit::RawServer upstream;
  Result<> outcome;
  std::optional<http::testkit::TestServer> console([&](http::ResponseWriter&, http::Request& request) {
    outcome = manager.GetPluginArchiveByURL(request.Context, upstream.URL(), "", options).Status();
  });
  std::optional<http::testkit::RawClient> client(console->Address());
  client->Send("GET / HTTP/1.1\r\nHost: a\r\n\r\n");
  const auto peer = upstream.Accept();
  client.reset();
  peer->Send("HTTP/1.1 200 OK\r\n\r\nPK");
  console.reset();
  EXPECT_FAILS(outcome, ErrCanceled);
}

}  // namespace
}  // namespace lumeris::plugins::repo
