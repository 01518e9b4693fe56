/*
 * Checks which folder SQLite uses for temporary files after PrepareSQLiteFile has seen various
 * connection texts. Each case starts from a folder that can't be used and reads the setting back
 * through a separate database in memory, which works because the setting belongs to the process,
 * not to a connection.
 */
#include "pkg/services/sqlstore/sqlstoreimpl/sqlite_file.h"

#include <filesystem>

#include "base/os/file.h"
#include "base/sql/db.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"

namespace lumeris::sqlstore {
namespace {

TEST(SQLiteFile, TemporaryFilesFindRoomBesideTheDatabase) {
  const lumeris::testkit::CapturedLog log;
  const lumeris::testkit::TempFolder folder;
  // The quote, the space and the percent sign test both the quoting in SQL and the decoding of
  // "%20" and "%25".
  const std::string real = folder / "it's 100%";
  // SQLite takes a folder with so long a path for usable, and then can't make a file in it.
  const std::string useless = folder / text::Repeat(text::Repeat("x", 99) + "/", 5);
  MUST(os::MakeDirectories(real));
  MUST(os::MakeDirectories(useless));
  // The target doesn't exist yet; opening the link creates it.
  std::filesystem::create_symlink(real + "/x.db", folder / "link.db");

  // The first two cases have no file, so the setting must stay as it was.
  const std::pair<std::string, std::string> cases[] = {
      {":memory:", useless},
      {"file:x?mode=memory", useless},
      {"file:" + folder / "x.db?cache=private&mode=rwc", folder.Path()},
      {"file:" + folder / "link.db", real},
      {"file://" + folder / "it's%20100%25/y.db", real},
      {folder / "new.db", folder.Path()},
  };
  for (const auto& [connectionString, expected] : cases) {
    const auto db = MUST(sql::Open("sqlite3", ":memory:"));
    MUST(db->Exec({}, text::Format("PRAGMA temp_store_directory = '%s'", useless)));
    EXPECT_OK(PrepareSQLiteFile(connectionString, log));
    EXPECT_EQ(MUST(db->QueryValue({}, "PRAGMA temp_store_directory")).Text(), expected) << connectionString;
    MUST(db->Exec({}, "PRAGMA temp_store_directory = ''"));
  }
}

}  // namespace
}  // namespace lumeris::sqlstore
