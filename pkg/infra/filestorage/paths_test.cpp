/*
 * Pins down the path helpers with tables of inputs and results: which error a bad path gets, how
 * paths are joined and split, and how a content type is chosen. The last test covers the log text
 * of a list response.
 */
#include "pkg/infra/filestorage/paths.h"

#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/infra/filestorage/filestorage.h"

namespace lumeris::filestorage {
namespace {

// Several rows break more than one rule and so fix the order of the checks: "a/b/" is relative and
// ends with a delimiter, but only the first is reported.
TEST(PathsTest, TheFirstBrokenRuleDecides) {
  // Four times "/" and 255 letters is 1024 bytes, exactly MaxPathLength. Adding "?" exceeds it by
  // one and also brings in a bad character, yet the length is reported.
  const std::string longest = text::Repeat("/" + std::string(255, 'a'), 4);
  // The row with "\0" passes its length of 4, as the string would otherwise end after "/a" and be
  // valid.
  const std::pair<std::string, std::string_view> cases[] = {
      {"/", "(no error)"},
      {"/My File (1).txt", "(no error)"},
      {"/a!-_.*'/.../ 9", "(no error)"},
      {longest, "(no error)"},
      {"/" + std::string(256, 'a'), "(no error)"},
      {"", "path cant be relative"},
      {"a/b/", "path cant be relative"},
      {"/a//", "path can not end with delimiter"},
      {"/a//b", "path must be canonical"},
      {"/a/./b", "path must be canonical"},
      {"/a/../b", "path must be canonical"},
      {"/..", "path must be canonical"},
      {longest + "?", "path is too long"},
      {"/a?/ \t/b", "path can not have empty parts"},
      {"/" + std::string(257, 'a') + "/ ", "path part is too long"},
      {"/a?b", "path contains unsupported characters"},
      {"/a~b", "path contains unsupported characters"},
      {"/a\\b", "path contains unsupported characters"},
      {"/a\n", "path contains unsupported characters"},
      {"/é", "path contains unsupported characters"},
      {std::string("/a\0b", 4), "path contains unsupported characters"},
  };
  for (const auto& [path, expected] : cases) {
    EXPECT_EQ(testkit::ErrorText(ValidatePath(path)), expected) << path;
  }
}

TEST(PathsTest, JoinsAndTakesApart) {
  EXPECT_EQ(Join({}), "/");
  EXPECT_EQ(Join({"a", "/b/"}), "/a/b/");
  EXPECT_EQ(Join({"//a", "", "..", "b"}), "/a/../b");

  // "/x/y/" shows how a trailing delimiter is treated: the parent ignores it, the name is empty,
  // and the preceding folders hold the path both without and with it.
  const struct {
    std::string_view Path, Parent, Name;
    std::vector<std::string_view> Preceding;
  } cases[] = {
      {"", "", "", {""}},
      {"/", "/", "", {"/"}},
      {"a", "", "a", {"a"}},
      {"a/b", "a", "b", {"a", "a/b"}},
      {"/a", "/", "a", {"/a"}},
      {"/a/b/c", "/a/b", "c", {"/a", "/a/b", "/a/b/c"}},
      {"/x/y/", "/x", "", {"/x", "/x/y", "/x/y/"}},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.Path);
    EXPECT_EQ(GetParentFolderPath(row.Path), row.Parent);
    EXPECT_EQ(GetName(row.Path), row.Name);
    EXPECT_EQ(PrecedingFolders(row.Path), row.Preceding);
  }
}

// The last row has its dot in a folder's name, which does not count as an extension.
TEST(PathsTest, AGivenTypeGoesBeforeThatOfTheExtension) {
  EXPECT_EQ(DetectContentType("/a.png", "text/csv"), "text/csv");
  EXPECT_EQ(DetectContentType("/a.PNG", "application/octet-stream"), "image/png");
  EXPECT_EQ(DetectContentType("/a.b.html", ""), "text/html; charset=utf-8");
  EXPECT_EQ(DetectContentType("/a.png/b", ""), "application/octet-stream");
}

TEST(ListResponseTest, HasAFormForLogs) {
  ListResponse response;
  EXPECT_EQ(String(nullptr), "Nil ListResponse");
  EXPECT_EQ(String(&response), "ListResponse with Nil files slice");
  // Files now holds a value that is an empty list, which the text tells apart from no value at
  // all.
  response.Files.emplace();
  EXPECT_EQ(String(&response), "Empty ListResponse");
  response = {
      .Files = {{File{{.FullPath = "/a"}, "abc"}, File{{.FullPath = "/b"}}}}, .HasMore = true, .LastPath = "/b"};
  EXPECT_EQ(String(&response),
            "ListResponse with 2 files\n  - /a, contentsLength: 3\n  - /b, contentsLength: 0\n"
            "Last path: /b, has more: true\n");
}

}  // namespace
}  // namespace lumeris::filestorage
