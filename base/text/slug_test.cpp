/*
 * Runs titles through Slugify and compares the exact slugs, since stored ones depend on them. The
 * rows cover punctuation, runs of hyphens, several scripts, and characters without a spelling,
 * which vanish without leaving a hyphen.
 */
#include "base/text/slug.h"

#include <gtest/gtest.h>

namespace lumeris::text {
namespace {

TEST(Slugify, SpellsTitlesInAscii) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"Server & Storage: Überblick", "server-and-storage-uberblick"},
      {"Q3 — Latency", "q3-latency"},
      {" Bob's \"best\" Bob’s a@b ", "bobs-best-bobs-aatb"},
      {"_-a__b--c-_", "a__b-c"},
      {"Straße Æther Łódź", "strasse-aether-lodz"},
      {"Привет мир", "privet-mir"},
      {"影師", "ying-shi"},
      {"한글", "hangeul"},
      {"e\u0301a😀b", "eab"},
      {"!!! 😀", ""},
  };
  for (const auto& [title, slug] : cases) {
    EXPECT_EQ(Slugify(title), slug) << title;
  }
}

}  // namespace
}  // namespace lumeris::text
