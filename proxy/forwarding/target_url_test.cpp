/*
 * Checks how TargetURL joins base, path and query, by comparing the text of whole addresses.
 */
#include "proxy/forwarding/target_url.h"

#include "base/testkit/expect.h"

namespace lumeris::forwarding {
namespace {

TEST(TargetURL, KeepsThePathBelowTheBaseAndTheQueryAsItIs) {
  // The path is plain text, so a percent sign in it is escaped too: "%2e%2e/c" becomes
  // "%252e%252e/c", while "%2F" in a base stays as it is.
  const struct {
    std::string_view Base;
    std::string_view Path;
    std::string_view Query;
    std::string_view Want;
  } cases[] = {
      {"https://a:8443/b", "c/d", "b=2&a=%31&&+", "https://a:8443/b/c/d?b=2&a=%31&&+"},
      {"https://a/b/", "", "", "https://a/b/"},
      {"https://a", "c d", "", "https://a/c%20d"},
      {"https://a/b%2Fc", "100%", "", "https://a/b%2Fc/100%25"},
      {"https://a/b", "c?d#e", "f#g", "https://a/b/c%3Fd%23e?f#g"},
      {"https://a/b", "%2e%2e/c", "", "https://a/b/%252e%252e/c"},
      {"", "c", "", "/c"},
  };
  for (const auto& [base, path, query, want] : cases) {
    EXPECT_EQ(MUST(TargetURL(base, path, query)).String(), want);
  }
  // The port is not a number, so parsing the base fails and TargetURL passes that error on.
  EXPECT_FAILS(TargetURL("https://a:b", "", ""), testing::HasSubstr("parse \"https://a:b\""));
}

}  // namespace
}  // namespace lumeris::forwarding
