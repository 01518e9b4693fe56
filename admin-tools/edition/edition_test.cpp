#include "admin-tools/edition/edition.h"

#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"

namespace lumeris::edition {
namespace {

TEST(Edition, IsRecognisedByItsName) {
  for (const std::string_view value : {"merevia_domestic", "\"merevia_domestic\"", "`merevia_domestic`"}) {
    EXPECT_EQ(ResolveEdition(value).AbbreviatedDisplayName, "Lumeris") << value;
  }
  for (const std::string_view value : {"", "'merevia_domestic'", "Merevia_domestic", "\"merevia_domestic", "global"}) {
    EXPECT_EQ(ResolveEdition(value).AbbreviatedDisplayName, "Ardentix lumeris") << value;
  }
}

TEST(Edition, OnlyOneHasADatabasePassword) {
  const testkit::TempFolder folder;
  const std::string pgpass = folder.Write("pgpass", " secret\n");
  EXPECT_EQ(MUST(MereviaDomesticEdition.ReadPostgresPassword(pgpass)), " secret\n");
  EXPECT_FAILS(MereviaDomesticEdition.ReadPostgresPassword(folder / "none"), testing::HasSubstr("no such file"));
  EXPECT_EQ(MUST(GlobalEdition.ReadPostgresPassword(folder / "none")), "");
}

}  // namespace
}  // namespace lumeris::edition
