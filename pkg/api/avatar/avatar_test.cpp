/*
 * Checks the avatar cache against a local server that plays the outside service, with a clock that
 * the tests move by hand. Tests set next to choose the service's answers, ask for pictures through
 * the /peer route or directly, and read from Asked which requests reached the service. An empty
 * list there shows that nothing was fetched.
 */
#include "pkg/api/avatar/avatar.h"

#include "base/http/testkit/test_server.h"
#include "base/tasks/signal.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/server/testkit/console.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testkit::Answer;
using testkit::Answered;

const std::string Ada(32, 'a');
const std::string Bob(32, 'B');

setting::Cfg WithAvatars(setting::Cfg cfg, const testkit::TempFolder& folder) {
  folder.Write("img/user_profile.png", "built in");
  cfg.StaticRootPath = folder.Path();
  cfg.DisableGravatar = false;
  return cfg;
}

/// The routes of a console whose avatars come from a service that the test plays; they lie under "/peer".
class AvatarTest : public ::testing::Test {
 protected:
  /// The console starts with its first caller, and takes no routes from then on.
  testkit::Caller StrangerOnceRoutesAreThere() {
    console.Services().RouteRegister->Group("/peer",
                                            [this](routing::RouteRegister& peer) { avatars.RegisterRoutes(peer); });
    return console.Stranger();
  }

  // Runs on the server's side while a test goes on, hence the lock and the copy of the script. The
  // wait for Release is outside the lock, or Asked would block with it.
  void Serve(http::ResponseWriter& writer, http::Request& request) {
    Script script;
    {
      const std::lock_guard lock(mutex);
      asked.push_back(request.RequestURI);
      script = next;
    }
    if (script.Release) {
      reached.Set();
      std::ignore = script.Release->Wait({});
    }
    // The request for the picture ends in size=200 and the second one in d=404, so each can get
    // its own status.
    writer.WriteHeader(request.RequestURI.ends_with("?d=404") ? script.OwnStatus : script.Status);
    std::ignore = writer.Write(script.Picture);
  }

  std::vector<std::string> Asked() {
    const std::lock_guard lock(mutex);
    return std::exchange(asked, {});
  }

  std::string Picture(const std::string& hash) {
    const Answer answer = stranger.Get("/peer/avatar/" + hash);
    EXPECT_EQ(answer.Status, 200);
    return answer.Body;
  }

  struct Script {
    int Status = 200;
    int OwnStatus = 200;  ///< To the question whether somebody has a picture of their own.
    std::string Picture = "one";
    std::shared_ptr<tasks::Signal> Release;
  };

  // The order of these members counts: Serve uses the first four, so they precede peer; avatars
  // needs peer's URL; stranger comes last, since the routes must be registered before the console
  // starts.
  std::mutex mutex;
  Script next;
  std::vector<std::string> asked;
  tasks::Signal reached;

  testkit::Console console;
  setting::Cfg cfg = WithAvatars(*console.Services().Cfg, console.Folder);
  http::testkit::TestServer peer{[this](auto& writer, auto& request) { Serve(writer, request); }};
  AvatarCacheServer avatars{{.Cfg = cfg, .Clock = console.Clock, .BaseURL = peer.URL() + "/avatar/"}};
  testkit::Caller stranger = StrangerOnceRoutesAreThere();
};

TEST_F(AvatarTest, KeepsAPictureForAnHourAndRefreshesItAfterTenMinutes) {
  const Answer answer = stranger.Get("/peer/avatar/" + Ada);
  EXPECT_EQ(answer.Body, "one");
  EXPECT_EQ(answer.Header.Get("Content-Type"), "image/jpeg");
  EXPECT_THAT(Asked(), ElementsAre("/avatar/" + Ada + "?d=retro&r=pg&size=200", "/avatar/" + Ada + "?d=404"));

  next.Picture = "two";
  // Exactly ten minutes is not yet older than the limit; one second more is.
  console.Clock.Advance(10min);
  EXPECT_EQ(Picture(Ada), "one");
  console.Clock.Advance(1s);
  EXPECT_EQ(Picture(Ada), "two");
  EXPECT_TRUE(avatars.GetAvatarForHash({}, Ada).IsCustom);
  next.OwnStatus = 404;
  EXPECT_EQ(Picture(Bob), "two");
  EXPECT_FALSE(avatars.GetAvatarForHash({}, Bob).IsCustom);

  // A refresh that fails takes the picture away until the hour is over.
  next.Status = 500;
  // Ada was last fetched at 10:01 minutes. The refresh at 21:01 fails; at 32:01 the service works
  // again, but the entry stays marked; at 62:01 its hour is over and a new entry is fetched.
  console.Clock.Advance(11min);
  EXPECT_EQ(Picture(Ada), "built in");
  next.Status = 200;
  console.Clock.Advance(11min);
  EXPECT_EQ(Picture(Ada), "built in");
  console.Clock.Advance(30min);
  EXPECT_EQ(Picture(Ada), "two");
}

TEST_F(AvatarTest, ShowsTheBuiltInPictureWhenTheServiceHasNone) {
  for (const int status : {404, 500, 204}) {
    next.Status = status;
    EXPECT_EQ(Picture(Ada), "built in") << status;
  }
  // 300 << 10 is 307200 bytes, above the limit of 262144.
  next = {.Picture = std::string(300 << 10, 'x')};
  EXPECT_EQ(Picture(Ada), "built in") << "too large";
  next.Picture = "one";
  EXPECT_EQ(Picture(Ada), "one") << "failures are not remembered";

  cfg.DisableGravatar = true;
  Asked();
  EXPECT_EQ(Picture(Ada), "built in");
  EXPECT_THAT(Asked(), IsEmpty());
  // One digit short, one too many, and one that is not hexadecimal. Handler refuses them before
  // DisableGravatar is looked at, so they do not even get the built-in picture.
  for (const std::string& wrong : {Ada.substr(1), Ada + "a", Ada.substr(1) + "g"}) {
    EXPECT_THAT(stranger.Get("/peer/avatar/" + wrong), Answered(404, R"({"message":"Avatar not found"})"));
  }
}

TEST_F(AvatarTest, IsPartOfTheServer) {
  const Answer answer = stranger.Get("/avatar/" + Ada);
  EXPECT_THAT(answer, Answered(200));
  EXPECT_EQ(answer.Header.Get("Cache-Control"), "private, max-age=3600");
}

TEST_F(AvatarTest, KeepsAThousandPictures) {
  const auto hash = [](int number) { return text::Format("%032d", number); };
  // These are 1001 hashes, so the last pushes out number 0. Numbers 1 to 1000 then need no
  // request, while number 0 costs the usual two.
  for (int i = 0; i <= 1000; ++i) {
    avatars.GetAvatarForHash({}, hash(i));
  }
  Asked();
  for (int i = 1; i <= 1000; ++i) {
    avatars.GetAvatarForHash({}, hash(i));
  }
  EXPECT_THAT(Asked(), IsEmpty());
  avatars.GetAvatarForHash({}, hash(0));
  EXPECT_EQ(Asked().size(), 2U);
}

TEST_F(AvatarTest, WaitsThreeSecondsForTheService) {
  const testkit::LogCapture log;
  next.Release = std::make_shared<tasks::Signal>();
  tasks::Group requests;
  requests.Start([&](const Context& ctx) -> Result<> {
    EXPECT_EQ(*avatars.GetAvatarForHash(ctx, Ada).Picture, "built in");
    return {};
  });
  // Once the service is reached, the timer has been set, so advancing the clock is sure to trigger
  // it.
  ASSERT_OK(reached.Wait({}));
  console.Clock.Advance(3s);
  EXPECT_OK(requests.Wait());
  EXPECT_EQ(log.Find("avatar update").at(0).at("err"), "get gravatar image " + Ada + " timeout");
  // Serve still waits for this signal and could not finish without it.
  next.Release->Set();
}

}  // namespace
}  // namespace lumeris::api
