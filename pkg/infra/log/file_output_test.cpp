/*
 * Drives a FileLogWriter in a temporary folder with a clock set by hand, and mostly compares the
 * whole folder as a map from file name to text. A record such as n=1 with its line end is 4 bytes
 * long, so limits of lines and bytes can be counted off in the expected contents. Failures of a
 * rotation are provoked for real, by taken names, a moved file or a lack of descriptors.
 */
#include "pkg/infra/log/file_output.h"

#include <sys/resource.h>
#include <utime.h>

#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/testkit/sandbox.h"

namespace lumeris::log {
namespace {

using testing::HasSubstr;
using Files = std::map<std::string, std::string>;

class LogFile : public testing::Test {
 protected:
  void Start(FileOptions options) {
    options.Filename = folder / "x.log";
    // emplace destroys an earlier writer, so a test may start again on the same folder.
    writer.emplace(options, clock);
    ASSERT_OK(writer->Init());
  }

  /// Each record is 4 bytes.
  void Write(std::initializer_list<int> numbers) {
    for (const int number : numbers) {
      const text::Arg record[] = {"n", number};
      EXPECT_OK(writer->Log(record));
    }
  }

  void Age(std::string_view name, Duration age) {
    const time_t then = (clock.Now() - age).Unix();
    const utimbuf times{then, then};
    ASSERT_EQ(utime(folder.Write(name, "old").c_str(), &times), 0);
  }

  Files Contents() const {
    Files files;
    for (const os::FileInfo& entry : MUST(os::ReadDirectory(folder.Path()))) {
      files[entry.Name] = os::ReadFile(folder / entry.Name).Or("");
    }
    return files;
  }

  testkit::TempFolder folder;
  // An hour before midnight, so advancing by 1h reaches the next day.
  testkit::ManualClock clock{Time::FromCivil({2020, 5, 1, 23}, Zone::UTC())};
  std::optional<FileLogWriter> writer;
};

// The line already in the file counts against the limit of 2, so n=1 fills it and n=2 begins the
// next.
TEST_F(LogFile, RotatesByLinesCountingThoseAlreadyThere) {
  folder.Write("x.log", "n=0\n");
  Start({.Maxlines = 2});
  Write({1, 2, 3, 4});
  EXPECT_EQ(
      Contents(),
      (Files{{"x.log.2020-05-01.001", "n=0\nn=1\n"}, {"x.log.2020-05-01.002", "n=2\nn=3\n"}, {"x.log", "n=4\n"}}));
}

TEST_F(LogFile, RotatesBySize) {
  Start({.Maxsize = 5});
  Write({1, 2, 3});
  EXPECT_EQ(Contents(), (Files{{"x.log.2020-05-01.001", "n=1\nn=2\n"}, {"x.log", "n=3\n"}}));
}

TEST_F(LogFile, RotatesAtTheFirstRecordOfADay) {
  Start({});
  Write({1});
  clock.Advance(1h);
  Write({2, 3});
  // The name bears the day of the rotation, though the record in it is from the day before.
  EXPECT_EQ(Contents(), (Files{{"x.log.2020-05-02.001", "n=1\n"}, {"x.log", "n=2\nn=3\n"}}));
}

TEST_F(LogFile, DoesNotRotateWhenToldNotTo) {
  Start({.Rotate = false, .Maxlines = 1});
  Write({1});
  clock.Advance(1h);
  Write({2});
  EXPECT_EQ(Contents(), (Files{{"x.log", "n=1\nn=2\n"}}));
}

TEST_F(LogFile, GoesOnWhenAllNumbersAreTaken) {
  for (int number = 1; number <= 999; ++number) {
    folder.Write(text::Format("x.log.2020-05-01.%03d", number), "");
  }
  Start({.Maxlines = 1});
  testing::internal::CaptureStderr();
  Write({1, 2});
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              HasSubstr("x.log\"): rotate: cannot find free log number to rename"));
  EXPECT_EQ(Contents()["x.log"], "n=1\nn=2\n");
}

TEST_F(LogFile, TakesBackARotationWhoseNewFileCannotBeOpened) {
  Start({.Maxlines = 1});
  Write({1});

  testing::internal::CaptureStderr();
  rlimit usual{};
  getrlimit(RLIMIT_NOFILE, &usual);
  // With a soft limit of 0 no file can be opened, but the open one can still be written and
  // renaming needs no descriptor. So the rotation gets as far as its new file and must be undone.
  const rlimit noMoreFiles{0, usual.rlim_max};
  setrlimit(RLIMIT_NOFILE, &noMoreFiles);
  Write({2});
  // Restored before Contents, which has to open files itself.
  setrlimit(RLIMIT_NOFILE, &usual);
  EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("rotate StartLogger: "));
  EXPECT_EQ(Contents(), (Files{{"x.log", "n=1\nn=2\n"}}));

  Write({3});
  EXPECT_EQ(Contents(), (Files{{"x.log.2020-05-01.001", "n=1\nn=2\n"}, {"x.log", "n=3\n"}}));
}

TEST_F(LogFile, ReloadFollowsAnOutsideRotationAndUndoesClose) {
  Start({.Maxlines = 1});
  Write({1});
  ASSERT_OK(os::Rename(folder / "x.log", folder / "moved"));
  // A rotation is due, but x.log is gone, so DoRotate does nothing and the record follows the
  // moved file.
  Write({2});
  EXPECT_OK(writer->Close());
  EXPECT_FAILS(writer->Log({}), HasSubstr("closed"));
  EXPECT_OK(writer->Reload());
  Write({3});
  EXPECT_EQ(Contents(), (Files{{"moved", "n=1\nn=2\n"}, {"x.log", "n=3\n"}}));
}

TEST_F(LogFile, DeletesItsOwnOldFiles) {
  Age("x.log.old", 49h);
  Age("below/x.log.old", 49h);
  Age("x.log.young", 47h);
  Age("other.log", 49h);
  // Two days are 48 hours, so 49h is too old and 47h is not.
  Start({.Maxlines = 1, .Maxdays = 2});
  Write({1, 2});
  // Close waits for the clean-up, so the folder no longer changes.
  EXPECT_OK(writer->Close());
  EXPECT_EQ(Contents(), (Files{{"below", ""},
                               {"other.log", "old"},
                               {"x.log.young", "old"},
                               {"x.log.2020-05-01.001", "n=1\n"},
                               {"x.log", "n=2\n"}}));
  EXPECT_FAILS(os::Stat(folder / "below/x.log.old"), os::ErrNotExist);
}

TEST_F(LogFile, NeverDeletesTheLiveFileNorAnythingWithoutAnAgeLimit) {
  clock.Advance(200 * 365 * 24h);  // Everything on the disk is old now.
  for (const int64_t days : {0, -1}) {
    Start({.Maxlines = 1, .Maxdays = days});
    Write({1, 2});
    EXPECT_OK(writer->Close());
  }
  // One rotation in the first round and two in the second, whose file already has a line, make
  // three files beside x.log.
  EXPECT_EQ(Contents().size(), 4U);

  Start({.Maxlines = 1, .Maxdays = 1});
  Write({3});
  EXPECT_OK(writer->Close());
  EXPECT_EQ(Contents(), (Files{{"x.log", "n=3\n"}}));
}

TEST_F(LogFile, LosesNoRecordOfConcurrentTasks) {
  Start({.Maxlines = 50});
  tasks::Group group;
  for (int task = 0; task < 4; ++task) {
    group.Start([this](const Context&) -> Result<> {
      for (int i = 0; i < 50; ++i) {
        Write({1, 2});
        TRY(writer->Reload());
      }
      return {};
    });
  }
  ASSERT_OK(group.Wait());
  // Four tasks write 400 records of 4 bytes. At 50 to a file that makes 8 files of 200 bytes, the
  // last being x.log, which is full but would rotate only at the next record.
  EXPECT_THAT(Contents(),
              testing::AllOf(testing::SizeIs(8), testing::Each(testing::Pair(testing::_, testing::SizeIs(200)))));
}

}  // namespace
}  // namespace lumeris::log
