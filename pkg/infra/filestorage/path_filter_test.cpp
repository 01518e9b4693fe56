/*
 * Checks path filters against one shared table of cases, first in memory and then through listings
 * from a database, so that both ways of deciding are held to the same expected paths. A separate
 * test fixes the exact log text, SQL text and arguments. A new row in the table is picked up by
 * both the in-memory and the database test.
 */
#include "pkg/infra/filestorage/path_filter.h"

#include "base/testkit/expect.h"
#include "pkg/infra/filestorage/db_storage.h"
#include "pkg/infra/filestorage/testkit/storages.h"
#include "pkg/services/accesscontrol/filter.h"
#include "pkg/services/sqlstore/testkit/store.h"

namespace lumeris::filestorage {
namespace {

using testkit::Paths;

// Serves as an expected result and as a list that is present but empty, which differs from a list
// left out: the first allows nothing, the second may allow everything.
const Paths None;

/// What a listing puts to a filter.
const Paths Tree{"/a/",  "/a/F.txt", "/a/f.txt ", "/a/f.txt.bak", "/a/private/", "/a/private/y",
                 "/a!b", "/a_b",     "/ab",       "/axb",         "/e"};

struct Case {
  std::string_view Name;
  PathFilterPtr Filter;
  // Has to be in the order of Tree, because the in-memory test compares the sequences element by
  // element.
  Paths Allowed;
};

// Many rows depend on near misses in Tree. Unescaped, the prefix "/a_" would also take in "/ab"
// and "/axb"; a comparison that overlooks trailing spaces would confuse "/a/f.txt " with
// "/a/F.txt"; one that overlooks accents would let "/é" match "/e".
std::vector<Case> Cases() {
  // "/ab" and its like are missing because the prefix "/a/" includes the delimiter, while the
  // prefix "/a" would cover them.
  const Paths belowA{"/a/", "/a/F.txt", "/a/f.txt ", "/a/f.txt.bak", "/a/private/", "/a/private/y"};
  return {
      {"no rules", NewPathFilter({}), Tree},
      {"deny all", DenyAllPathFilter(), None},
      {"empty allowed lists", NewPathFilter({.AllowedPrefixes = None, .AllowedPaths = None}), None},
      {"one empty allowed list", NewPathFilter({.AllowedPrefixes = None}), None},
      {"denials alone", NewPathFilter({.DisallowedPrefixes = {"/a/"}, .DisallowedPaths = {"/e"}}), None},
      {"a folder, in another case", NewPathFilter({.AllowedPrefixes = Paths{"/A/"}}), belowA},
      {"prefixes are of the text",
       NewPathFilter({.AllowedPrefixes = Paths{"/a"}, .DisallowedPrefixes = {"/a/"}}),
       {"/a!b", "/a_b", "/ab", "/axb"}},
      {"exact paths", NewPathFilter({.AllowedPaths = Paths{"/a/f.txt", "/e"}}), {"/a/F.txt", "/e"}},
      {"a denial beats a deeper allowance",
       NewPathFilter({.AllowedPrefixes = Paths{"/a/", "/a/private/y"},
                      .AllowedPaths = Paths{"/a/private/y", "/e"},
                      .DisallowedPrefixes = {"/a/private/"},
                      .DisallowedPaths = {"/a/f.txt"}}),
       {"/a/", "/a/f.txt ", "/a/f.txt.bak", "/e"}},
      {"every allowance is denied", NewPathFilter({.AllowedPaths = Paths{"/e"}, .DisallowedPaths = {"/E"}}), None},
      {"an allowed prefix keeps the denied path of its text",
       NewPathFilter({.AllowedPrefixes = Paths{"/a/f.txt"}, .DisallowedPaths = {"/a/f.txt"}}),
       {"/a/f.txt ", "/a/f.txt.bak"}},
      {"a denied path keeps the denied prefix of its text",
       NewPathFilter({.AllowedPrefixes = Paths{"/"}, .DisallowedPrefixes = {"/a"}, .DisallowedPaths = {"/a"}}),
       {"/e"}},
      {"wildcards are literal", NewPathFilter({.AllowedPrefixes = Paths{"/a_", "/a!", "/%"}}), {"/a!b", "/a_b"}},
      {"also in denials",
       NewPathFilter({.AllowedPrefixes = Paths{"/a_", "/ax"}, .DisallowedPrefixes = {"/a_", "/%"}}),
       {"/axb"}},
      {"accents count", NewPathFilter({.AllowedPrefixes = Paths{"/é"}, .AllowedPaths = Paths{"/áb"}}), None},
      {"relative rules match nothing", NewPathFilter({.AllowedPrefixes = Paths{"a"}, .AllowedPaths = Paths{"e"}}),
       None},
      {"all of none", AllOfPathFilter({}), Tree},
      {"all of two",
       AllOfPathFilter(
           {NewPathFilter({.AllowedPaths = Paths{"/ab", "/e"}}), NewPathFilter({.AllowedPaths = Paths{"/axb", "/e"}})}),
       {"/e"}},
  };
}

TEST(PathFilterTest, APathNeedsAnAllowanceAndNoDenial) {
  for (const Case& row : Cases()) {
    Paths allowed;
    std::ranges::copy_if(Tree, std::back_inserter(allowed),
                         [&](const std::string& path) { return row.Filter->IsAllowed(path); });
    EXPECT_EQ(allowed, row.Allowed) << row.Name;
  }
}

TEST(PathFilterTest, WritesItsRulesInTheOrderOfTheirKeys) {
  // Four of the seven given keys decide the outcome: the second "/b" is a duplicate, "/c/dropped"
  // falls under the denied prefix "/c", and the allowed "/a/x" is denied as the same path. In the
  // log text allowances and denials mix by key; in the SQL all allowances come first, so "/b"
  // stands before "/a/x" among the arguments.
  const PathFilterPtr mixed = NewPathFilter({.AllowedPrefixes = Paths{"/A/", "/c/dropped"},
                                             .AllowedPaths = Paths{"/b", "/b", "/a/x"},
                                             .DisallowedPrefixes = {"/c"},
                                             .DisallowedPaths = {"/a/x"}});
  const PathFilterPtr empty = NewPathFilter({.AllowedPaths = None});
  const struct {
    PathFilterPtr Filter;
    std::string_view Text, Where;
    sql::Values Args;
  } cases[] = {
      {AllowAllPathFilter(), "/*", "LOWER(PATH) LIKE ? ESCAPE '!'", {"/%"}},
      {NewPathFilter({.AllowedPrefixes = None, .AllowedPaths = None}), "!/*", "1 = 0", {}},
      {empty, "", "1 = 0", {}},
      {mixed,
       "/a/*\n!/a/x\n/b\n!/c*",
       "(LOWER(PATH) LIKE ? ESCAPE '!' OR LOWER(PATH) = ?) AND ( LOWER(PATH) != ? AND LOWER(PATH) NOT LIKE ? ESCAPE "
       "'!'  )",
       {"/a/%", "/b", "/a/x", "/c%"}},
      {AllOfPathFilter({empty, AllowAllPathFilter(), DenyAllPathFilter()}),
       "/*\n\nAND\n!/*",
       "((1 = 0) AND (LOWER(PATH) LIKE ? ESCAPE '!') AND (1 = 0))",
       {"/%"}},
  };
  const auto dialect = migrator::NewDialect(migrator::SQLite);
  for (const auto& row : cases) {
    EXPECT_EQ(row.Filter->ToString(), row.Text);
    // With "/" as the root the keys reach the arguments unchanged, apart from the "%" after
    // prefixes.
    const accesscontrol::SQLFilter condition = row.Filter->AsSQLFilter(*dialect, "/");
    EXPECT_EQ(condition.Where, row.Where);
    EXPECT_EQ(condition.Args, row.Args);
  }
}

class PathFilterSQLTest : public sqlstore::testkit::StoreTest {};
ON_ALL_DATABASES(PathFilterSQLTest);

TEST_P(PathFilterSQLTest, SelectsExactlyWhatIsAllowed) {
  // The root has LIKE's wildcard and escape character, and a neighbour that the wildcard would match.
  const auto storage = NewDBStorage({}, store, around.Clock, nullptr, "/1/r_!t/");
  testkit::Fill(*storage, Tree);
  // This file lies below "/a/", which several cases allow, so a condition that reached into the
  // neighbouring root could show up as an additional path.
  testkit::Fill(*NewDBStorage({}, store, around.Clock, nullptr, "/1/rx!t/"), {"/a/other"});

  for (const Case& row : Cases()) {
    ListOptions options = testkit::Everything;
    options.Filter = row.Filter;
    // Order is left out of the comparison, as the expected paths follow Tree and not the order of
    // the listing.
    EXPECT_THAT(testkit::ListAll(*storage, "/", options), testing::UnorderedElementsAreArray(row.Allowed)) << row.Name;
  }
}

}  // namespace
}  // namespace lumeris::filestorage
