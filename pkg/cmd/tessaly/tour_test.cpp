// Runs the commands of docs/tour.md as a reader would, and compares what they answer with what the page says.

#include <algorithm>

#include "base/os/file.h"
#include "base/sql/testkit/databases.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/installation.h"

namespace lumeris::tessaly {
namespace {

constexpr std::string_view Fence = "```\n";

/// Replaces the page's addresses and names by those of this test's servers, or the other way round.
class Places {
 public:
  void Add(std::string_view onThePage, std::string_view here) { pairs.emplace_back(onThePage, here); }

  std::string ToHere(std::string text) const {
    for (const auto& [onThePage, here] : pairs) {
      text = text::ReplaceAll(text, onThePage, here);
    }
    return text;
  }
  std::string ToThePage(std::string text) const {
    for (const auto& [onThePage, here] : pairs) {
      text = text::ReplaceAll(text, here, onThePage);
    }
    return text;
  }

 private:
  std::vector<std::pair<std::string, std::string>> pairs;
};

struct Step {
  std::string Commands;
  std::string Answer;
};

/// Each block of commands with the block of output that follows it.
std::vector<Step> StepsOf(std::string_view page) {
  const auto blockAfter = [&page](std::string_view opening) {
    const size_t begin = page.find(opening);
    if (begin == std::string_view::npos) {
      return std::string();
    }
    page.remove_prefix(begin + opening.size());
    const std::string_view block = page.substr(0, page.find(Fence));
    page.remove_prefix(block.size() + Fence.size());
    return std::string(block);
  };
  std::vector<Step> steps;
  while (page.find("```sh\n") != std::string_view::npos) {
    std::string commands = blockAfter("```sh\n");
    steps.push_back({std::move(commands), blockAfter(Fence)});
  }
  return steps;
}

/// Whether the pieces between the "..." of `expected` stand in `line`, in order and from end to end.
bool Matches(std::string_view line, std::string_view expected) {
  constexpr std::string_view Anything = "...";
  std::vector<std::string_view> pieces = text::SplitViews(expected, Anything);
  if (!line.starts_with(pieces.front()) || !line.ends_with(pieces.back())) {
    return false;
  }
  size_t position = 0;
  for (const std::string_view piece : pieces) {
    position = line.find(piece, position);
    if (position == std::string_view::npos) {
      return false;
    }
    position += piece.size();
  }
  return pieces.size() > 1 || line == expected;
}

class TourTest : public testing::Test, public testkit::Installation {};

TEST_F(TourTest, EachCommandAnswersWhatThePageSays) {
  const std::vector<Step> steps = StepsOf(MUST(os::ReadFile("docs/tour.md")));
  ASSERT_GT(steps.size(), 5U);

  constexpr std::string_view EndOfStep = "-- end of step --";
  std::string script = "set -e\n";
  for (const Step& step : steps) {
    script += text::Concat(step.Commands, "echo; echo '", EndOfStep, "'\n");
  }
  const std::unique_ptr<testkit::Process> server = Start(Server());
  const sql::testkit::TestDatabase shop("postgres");
  Places places;
  places.Add("localhost:3000", "localhost:" + port);
  places.Add("localhost:5432", shop.Host);
  places.Add(R"("database":"shop")", text::Format(R"("database":"%s")", shop.Name));
  places.Add(R"("user":"reader")", text::Format(R"("user":"%s")", shop.User));
  places.Add(R"([["shop"]])", text::Format(R"([["%s"]])", shop.Name));
  const testkit::TempFolder folder;
  const testkit::Outcome tour =
      testkit::Run({.Arguments = {"bash"}, .Input = places.ToHere(script), .Directory = folder.Path()});
  EXPECT_EQ(tour.Status, 0) << tour.Output;

  const std::string output = places.ToThePage(tour.Output);
  const std::vector<std::string_view> answers = text::SplitViews(output, EndOfStep);
  ASSERT_EQ(answers.size(), steps.size() + 1) << output;
  for (size_t i = 0; i < steps.size(); ++i) {
    std::vector<std::string_view> lines = text::SplitViews(answers[i], "\n");
    std::erase(lines, "");
    std::vector<std::string_view> expected = text::SplitViews(steps[i].Answer, "\n");
    std::erase(expected, "");
    EXPECT_TRUE(std::ranges::equal(lines, expected, Matches)) << steps[i].Commands << "answered\n"
                                                              << answers[i] << "and not\n"
                                                              << steps[i].Answer;
  }
  Stop(*server);
}

}  // namespace
}  // namespace lumeris::tessaly
