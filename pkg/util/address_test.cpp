/*
 * Checks the helpers that take addresses and URLs apart or join them, mostly by tables of inputs
 * and results.
 */
#include "pkg/util/address.h"

#include "base/testkit/expect.h"
#include "pkg/util/url.h"

namespace lumeris::util {
namespace {

TEST(SplitHostPortDefault, FillsInWhatIsMissing) {
  const struct {
    std::string_view input, host, port;
  } cases[] = {
      {"", "h", "3306"},      {"db", "db", "3306"},     {"db:", "db", "3306"},   {"db:1", "db", "1"},
      {":5432", "h", "5432"}, {"[::1]", "::1", "3306"}, {"[::1]:1", "::1", "1"},
  };
  for (const auto& each : cases) {
    EXPECT_THAT(MUST(SplitHostPortDefault(each.input, "h", "3306")), testing::FieldsAre(each.host, each.port));
  }
  EXPECT_FAILS(SplitHostPortDefault("[::1", "h", "1"), "malformed IPv6 address: '[::1'");
  // Without brackets the colons pass for a port separator, so the error comes from the split and
  // not from the bracket check.
  EXPECT_FAILS(SplitHostPortDefault("::1", "h", "1"), testing::StartsWith("net.SplitHostPort failed for '::1': "));
}

// At most one slash goes from the joint: "a//" and "//b" have four between them and keep three. An
// empty right side adds no slash, an empty left side does.
TEST(JoinURLFragments, PutsOneSlashBetween) {
  const struct {
    std::string_view left, right, joined;
  } cases[] = {
      {"/a/", "/b", "/a/b"}, {"/a", "b", "/a/b"}, {"/a/", "b", "/a/b"},    {"/a", "/b/", "/a/b/"},
      {"/a", "", "/a"},      {"", "b", "/b"},     {"a//", "//b", "a///b"},
  };
  for (const auto& each : cases) {
    EXPECT_EQ(JoinURLFragments(each.left, each.right), each.joined);
  }
}

// A parameter that is present but empty keeps its empty value, and the first of several wins.
TEST(URLQueryReader, FallsBackOnlyForAbsentParameters) {
  const auto reader = MUST(NewURLQueryReader(MUST(url::Parse("/render?a=1&a=2&empty="))));
  EXPECT_EQ(reader.Get("a", "x"), "1");
  EXPECT_EQ(reader.Get("empty", "x"), "");
  EXPECT_EQ(reader.Get("absent", "x"), "x");
  EXPECT_FALSE(NewURLQueryReader(MUST(url::Parse("/render?a=%zz"))).Ok());
}

}  // namespace
}  // namespace lumeris::util
