/*
 * Tests the database storage where its behaviour depends on rows, transactions, collations or
 * limits of the databases. The fixture opens one storage rooted at "/1/res/"; tests drive it
 * through the `FileStorage` interface and check it by listing and reading, or by raw SQL on the
 * same store. Raw statements therefore name paths with the root, while calls on the storage leave
 * it out. The storage takes its times from the fixture's clock, which a test can advance.
 */
#include "pkg/infra/filestorage/db_storage.h"

#include "base/crypto/hash.h"
#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "pkg/infra/filestorage/testkit/storages.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/sqlstore/testkit/rows.h"
#include "pkg/services/sqlstore/testkit/store.h"

namespace lumeris::filestorage {
namespace {

using crypto::Md5Hex;
using crypto::Sha1Hex;
using sqlstore::testkit::CountRows;
using testkit::Fill;
using testkit::ListAll;
using testkit::Paths;
using testkit::Read;

using Row = std::vector<std::string>;

class DBStorageTest : public sqlstore::testkit::StoreTest {
 protected:
  // The path must come in lower case and, for a folder, with its closing "/", because it is hashed
  // exactly as given. `at(0)` fails the test when no row has that hash.
  Row RowAt(std::string_view path, std::string_view columns) {
    const std::string query = text::Concat("SELECT ", columns, " FROM file WHERE path_hash = ?");
    return MUST(store.NewSession(ctx).QuerySliceString(query, Sha1Hex(path))).at(0);
  }

  void Exec(std::string_view statement) { MUST(store.NewSession(ctx).Exec(statement)); }

  // The store and the clock belong to the base class, so they are built before the storage that
  // borrows them and destroyed after it.
  const std::unique_ptr<FileStorage> storage = NewDBStorage(log::New("files"), store, around.Clock, nullptr, "/1/res/");
};
ON_ALL_DATABASES(DBStorageTest);

TEST_P(DBStorageTest, RowsAreFoundByTheHashesOfTheirPathsInLowerCase) {
  // "/X/" comes first and fixes the spelling of that folder. The folders made below it take over
  // the "X", while the file keeps the path as its caller wrote it.
  Fill(*storage, {"/X/", "/x/y/z/", "/x/F.txt"});
  const std::string_view columns = "path, parent_folder_path_hash, etag, size, mime_type";
  const std::string noBytes = "d41d8cd98f00b204e9800998ecf8427e";
  // The parent's hash is taken without the closing "/", unlike a folder's own hash; only the top
  // "/" keeps it.
  EXPECT_EQ(RowAt("/1/", columns), (Row{"/1/", Sha1Hex("/"), noBytes, "0", "directory"}));
  EXPECT_EQ(RowAt("/1/res/x/y/z/", columns), (Row{"/1/res/X/y/z/", Sha1Hex("/1/res/x/y"), noBytes, "0", "directory"}));
  // `Fill` writes a file's own path as its contents, hence 8 bytes for "/x/F.txt" and the MD5 of
  // that text as the etag.
  EXPECT_EQ(RowAt("/1/res/x/f.txt", columns),
            (Row{"/1/res/x/F.txt", Sha1Hex("/1/res/x"), Md5Hex("/x/F.txt"), "8", "text/plain; charset=utf-8"}));
  // Five folders ("/1/", "/1/res/", X, y and z) and one file. The top "/" has no row.
  EXPECT_EQ(CountRows(store, "file"), 6);
}

TEST_P(DBStorageTest, FilesMayComeTogetherIntoNewFolders) {
  for (int round = 0; round < 5; ++round) {
    tasks::Group uploads;
    for (int file = 0; file < 8; ++file) {
      // Round 0 writes "/0/0/0", "/0/1/1", "/0/0/2" and so on: all eight share the new folder
      // "/0", and four each share "/0/0" and "/0/1". The path is worked out before the task
      // starts, because the loop variables move on while it runs.
      uploads.Start([&, path = text::Format("/%d/%d/%d", round, file % 2, file)](const Context& running) {
        return storage->Upsert(running, {.Path = path, .Contents = "x"});
      });
    }
    ASSERT_OK(uploads.Wait());
  }
}

TEST_P(DBStorageTest, AFolderMayBeDeletedByManyAtOnce) {
  for (int round = 0; round < 10; ++round) {
    Fill(*storage, {"/a/b", "/a/c"});
    tasks::Group deletions;
    for (int number = 0; number < 8; ++number) {
      // The tasks that come too late find no folder, which must count as success.
      deletions.Start([&](const Context& running) { return storage->DeleteFolder(running, "/a", {.Force = true}); });
    }
    ASSERT_OK(deletions.Wait());
    EXPECT_THAT(ListAll(*storage), testing::IsEmpty());
  }
}

TEST_P(DBStorageTest, TheRootIsRemovedInAnyCase) {
  // The rows now hold the root as "/1/RES/", while `storage` was opened with "/1/res/". A
  // comparison that minds the case would find no root to cut off. Pages of one entry also send the
  // shortened path back as a cursor.
  Fill(*NewDBStorage({}, store, around.Clock, nullptr, "/1/"), {"/RES/f", "/RES/g"});
  EXPECT_EQ(ListAll(*storage, "/", {}, 1), (Paths{"/f", "/g"}));
}

TEST_P(DBStorageTest, PagesLoseNothingBehindAFileThatHasAFoldersName) {
  // Without regard to case, the file "/A" shares its name with the folder "/a/", and the file
  // "/a/x" with the folder "/a/x/". A cursor made of the bare path could not tell which of the two
  // was listed last.
  const Paths tree{"/A", "/a.txt", "/a/", "/a/x", "/a/x-y", "/a/x/", "/a/x/z", "/b"};
  Fill(*storage, {"/a/", "/a/x/"});
  Fill(*storage, tree);
  EXPECT_THAT(ListAll(*storage), testing::UnorderedElementsAreArray(tree));
  for (const ListOptions& options : {testkit::Everything, ListOptions(), ListOptions{.Recursive = true},
                                     ListOptions{.Recursive = true, .WithFolders = true}}) {
    const Paths whole = ListAll(*storage, "/", options);
    // Stopping one short of the whole length means that every listing is cut at least once, and
    // size 1 cuts it behind each entry.
    for (int pageSize = 1; pageSize < std::ssize(whole); ++pageSize) {
      EXPECT_EQ(ListAll(*storage, "/", options, pageSize), whole) << pageSize;
    }
  }

  // A caller may delete each page before it asks for the next.
  const ListResponse first = MUST(storage->List(ctx, "/", {.First = 1}));
  // The entry is the file "/A", whose cursor carries the mark for a file with a folder's name. The
  // cursor must keep its place although the row it came from is gone.
  ASSERT_OK(storage->Delete(ctx, first.Files->at(0).FullPath));
  EXPECT_EQ(testkit::PathsOf(MUST(storage->List(ctx, "/", {.After = first.LastPath}))), (Paths{"/a.txt", "/b"}));
}

TEST_P(DBStorageTest, PagesLoseNoNamesThatDifferOnlyInTrailingBlanks) {
  // A collation that pads with blanks takes the first three names for equal. Pages of one entry
  // put a cut between them, where a cursor compared by path alone would skip the rest.
  const Paths files{"/a", "/a ", "/a  ", "/b"};
  Fill(*storage, files);
  EXPECT_THAT(ListAll(*storage, "/", {}, 1), testing::UnorderedElementsAreArray(files));
}

TEST_P(DBStorageTest, HeadersChangeOnlyWithTheContentsAndAreNeverEmptied) {
  const Time created = around.Clock.Now();
  // The steps build on each other. The second has no contents, so its headers are dropped; the
  // third leaves the disposition empty, so "d1" stays; the fourth has contents, though empty ones,
  // and no type, so the type follows from ".json".
  const std::pair<UpsertFileCommand, Row> steps[] = {
      {{.MimeType = "a/a", .CacheControl = "c1", .ContentDisposition = "d1", .Contents = "one"},
       {"a/a", "c1", "d1", Md5Hex("one")}},
      {{.MimeType = "b/b", .CacheControl = "c2", .ContentDisposition = "d2"}, {"a/a", "c1", "d1", Md5Hex("one")}},
      {{.MimeType = "b/b", .CacheControl = "c2", .Contents = "two"}, {"b/b", "c2", "d1", Md5Hex("two")}},
      {{.ContentDisposition = "d2", .Contents = ""}, {"application/json", "c2", "d2", Md5Hex("")}},
  };
  for (auto [command, expected] : steps) {
    command.Path = "/f.json";
    ASSERT_OK(storage->Upsert(ctx, command));
    EXPECT_EQ(RowAt("/1/res/f.json", "mime_type, cache_control, content_disposition, etag"), expected);
    const File file = Read(*storage, "/f.json");
    EXPECT_EQ(file.Created.Unix(), created.Unix());
    // This holds for the second step too: an upsert without contents still moves the time of
    // modification.
    EXPECT_EQ(file.Modified.Unix(), around.Clock.Now().Unix());
    around.Clock.Advance(1h);
  }
}

TEST_P(DBStorageTest, KeysThatDifferOnlyInCaseDoNotFailTheWrite) {
  ASSERT_OK(storage->Upsert(ctx, {.Path = "/f", .Properties = {{{"K", "1"}, {"k", "2"}}}}));
  // The map yields "K" before "k". Where MySQL takes them for the same key, the second write
  // changes the value and the first spelling stays.
  EXPECT_EQ(Read(*storage, "/f").Properties,
            database->IsMySQL() ? (PropertyMap{{"K", "2"}}) : (PropertyMap{{"K", "1"}, {"k", "2"}}));
}

TEST_P(DBStorageTest, AFileStaysAsItWasWhenItsPropertiesCannotBeWritten) {
  Fill(*storage, {"/d/f"});
  // From here each statement on `file_meta` fails while `file` still works, so a change that is
  // not rolled back would show in the file.
  Exec("ALTER TABLE file_meta RENAME TO elsewhere");
  EXPECT_FALSE(storage->Upsert(ctx, {.Path = "/d/f", .Contents = "new", .Properties = {{{"k", "v"}}}}));
  EXPECT_FALSE(storage->Delete(ctx, "/d/f"));
  EXPECT_FALSE(storage->DeleteFolder(ctx, "/d", {.Force = true}));
  // Not even the owner of the transaction can commit half of it.
  store
      .InTransaction(ctx,
                     [&](const Context& inside) -> Result<> {
                       // The failure is swallowed and success returned, so that the outer
                       // transaction goes on to its commit with the deletion half done.
                       EXPECT_FALSE(storage->Delete(inside, "/d/f"));
                       return {};
                     })
      .Ignore();

  // The table must be back before the file is read, as reading includes the properties.
  Exec("ALTER TABLE elsewhere RENAME TO file_meta");
  EXPECT_EQ(Read(*storage, "/d/f").Contents, "/d/f");
}

TEST_P(DBStorageTest, HandlesMoreFilesThanAStatementTakesArguments) {
  ASSERT_OK(storage->Upsert(ctx, {.Path = "/many/f", .Properties = {{{"k", "v"}}}}));
  ASSERT_OK(storage->Upsert(ctx, {.Path = "/kept", .Properties = {{{"k", "v"}}}}));
  // Each round doubles the files, under made-up hashes. PostgreSQL and MySQL take 65,535 arguments.
  const auto marked = [&](std::string_view column, char mark) {
    // In MySQL "||" is by default a logical OR, hence `CONCAT` for the servers.
    return database->IsSQLite() ? text::Format("%s || '%c'", column, mark)
                                : text::Format("CONCAT(%s, '%c')", column, mark);
  };
  // Each letter copies all files so far with itself appended: f gives fa, then both give fb and
  // fab. No letter may be used twice, or paths and hashes would repeat. The parent's hash is
  // copied unchanged, which keeps the copies in "/many".
  const auto doubleFiles = [&](char from, char to) {
    for (char mark = from; mark <= to; ++mark) {
      Exec(text::Format(
          "INSERT INTO file (path, path_hash, parent_folder_path_hash, contents, etag, cache_control, "
          "content_disposition, updated, created, size, mime_type) SELECT %s, %s, parent_folder_path_hash, contents, "
          "etag, '', '', updated, created, 0, '' FROM file WHERE path LIKE '/1/res/many/f%%'",
          marked("path", mark), marked("path_hash", mark)));
    }
  };
  // Ten letters make 2^10 = 1024 files, which fit in one page of 2000.
  doubleFiles('a', 'j');
  const ListResponse page = MUST(storage->List(ctx, "/many", {.First = 2000}));
  EXPECT_EQ(page.Files->size(), 1024);
  // Only the original "/many/f" has a property, and it sorts before its longer copies.
  EXPECT_EQ(page.Files->front().Properties, (PropertyMap{{"k", "v"}}));
  doubleFiles('k', 'p');

  const lumeris::testkit::LogCapture capture;
  ASSERT_OK(storage->DeleteFolder(ctx, "/many", {.Force = true}));
  // Six more letters make 65,536 files, and the row of the folder itself is one more.
  EXPECT_THAT(capture.Lines(), testing::Contains(testing::HasSubstr("deletedFilesCount=65537 deletedMetaCount=1")));
  EXPECT_EQ(ListAll(*storage), Paths{"/kept"});
  EXPECT_EQ(CountRows(store, "file_meta"), 1);
}

}  // namespace
}  // namespace lumeris::filestorage
