/*
 * Checks the update service against a local HTTP server whose replies come from a queue with room
 * for one. Check puts in an answer and runs one check to its end on the calling thread; Serve
 * takes the answer out and sends it. The schedule is tested with Run in a task of its own and a
 * clock moved by hand.
 */
#include "pkg/services/updatechecker/zephrin.h"

#include "base/http/testkit/test_server.h"
#include "base/tasks/queue.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/updatechecker/plugins.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::updatechecker {
namespace {

struct Answer {
  std::string Document;
  int Status = 200;
  bool CutShort = false;
};

class UpdateChecker : public testing::Test {
 protected:
  // The service copies the version, so cfg can be changed afterwards for the next one.
  std::unique_ptr<ZephrinService> Running(const std::string& version) {
    cfg.BuildVersion = version;
    return ProvideZephrinService(cfg, clock, peer.URL() + "/latest.json");
  }

  // The answer goes in first, because CheckForUpdates returns only after Serve has had one to
  // send.
  void Check(ZephrinService& checker, Answer answer) {
    answers.Offer(std::move(answer));
    checker.CheckForUpdates({});
  }

  void Serve(http::ResponseWriter& writer, http::Request& request) {
    const Answer answer = answers.Receive(request.Context).Or({});
    // Promising one byte more than is sent makes reading the body fail, although the status has
    // already arrived as 200.
    writer.Header().Set("Content-Length", std::to_string(answer.Document.size() + (answer.CutShort ? 1 : 0)));
    writer.WriteHeader(answer.Status);
    writer.Write(answer.Document).Ignore();
  }

  setting::Cfg cfg = testkit::LoadCfg();
  testkit::ManualClock clock;
  tasks::Queue<Answer> answers{1};
  // Declared last, so that it is built after the queue that Serve reads and destroyed before it.
  const http::testkit::TestServer peer{std::bind_front(&UpdateChecker::Serve, this)};
};

TEST_F(UpdateChecker, ComparesVersionsOrElseTexts) {
  const struct {
    std::string Running, Stable, Testing, Latest;
    bool Update;
  } cases[] = {
      {"9.2.0", "9.2.1", "9.3.0-beta1", "9.2.1", true},
      {"9.2.0", "9.2.0", "9.3.0-beta1", "9.2.0", false},
      {"9.10.0", "9.2.1", "", "9.2.1", false},
      {"9.3.0-beta1", "9.2.1", "9.3.0-beta2", "9.3.0-beta2", true},
      {"9.3.0-beta1", "9.4.0", "9.3.0-beta1", "9.3.0-beta1", false},
      {"9.3.0-beta1", "", "9.3.0", "9.3.0", true},
      {"dev", "9.2.1", "", "9.2.1", true},
      {"dev", "dev", "", "dev", false},
      {"next-5-local", "", "next-5", "next-5", false},
      {"next-5-local", "", "next-6", "next-6", true},
  };
  for (const auto& [running, stable, testing, latest, update] : cases) {
    const auto checker = Running(running);
    // The field "other" shows that unknown names in the document do no harm.
    Check(*checker, {text::Format(R"({"stable":%q,"testing":%q,"other":1})", stable, testing)});
    EXPECT_EQ(checker->LatestVersion(), latest) << running;
    EXPECT_EQ(checker->UpdateAvailable(), update) << running << " and " << latest;
  }
}

TEST_F(UpdateChecker, AFailedCheckChangesNothing) {
  const auto checker = Running("9.2.0");
  Check(*checker, {R"({"stable":"9.2.0"})"});
  // The documents name 10.0.0 so that one wrongly accepted would show up as an update. The last
  // has only a testing version, which a stable build must not fall back to.
  const std::pair<Answer, std::string> cases[] = {
      {{R"({"stable":"10.0.0"})", 404}, "Failed to get latest.json repo from " + peer.Address()},
      {{R"({"stable":"10.0.0"})", 200, true}, "Update check failed, reading response from " + peer.Address()},
      {{"<html>"}, "Failed to unmarshal latest.json"},
      {{R"({"message":"rate limit","testing":"10.0.0-beta1"})"}, "Failed to unmarshal latest.json"},
  };
  for (const auto& [answer, message] : cases) {
    const testkit::LogCapture capture;
    Check(*checker, answer);
    EXPECT_EQ(capture.Find(message).size(), 1) << message;
    EXPECT_EQ(checker->LatestVersion(), "9.2.0");
    EXPECT_FALSE(checker->UpdateAvailable());
  }
}

TEST_F(UpdateChecker, ChecksAtOnceAndEveryTenMinutes) {
  const auto checker = Running("9.2.0");
  answers.Offer({R"({"stable":"9.2.0"})"});
  tasks::Group running;
  running.Start([&](const Context& ctx) { return checker->Run(ctx); });
  // Run creates its ticker after the first check, so a waiting timer means that the first result
  // is stored.
  clock.AwaitTimers(1);
  EXPECT_EQ(checker->LatestVersion(), "9.2.0");

  // The queue holds one answer, so the last of these goes in when the third check has begun.
  answers.Offer({R"({"stable":"9.2.1"})"});
  // One tick would not be enough, as the second check might still be running when the result is
  // read. Once the third has begun, the second has stored 9.2.1.
  for (int tick = 0; tick < 2; ++tick) {
    clock.AwaitTimers(1);
    clock.Advance(10min);
    ASSERT_OK(answers.Send({}, {R"({"stable":"9.2.1"})"}));
  }
  EXPECT_TRUE(checker->UpdateAvailable());
  running.Cancel();
  EXPECT_FAILS(running.Wait(), ErrCanceled);
}

TEST_F(UpdateChecker, EachHasItsSwitchAndTheProductsNeedsAnAddress) {
  EXPECT_FALSE(Running("1")->IsDisabled());
  EXPECT_TRUE(ProvideZephrinService(cfg, clock, "")->IsDisabled());
  // Turning off the server's check leaves the one for plug-ins on, since each reads its own
  // setting.
  cfg = testkit::LoadCfg("[analytics]\ncheck_for_updates = false");
  EXPECT_TRUE(Running("1")->IsDisabled());
  EXPECT_FALSE(PluginsService(cfg).IsDisabled());
  EXPECT_TRUE(PluginsService(testkit::LoadCfg("[analytics]\ncheck_for_plugin_updates = false")).IsDisabled());
}

}  // namespace
}  // namespace lumeris::updatechecker
