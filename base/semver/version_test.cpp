/*
 * Checks how versions are read, printed, refused and ordered. The parts are compared one by one,
 * because == ignores the build and takes "1" and "1.0" for equal.
 */
#include "base/semver/version.h"

#include "base/testkit/expect.h"

namespace lumeris::semver {
namespace {

TEST(Version, IsReadIntoItsParts) {
  const std::pair<std::string_view, Version> cases[] = {
      {"9", {{9}}},
      {"v1.02.3.4", {{1, 2, 3, 4}}},
      {"1.2.3-beta.1+abc-d.5", {{1, 2, 3}, "beta.1", "abc-d.5"}},
      {"1.2rc1", {{1, 2}, "rc1"}},
      {"1.2.3-4-x", {{1, 2, 3}, "4-x"}},
      {"1+x-y", {{1}, "", "x-y"}},
  };
  for (const auto& [text, expected] : cases) {
    const Version version = MUST(Parse(text));
    EXPECT_EQ(version.Numbers, expected.Numbers) << text;
    EXPECT_EQ(version.PreRelease, expected.PreRelease) << text;
    EXPECT_EQ(version.Build, expected.Build) << text;
  }
}

TEST(Version, IsPrintedAsItIsRead) {
  // Only plain spellings come back unchanged: "v1.02" would print as "1.2", and "1.2rc1" with a
  // hyphen.
  for (const std::string_view text : {"9", "1.2.3", "1.2.3-beta.1+abc-d.5", "1.2+abc"}) {
    EXPECT_EQ(MUST(Parse(text)).String(), text);
  }
}

TEST(Version, RefusesWhatIsNone) {
  // The last is 2^64, one more than uint64_t holds; the one before it contains é, which is not
  // ASCII.
  for (const std::string_view text : {"", "v", "dev", "vv1", " 1", "1 ", "1.", ".1", "1..2", "1.x", "-1", "1-", "1+",
                                      "1-a..b", "1_a", "1+a+b", "1-\xc3\xa9", "18446744073709551616"}) {
    EXPECT_FAILS(Parse(text), text::Format("invalid semantic version %q", text));
  }
}

TEST(Version, HasAnOrder) {
  // Ascending; those of one row are equal.
  const std::vector<std::vector<std::string_view>> rows = {
      {"0.9.9"},
      {"1.0.0-2", "1.0.0-02"},
      {"1.0.0-10"},
      {"1.0.0-99999999999999999999999"},
      {"1.0.0-alpha", "1alpha"},
      {"1.0.0-alpha.1"},
      {"1.0.0-alpha.beta"},
      {"1.0.0-beta.2"},
      {"1.0.0-beta.11"},
      {"1.0.0-beta1"},
      {"1.0.0-beta2"},
      {"1", "v1.0", "1.0.0.0", "1.0.0+build"},
      {"1.0.0.1"},
      {"1.9"},
      {"1.10.0-rc1"},
      {"1.10"},
  };
  // The row numbers give the expected order. Comparing with the first of each row is enough, since
  // the others of that row are checked to be equal to it.
  for (size_t leftRow = 0; leftRow < rows.size(); ++leftRow) {
    for (size_t rightRow = 0; rightRow < rows.size(); ++rightRow) {
      for (const std::string_view left : rows[leftRow]) {
        EXPECT_TRUE((MUST(Parse(left)) <=> MUST(Parse(rows[rightRow][0]))) == (leftRow <=> rightRow))
            << left << " and " << rows[rightRow][0];
      }
    }
  }
}

}  // namespace
}  // namespace lumeris::semver
