/*
 * Runs the sample cases of uap-core through the three parsers and compares the answers with the
 * expected fields. The cases are read from the file system while the test runs, so they must be
 * installed there.
 */
#include "base/useragent/useragent.h"

#include <span>

#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/yaml/node.h"

namespace lumeris::useragent {
namespace {

/// The cases that come with the rules.
std::vector<yaml::Node> ShippedCases(const std::string& file) {
  const yaml::Node document = MUST(yaml::Parse(MUST(os::ReadFile("/usr/share/uap-core/tests/" + file))));
  const std::span<const yaml::Node> cases = document.Find("test_cases")->Items();
  // Without a lower bound, an empty list would let the tests pass without comparing anything.
  EXPECT_GT(cases.size(), 400U);
  // Copies the nodes, since the span points into `document`, which ends here.
  return {cases.begin(), cases.end()};
}

std::string_view Member(const yaml::Node& example, std::string_view key) {
  const yaml::Node* member = example.Find(key);
  // A null and a missing member both become "", which is how Product shows an unknown part.
  return member == nullptr || member->IsNull() ? "" : member->Text();
}

TEST(UserAgent, KnowsTheShippedBrowsersAndSystems) {
  for (const auto& [file, parse] : {std::pair("test_ua.yaml", &ParseBrowser), std::pair("test_os.yaml", &ParseOS)}) {
    for (const yaml::Node& example : ShippedCases(file)) {
      const std::string_view userAgent = Member(example, "user_agent_string");
      EXPECT_THAT(parse(userAgent),
                  testing::FieldsAre(Member(example, "family"), Member(example, "major"), Member(example, "minor")))
          << userAgent;
    }
  }
}

TEST(UserAgent, KnowsTheShippedDevices) {
  for (const yaml::Node& example : ShippedCases("test_device.yaml")) {
    const std::string_view userAgent = Member(example, "user_agent_string");
    EXPECT_EQ(ParseDevice(userAgent), Member(example, "family")) << userAgent;
  }
}

}  // namespace
}  // namespace lumeris::useragent
