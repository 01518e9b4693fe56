// What holds for both back ends.

#include "pkg/infra/filestorage/filestorage.h"

#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "pkg/infra/filestorage/blob_storage.h"
#include "pkg/infra/filestorage/db_storage.h"
#include "pkg/infra/filestorage/paths.h"
#include "pkg/infra/filestorage/testkit/storages.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/services/sqlstore/testkit/store.h"

namespace lumeris::filestorage {
namespace {

using testkit::Everything;
using testkit::Fill;
using testkit::ListAll;
using testkit::Paths;
using testkit::PathsOf;
using testkit::Read;

// Stands among the drivers as a test parameter; every other value is taken for the name of a
// database driver.
constexpr std::string_view InABucket = "bucket";

// The order of the members matters: the settings come from the server and the store from the
// settings, and they are destroyed in reverse.
struct Database {
  explicit Database(std::string_view driver) : Server(sqlstore::testkit::MigratedDatabase(driver)) {}

  const std::unique_ptr<sql::testkit::TestDatabase> Server;
  sqlstore::testkit::Surroundings Around{sqlstore::testkit::DatabaseSettings(*Server)};
  const std::unique_ptr<sqlstore::SQLStore> Store = MUST(sqlstore::SQLStore::New(Around.ForStore()));
};

class FileStorageTest : public testing::TestWithParam<std::string_view> {
 protected:
  /// Another view of the same files, by default under the root that is usual for the back end.
  std::unique_ptr<FileStorage> Open(PathFilterPtr filter, std::optional<std::string_view> root = std::nullopt) const {
    const log::Logger logger = log::New("files");
    if (database) {
      return NewDBStorage(logger, *database->Store, database->Around.Clock, filter, root.value_or("/1/files/"));
    }
    // Each view opens a bucket of its own on the shared directory, while views of a database share
    // one store.
    return NewBlobStorage(logger, MUST(OpenDirectoryBucket(directory.Path())), filter, root.value_or(""));
  }

  const Context ctx;
  const lumeris::testkit::TempFolder directory;
  // Null for the bucket, which is how `Open` picks the back end. This and `directory` must stay
  // above `owned`, whose initializer uses them.
  const std::unique_ptr<Database> database = GetParam() == InABucket ? nullptr : std::make_unique<Database>(GetParam());
  const std::unique_ptr<FileStorage> owned = Open(nullptr);
  FileStorage& storage = *owned;
};
INSTANTIATE_TEST_SUITE_P(, FileStorageTest, testing::Values(InABucket, "sqlite3", "postgres", "mysql"),
                         sql::testkit::NameOfDriver);

TEST_P(FileStorageTest, KeepsAFileUnderThePathOfItsFirstWrite) {
  // The length is given because the contents include a zero byte. They are not valid UTF-8 either,
  // so a back end that treats contents as text would spoil them.
  const std::string image("\x89PNG\r\n\x1a\n\0\xff", 10);
  ASSERT_OK(storage.Upsert(ctx, {.Path = "/Docs/My Logo.png", .Contents = "first"}));
  // The other spelling reaches the same file: its contents and properties change, while the stored
  // path keeps the case of the first write.
  ASSERT_OK(storage.Upsert(ctx, {.Path = "/DOCS/my logo.png", .Contents = image, .Properties = {{{"by", "Zoë"}}}}));

  const File file = Read(storage, "/docs/MY LOGO.PNG");
  EXPECT_EQ(file.FullPath, "/Docs/My Logo.png");
  EXPECT_EQ(file.Name, "My Logo.png");
  EXPECT_EQ(file.MimeType, "image/png");
  EXPECT_EQ(file.Contents, image);
  EXPECT_EQ(file.Size, 10);
  EXPECT_EQ(file.Properties, (PropertyMap{{"by", "Zoë"}}));
  EXPECT_EQ(ListAll(storage), (Paths{"/Docs/", "/Docs/My Logo.png"}));

  const File described = MUST(storage.Get(ctx, "/docs/my logo.png", {.WithContents = false})).value();
  EXPECT_EQ(described.Contents, "");
  // The size is known even when the contents are not fetched.
  EXPECT_EQ(described.Size, 10);
  // The root, a folder, a missing file and a path that runs through a file all give an empty
  // answer, not an error.
  for (const std::string_view noFile : {"/", "/Docs", "/missing", "/Docs/My Logo.png/below"}) {
    EXPECT_FALSE(MUST(storage.Get(ctx, noFile))) << noFile;
  }
}

TEST_P(FileStorageTest, KnowsTheTypesOfFiles) {
  // The extension decides, in any letter case, even where the contents look like something else,
  // as the HTML in "/a.png" does. Only the unknown extension leaves the type to a general default.
  const std::tuple<std::string, std::string, std::string_view> cases[] = {
      {"/a.json", "{}", "application/json"},
      {"/a.SVG", "<?xml version='1.0'?><svg/>", "image/svg+xml"},
      {"/a.png", "<html><script>", "image/png"},
      {"/a.unknown", "\x01\x02", "application/octet-stream"},
  };
  for (const auto& [path, contents, type] : cases) {
    ASSERT_OK(storage.Upsert(ctx, {.Path = path, .Contents = contents}));
    EXPECT_EQ(Read(storage, path).MimeType, type) << path;
  }
}

TEST_P(FileStorageTest, AnUpsertChangesOnlyWhatItGives) {
  const PropertyMap one{{"k", "v"}};
  // The empty value of "j" must be kept as a property. When `one` follows, "j" has to vanish,
  // because properties are replaced as a whole and not merged.
  const PropertyMap two{{"k", "x"}, {"j", ""}};
  // The steps build on one file. The first creates it with neither contents nor properties; an
  // absent field then keeps what is stored, while contents given as "" do empty the file. In the
  // last step the back ends part: an empty map clears the properties in a bucket and changes
  // nothing in the database.
  const struct {
    UpsertFileCommand Command;
    std::string_view Contents;
    PropertyMap Properties;
  } steps[] = {
      {{}, "", {}},
      {{.Contents = "abc", .Properties = two}, "abc", two},
      {{}, "abc", two},
      {{.Properties = one}, "abc", one},
      {{.Contents = ""}, "", one},
      {{.Properties = PropertyMap()}, "", GetParam() == InABucket ? PropertyMap() : one},
  };
  for (auto [command, contents, properties] : steps) {
    command.Path = "/f";
    ASSERT_OK(storage.Upsert(ctx, command));
    const File file = Read(storage, "/f");
    EXPECT_EQ(file.Contents, contents);
    EXPECT_EQ(file.Size, contents.size());
    EXPECT_EQ(file.Properties, properties);
  }
}

TEST_P(FileStorageTest, DeletingAFileTakesItsPropertiesAndLeavesItsFolder) {
  ASSERT_OK(storage.Upsert(ctx, {.Path = "/d/f", .Properties = {{{"k", "v"}}}}));
  ASSERT_OK(storage.Delete(ctx, "/D/F"));
  EXPECT_OK(storage.Delete(ctx, "/d/f"));
  // Names a folder, which `Delete` treats like a missing file, so "/d/" is still listed.
  EXPECT_OK(storage.Delete(ctx, "/d"));
  EXPECT_EQ(ListAll(storage), Paths{"/d/"});

  Fill(storage, {"/d/f"});
  // The new file has the old path and would inherit any properties that the deletion had left
  // behind.
  EXPECT_EQ(Read(storage, "/d/f").Properties, PropertyMap());
}

TEST_P(FileStorageTest, ListsByOptions) {
  // In an SQL pattern "_" matches any character, so an unescaped "/a_b/" would also catch "/axb/".
  // "/a_bc" begins with the folder's name but lies outside it.
  Fill(storage, {"/a_b/d/deep", "/a_b/f", "/a_b/empty/", "/axb/other", "/a_bc", "/top"});
  // Asking for folders alone leaves out files, even when the path is that of a file. The last two
  // filters show that a listed path may be refused itself, and that a filter for a deep folder
  // still works from "/".
  const struct {
    std::string_view Folder;
    ListOptions Options;
    Paths Expected;
  } cases[] = {
      {"/", {}, {"/a_bc", "/top"}},
      {"/", {.WithFolders = true}, {"/a_b/", "/axb/"}},
      {"/A_B", {.WithFiles = true, .WithFolders = true}, {"/a_b/d/", "/a_b/empty/", "/a_b/f"}},
      {"/a_b", {.Recursive = true}, {"/a_b/d/deep", "/a_b/f"}},
      {"/a_b", Everything, {"/a_b/d/", "/a_b/d/deep", "/a_b/empty/", "/a_b/f"}},
      {"/a_b/empty", Everything, {}},
      {"/missing", Everything, {}},
      {"/TOP", {}, {"/top"}},
      {"/top", {.WithFolders = true}, {}},
      {"/top", {.Filter = NewPathFilter({.AllowedPrefixes = Paths{"/a"}})}, {}},
      {"/", {.Recursive = true, .Filter = NewPathFilter({.AllowedPrefixes = Paths{"/a_b/d/"}})}, {"/a_b/d/deep"}},
  };
  for (const auto& row : cases) {
    // The number of the case is the row's distance from the start of the array, so the loop must
    // take the rows by reference.
    EXPECT_EQ(ListAll(storage, row.Folder, row.Options), row.Expected) << "case " << &row - cases;
  }
}

TEST_P(FileStorageTest, ListedEntriesAreDescribed) {
  ASSERT_OK(storage.Upsert(ctx, {.Path = "/d/f.json", .Contents = "{}", .Properties = {{{"k", "v"}}}}));
  const File stored = Read(storage, "/d/f.json");
  // Listing the folder and listing the file itself must give the same single entry.
  for (const std::string_view path : {"/d", "/d/f.json"}) {
    for (const bool withContents : {false, true}) {
      const ListResponse page = MUST(storage.List(ctx, path, {}, {.WithContents = withContents}));
      ASSERT_EQ(PathsOf(page), Paths{"/d/f.json"});
      EXPECT_EQ(page.LastPath, "/d/f.json");
      const File& file = page.Files->front();
      EXPECT_EQ(file.Contents, withContents ? "{}" : "");
      // Everything but the contents must equal what `Get` reports, whether or not the contents
      // were asked for.
      EXPECT_EQ(
          std::tie(file.Name, file.MimeType, file.Size, file.Properties, file.Created, file.Modified),
          std::tie(stored.Name, stored.MimeType, stored.Size, stored.Properties, stored.Created, stored.Modified));
    }
  }
  const File folder = MUST(storage.List(ctx, "/", {}, {.WithFolders = true})).Files->at(0);
  EXPECT_EQ(folder.Name, "d");
  // The entry's path has no closing "/". The test kit's `Paths` add one to mark folders.
  EXPECT_EQ(folder.FullPath, "/d");
  EXPECT_EQ(folder.MimeType, "directory");
}

TEST_P(FileStorageTest, PagesOfEverySizeAddUpToTheWholeListing) {
  // "-" and "." come before "/", so the folder a stands behind two files whose names begin like its own.
  const Paths tree{"/a-b", "/a.txt", "/a/", "/a/x", "/a/y/", "/a/y/z", "/a0", "/B/", "/B/Up", "/c/", "/d"};
  Fill(storage, tree);
  // Compared without order, since the collation of a database may sort differently from the bytes.
  EXPECT_THAT(ListAll(storage), testing::UnorderedElementsAreArray(tree));

  for (const ListOptions& options :
       {Everything, ListOptions{.Recursive = true}, ListOptions{.WithFiles = true, .WithFolders = true}}) {
    // The storage's own full listing sets the order that its pages must reproduce.
    const Paths whole = ListAll(storage, "/", options);
    // Includes the size of the whole listing, where the page is exactly full and yet nothing
    // follows.
    for (int pageSize = 1; pageSize <= std::ssize(whole); ++pageSize) {
      EXPECT_EQ(ListAll(storage, "/", options, pageSize), whole) << pageSize;
    }
  }
}

TEST_P(FileStorageTest, APageHasAHundredEntriesUnlessToldOtherwise) {
  // Makes 101 files, one more than a page holds. Three digits make the order of the names that of
  // the numbers, so the hundredth is "/f099".
  for (int number = 0; number <= 100; ++number) {
    Fill(storage, {text::Format("/f%03d", number)});
  }
  for (const int first : {0, -1}) {
    const ListResponse page = MUST(storage.List(ctx, "/", {.First = first}));
    EXPECT_EQ(page.Files->size(), 100);
    EXPECT_TRUE(page.HasMore);
    EXPECT_EQ(page.LastPath, "/f099");
  }
  // Adding even one to this page size in an `int` would overflow.
  EXPECT_EQ(ListAll(storage, "/", {}, std::numeric_limits<int>::max()).size(), 101);
}

TEST_P(FileStorageTest, DeletesAFolderWhenItIsEmptyOrByForce) {
  // "/a_bc.txt" and "/axb/f" must outlive the deletion of "/a_b": one shares only the beginning of
  // its name, the other matches only if "_" is read as a wildcard.
  Fill(storage, {"/a_b/sub/f", "/a_b/g", "/a_bc.txt", "/axb/f", "/hollow/empty/"});
  EXPECT_FAILS(storage.DeleteFolder(ctx, "/a_b"), "folder /a_b is not empty - cant remove it");
  // An empty folder inside is enough to make the outer one count as not empty, so the inner one
  // has to go first.
  EXPECT_FAILS(storage.DeleteFolder(ctx, "/hollow"), "folder /hollow is not empty - cant remove it");
  EXPECT_OK(storage.DeleteFolder(ctx, "/hollow/EMPTY"));
  EXPECT_OK(storage.DeleteFolder(ctx, "/hollow"));
  EXPECT_OK(storage.DeleteFolder(ctx, "/A_B", {.Force = true}));
  EXPECT_OK(storage.DeleteFolder(ctx, "/missing", {.Force = true}));
  EXPECT_EQ(ListAll(storage), (Paths{"/a_bc.txt", "/axb/", "/axb/f"}));

  Fill(storage, {"/a_b"});  // The name is free again.
  // Deleting the root by force empties the storage and is no error.
  EXPECT_OK(storage.DeleteFolder(ctx, "/", {.Force = true}));
  EXPECT_EQ(ListAll(storage), Paths());
}

TEST_P(FileStorageTest, AFolderDeleteThatAFilterRefusesDeletesNothing) {
  const Paths tree{"/a/", "/a/open", "/a/sub/", "/a/sub/secret.txt"};
  Fill(storage, tree);
  const bool inBucket = GetParam() == InABucket;
  // Allows the folder and all in it except one file a level further down, so the refusal can be
  // found only by looking at the contents.
  const PathFilterPtr hiding = NewPathFilter({.AllowedPrefixes = Paths{"/"}, .DisallowedPaths = {"/a/sub/secret.txt"}});
  // The bucket names the file that was refused, the database the folder with its root.
  const char* const refusal = inBucket ? "force folder delete error, unauthorized access to a/sub/secret.txt"
                                       : "force folder delete: unauthorized access for path /1/files/a/";

  EXPECT_FAILS(storage.DeleteFolder(ctx, "/A", {.Force = true, .AccessFilter = hiding}), refusal);
  // The same filter now belongs to the storage. One that allows everything, passed with the call,
  // must not lift it.
  EXPECT_FAILS(Open(hiding)->DeleteFolder(ctx, "/A", {.Force = true, .AccessFilter = AllowAllPathFilter()}), refusal);
  // Here the folder itself is refused, which has a message of its own.
  EXPECT_FAILS(storage.DeleteFolder(ctx, "/a", {.Force = true, .AccessFilter = DenyAllPathFilter()}),
               text::Concat("delete folder unauthorized - no access to ", inBucket ? "a" : "/1/files/a"));
  // "/a/open" was allowed, yet it must still be there: the refusal has to come before the first
  // deletion.
  EXPECT_EQ(ListAll(storage), tree);
}

TEST_P(FileStorageTest, WhatTheStoragesFilterRefusesIsNeitherSeenNorChanged) {
  Fill(storage, {"/private/f"});
  // Looks at the same files as `storage`, which has no filter and so shows what really happened.
  const auto filtered = Open(NewPathFilter({.AllowedPrefixes = Paths{"/public"}}));
  // Only "/public/f" is stored. The other two are dropped without an error.
  Fill(*filtered, {"/public/f", "/private/new", "/other/"});
  EXPECT_OK(filtered->Upsert(ctx, {.Path = "/private/f", .Contents = "changed"}));
  EXPECT_OK(filtered->Delete(ctx, "/private/f"));

  EXPECT_FALSE(MUST(filtered->Get(ctx, "/private/f")));
  // A filter given with the call can only narrow the storage's own, so allowing everything reveals
  // nothing.
  EXPECT_EQ(ListAll(*filtered, "/private/f", {.Filter = AllowAllPathFilter()}), Paths());
  EXPECT_EQ(ListAll(*filtered), (Paths{"/public/", "/public/f"}));
  EXPECT_EQ(ListAll(storage), (Paths{"/private/", "/private/f", "/public/", "/public/f"}));
  // `Fill` had written the path as contents, so this shows that the refused upsert did not reach
  // the file.
  EXPECT_EQ(Read(storage, "/private/f").Contents, "/private/f");
}

TEST_P(FileStorageTest, ARootFolderConfinesItsCallers) {
  const auto whole = Open(nullptr, "");
  // This root and the next differ only where one has "_", so an unescaped pattern for the first
  // would reach into the second.
  const auto first = Open(nullptr, "/1/r_s/");
  const auto second = Open(nullptr, "/1/rxs/");
  Fill(*first, {"/d/f", "/top"});
  Fill(*second, {"/d/g"});
  // With pages of one entry, the cursors go back and forth as paths without the root.
  EXPECT_EQ(ListAll(*first, "/", Everything, 1), (Paths{"/d/", "/d/f", "/top"}));
  EXPECT_FALSE(MUST(second->Get(ctx, "/d/f")));
  // The path is refused as it stands, before ".." could lead from one root to the other.
  EXPECT_FAILS(second->Get(ctx, "/../r_s/top"), ErrNonCanonicalPath);

  // Takes the root folder "/1/r_s/" along with its contents, but neither "/1/" above it nor its
  // neighbour.
  ASSERT_OK(first->DeleteFolder(ctx, "/", {.Force = true}));
  Fill(*whole, {"/top"});
  EXPECT_EQ(ListAll(*whole), (Paths{"/1/", "/1/rxs/", "/1/rxs/d/", "/1/rxs/d/g", "/top"}));
}

TEST_P(FileStorageTest, TheRootFolderIsNotWrittenOrDeletedAsAFile) {
  const auto confined = Open(nullptr, "/1/");
  Fill(*confined, {"/f"});
  // Below this root "/" stands for the folder "/1/", which a file must not replace.
  EXPECT_FAILS(confined->Upsert(ctx, {.Path = "/", .Contents = "text"}), ErrPathEndsWithDelimiter);
  EXPECT_OK(confined->Delete(ctx, "/"));
  // The view without a root would show it if the deletion had taken the folder "/1/" away.
  EXPECT_EQ(ListAll(*Open(nullptr, "")), (Paths{"/1/", "/1/f"}));
}

TEST_P(FileStorageTest, EveryOperationValidatesItsPath) {
  // Must exist before the calls whose log lines it is to collect.
  const lumeris::testkit::LogCapture capture;
  EXPECT_FAILS(storage.Get(ctx, "a"), ErrRelativePath);
  EXPECT_FAILS(storage.Delete(ctx, "/a/../b"), ErrNonCanonicalPath);
  EXPECT_FAILS(storage.Upsert(ctx, {.Path = "/~a"}), ErrInvalidCharacters);
  EXPECT_FAILS(storage.List(ctx, "/a/"), ErrPathEndsWithDelimiter);
  EXPECT_FAILS(storage.CreateFolder(ctx, "/ "), ErrEmptyPathPart);
  // An empty path is relative and does not mean the root; otherwise this call would delete
  // everything.
  EXPECT_FAILS(storage.DeleteFolder(ctx, "", {.Force = true}), ErrRelativePath);
  // One line for each of the six operations.
  EXPECT_EQ(capture.Find("Path failed validation").size(), 6);
  EXPECT_EQ(ListAll(storage), Paths());
}

}  // namespace
}  // namespace lumeris::filestorage
