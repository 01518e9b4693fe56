#include "base/text/path.h"

#include <gtest/gtest.h>

namespace lumeris::path {
namespace {

TEST(Path, Clean) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"", "."},          {"//", "/"},           {"a//b/./c/", "a/b/c"},      {"a/b/../..", "."},
      {"/../../a", "/a"}, {"a/../../b", "../b"}, {"../../a/../b", "../../b"}, {"/a/.../..b", "/a/.../..b"},
  };
  for (const auto& [path, clean] : cases) {
    EXPECT_EQ(Clean(path), clean) << path;
  }
}

TEST(Path, JoinIgnoresEmptyElements) {
  EXPECT_EQ(Join("", ""), "");
  EXPECT_EQ(Join("", "a", "", "/b/"), "a/b");
  EXPECT_EQ(Join("/a", std::string("../../b")), "/b");
}

TEST(Path, Parts) {
  const struct {
    std::string_view path, dir, base, ext;
  } cases[] = {
      {"", ".", ".", ""},
      {"/", "/", "/", ""},
      {"a.tar.gz", ".", "a.tar.gz", ".gz"},
      {"/a//b.d/c", "/a/b.d", "c", ""},
      {"a/b.d/", "a/b.d", "b.d", ""},
  };
  for (const auto& each : cases) {
    EXPECT_EQ(Dir(each.path), each.dir) << each.path;
    EXPECT_EQ(Base(each.path), each.base) << each.path;
    EXPECT_EQ(Ext(each.path), each.ext) << each.path;
  }
}

}  // namespace
}  // namespace lumeris::path
