// Runs the commands of docs/tour.md as a reader would, and compares what they answer with what the page says.

#include "base/os/file.h"
#include "base/sql/testkit/databases.h"
#include "base/testkit/expect.h"
#include "base/text/format.h"
#include "pkg/server/testkit/installation.h"
#include "pkg/server/testkit/page.h"

namespace lumeris::tessaly {
namespace {

class TourTest : public testing::Test, public testkit::Installation {};

TEST_F(TourTest, EachCommandAnswersWhatThePageSays) {
  const std::vector<testkit::Step> steps = testkit::StepsOf(MUST(os::ReadFile("docs/tour.md")));
  ASSERT_GT(steps.size(), 5U);

  const std::unique_ptr<testkit::Process> server = Start(Server());
  const sql::testkit::TestDatabase shop("postgres");
  testkit::Places places;
  places.Add("localhost:3000", "localhost:" + port);
  places.Add("localhost:5432", shop.Host);
  places.Add(R"("database":"shop")", text::Format(R"("database":"%s")", shop.Name));
  places.Add(R"("user":"reader")", text::Format(R"("user":"%s")", shop.User));
  places.Add(R"([["shop"]])", text::Format(R"([["%s"]])", shop.Name));
  testkit::ExpectAnswers(steps, places);
  Stop(*server);
}

}  // namespace
}  // namespace lumeris::tessaly
