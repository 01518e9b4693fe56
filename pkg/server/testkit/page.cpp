#include "pkg/server/testkit/page.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"

namespace lumeris::testkit {
namespace {

constexpr std::string_view Fence = "```\n";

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

}  // namespace

std::string Places::ToHere(std::string text) const {
  for (const auto& [onThePage, here] : pairs) {
    text = text::ReplaceAll(text, onThePage, here);
  }
  return text;
}

std::string Places::ToThePage(std::string text) const {
  for (const auto& [onThePage, here] : pairs) {
    text = text::ReplaceAll(text, here, onThePage);
  }
  return text;
}

std::vector<Step> StepsOf(std::string_view page) {
  constexpr std::string_view Commands = "```sh\n";
  const auto takeBlock = [&page](std::string_view opening) {
    page.remove_prefix(opening.size());
    const std::string_view block = page.substr(0, page.find(Fence));
    page.remove_prefix(block.size() + Fence.size());
    return std::string(block);
  };
  std::vector<Step> steps;
  for (size_t begin = page.find(Commands); begin != std::string_view::npos; begin = page.find(Commands)) {
    page.remove_prefix(begin);
    Step& step = steps.emplace_back(takeBlock(Commands));
    if (page.starts_with(Fence)) {
      step.Answer = takeBlock(Fence);
    }
  }
  return steps;
}

void ExpectAnswers(const std::vector<Step>& steps, const Places& places) {
  constexpr std::string_view EndOfStep = "-- end of step --";
  std::string script = "set -e\n";
  for (const Step& step : steps) {
    script += text::Concat(step.Commands, "echo; echo '", EndOfStep, "'\n");
  }
  const TempFolder folder;
  const Outcome run = Run({.Arguments = {"bash"}, .Input = places.ToHere(script), .Directory = folder.Path()});
  EXPECT_EQ(run.Status, 0) << run.Output;

  const std::string output = places.ToThePage(run.Output);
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
}

}  // namespace lumeris::testkit
