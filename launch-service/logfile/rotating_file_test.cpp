/*
 * Writes through a RotatingFile with a clock set by hand, then checks the folder's names and
 * contents, so the times in the names are exact.
 */
#include "launch-service/logfile/rotating_file.h"

#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/sandbox.h"

namespace lumeris::logfile {
namespace {

using testing::ElementsAre;

class RotatingFileTest : public testing::Test {
 protected:
  std::vector<std::string> Names() const { return MUST(os::ReadNames(folder / "log")); }

  std::string Content(std::string_view name) const { return MUST(os::ReadFile(folder / "log/" + std::string(name))); }

  const testkit::TempFolder folder;
  testkit::ManualClock clock;
  const std::string path = folder / "log/a.log";
};

TEST_F(RotatingFileTest, MovesAFullFileAside) {
  {
    RotatingFile file(path, {.FileSize = 6}, clock);
    EXPECT_OK(file.Write("one\n"));
  }
  // A second object on the same path must count the 4 bytes already there. Two more make exactly
  // 6, which still fits; the 12 of the long line don't.
  RotatingFile file(path, {.FileSize = 6}, clock);
  EXPECT_OK(file.Write("2\n"));
  EXPECT_OK(file.Write("a long line\n"));
  // The clock hasn't moved since the last rotation, so this one gets the name that ends in ".001".
  EXPECT_OK(file.Write("4\n"));
  EXPECT_THAT(Names(), ElementsAre("a-2024-01-02T03-04-05.000.log", "a-2024-01-02T03-04-05.001.log", "a.log"));
  EXPECT_EQ(Content("a-2024-01-02T03-04-05.000.log"), "one\n2\n");
  EXPECT_EQ(Content("a-2024-01-02T03-04-05.001.log"), "a long line\n");
  EXPECT_EQ(Content("a.log"), "4\n");
}

TEST_F(RotatingFileTest, DeletesRotatedFilesThatAreOldOrTooMany) {
  // Neither may be deleted: one has the right start but another length, the other the right length
  // but another start.
  folder.Write("log/a-notes.log", "");
  folder.Write("log/b-2000-01-02T03-04-05.000.log", "");
  // With a limit of 1 byte, each write after the first rotates.
  RotatingFile file(path, {.FileSize = 1, .RotatedFiles = 2, .Days = 31}, clock);
  const auto writeAfter = [&](Duration span) {
    clock.Advance(span);
    EXPECT_OK(file.Write("x\n"));
  };
  for (int i = 0; i < 4; ++i) {
    writeAfter(24h);
  }
  EXPECT_THAT(Names(), ElementsAre("a-2024-01-05T03-04-05.000.log", "a-2024-01-06T03-04-05.000.log", "a-notes.log",
                                   "a.log", "b-2000-01-02T03-04-05.000.log"));
  // One millisecond more than 31 days makes even the newest rotated file too old.
  writeAfter(31 * 24h + 1ms);
  EXPECT_THAT(Names(),
              ElementsAre("a-2024-02-06T03-04-05.001.log", "a-notes.log", "a.log", "b-2000-01-02T03-04-05.000.log"));
}

}  // namespace
}  // namespace lumeris::logfile
