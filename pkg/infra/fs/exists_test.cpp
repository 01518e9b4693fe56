/*
 * Checks that a missing path gives false, while other failures stay errors.
 */
#include "pkg/infra/fs/exists.h"

#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"

namespace lumeris::fs {
namespace {

TEST(Exists, TellsAbsenceFromFailure) {
  const testkit::TempFolder folder;
  EXPECT_TRUE(MUST(Exists(folder.Write("file", ""))));
  EXPECT_FALSE(MUST(Exists(folder / "missing/file")));
  // The name is too long for common file systems, so stat fails differently.
  EXPECT_FALSE(Exists(folder / std::string(5000, 'x')).Ok());
}

}  // namespace
}  // namespace lumeris::fs
