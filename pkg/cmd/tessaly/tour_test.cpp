// Runs the commands of README.md and docs/tour.md as a reader would, and compares what they answer with the page.

#include "base/os/file.h"
#include "base/sql/testkit/databases.h"
#include "base/testkit/expect.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/installation.h"
#include "pkg/server/testkit/page.h"

namespace lumeris::tessaly {
namespace {

class TourTest : public testing::Test, public testkit::Installation {};

TEST_F(TourTest, EachCommandAnswersWhatThePageSays) {
  const std::vector<testkit::Step> steps = testkit::StepsOf(MUST(os::ReadFile("docs/tour.md")));
  ASSERT_GT(steps.size(), 5U);

  const std::string nightShift = std::to_string(testkit::FreePort());
  home.Write("webhook.py", text::ReplaceAll(MUST(os::ReadFile("docs/evening/webhook.py")), "8000", nightShift));
  const std::unique_ptr<testkit::Process> server =
      Start(Server({"cfg:app_mode=development", "cfg:unified_alerting.alertmanager_config_poll_interval=1s"}));
  const sql::testkit::TestDatabase shop("postgres");
  testkit::Places places;
  places.Add("localhost:3000", "localhost:" + port);
  places.Add("docs/evening/webhook.py", home / "webhook.py");
  places.Add("localhost:8000", "localhost:" + nightShift);
  places.Add("localhost:5432", shop.Host);
  places.Add(R"("database":"shop")", text::Format(R"("database":"%s")", shop.Name));
  places.Add(R"("user":"reader")", text::Format(R"("user":"%s")", shop.User));
  places.Add(R"([["shop"]])", text::Format(R"([["%s"]])", shop.Name));
  testkit::ExpectAnswers(steps, places);
  Stop(*server);
}

TEST_F(TourTest, TheFirstAlertFiresAsTheFrontPageSays) {
  const std::unique_ptr<testkit::Process> server = Start(Server());
  testkit::Places places;
  places.Add("localhost:3000", "localhost:" + port);
  testkit::ExpectAnswers(testkit::StepsOf(MUST(os::ReadFile("README.md"))), places);
  Stop(*server);
}

}  // namespace
}  // namespace lumeris::tessaly
