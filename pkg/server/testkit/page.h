#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Runs the commands of a page for people as its reader would.

namespace lumeris::testkit {

/// Replaces a page's addresses and names by those of the test's servers, or the other way round.
class Places {
 public:
  void Add(std::string_view onThePage, std::string_view here) { pairs.emplace_back(onThePage, here); }

  std::string ToHere(std::string text) const;
  std::string ToThePage(std::string text) const;

 private:
  std::vector<std::pair<std::string, std::string>> pairs;
};

struct Step {
  std::string Commands;
  std::string Answer;  ///< Line by line, with "..." for any text. Empty lines don't count.
};

/// Each block of commands, with the block of output that follows it at once.
std::vector<Step> StepsOf(std::string_view page);

/// Runs all commands in one shell, in an empty folder.
void ExpectAnswers(const std::vector<Step>& steps, const Places& places);

}  // namespace lumeris::testkit
