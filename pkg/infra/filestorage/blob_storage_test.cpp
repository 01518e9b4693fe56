/*
 * Runs the blob storage over a real bucket in a temporary directory and checks both what callers
 * get back and which objects end up in the bucket. The storage owns a wrapper around that bucket,
 * and the fixture keeps a reference to it, so a test can break keys, change content types or read
 * the log of writes while the storage is in use. Files put straight into the directory stand for
 * the objects of other tools and do not appear in that log.
 */
#include "pkg/infra/filestorage/blob_storage.h"

#include <set>

#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "pkg/infra/filestorage/testkit/storages.h"

namespace lumeris::filestorage {
namespace {

using testkit::Everything;
using testkit::Fill;
using testkit::ListAll;
using testkit::Paths;
using testkit::Read;

constexpr errors::Named ErrBroken{"broken"};

/// A real bucket, with what a directory cannot be made to show: failures, and the content types of other tools.
struct TamperedBucket final : Bucket {
  explicit TamperedBucket(std::string_view directory) : Real(MUST(OpenDirectoryBucket(directory))) {}

  // Takes the attributes from the override below, so that broken keys and replaced content types
  // affect reads too. A missing object still fails with the real bucket's error, which comes
  // first.
  Result<BucketObject> ReadAll(const Context& ctx, std::string_view key) override {
    BucketObject object = TRY(Real->ReadAll(ctx, key));
    object.Attributes = TRY(Attributes(ctx, key));
    return object;
  }

  Result<ObjectAttributes> Attributes(const Context& ctx, std::string_view key) override {
    TRY(Check(key));
    ObjectAttributes attributes = TRY(Real->Attributes(ctx, key));
    if (const auto type = ContentTypes.find(key); type != ContentTypes.end()) {
      attributes.ContentType = type->second;
    }
    return attributes;
  }

  Result<> Delete(const Context& ctx, std::string_view key) override {
    TRY(Check(key));
    return Real->Delete(ctx, key);
  }

  // Logs the key before writing and does not consult `Broken`, so an `Upsert` that fails on a
  // broken key failed at an earlier step.
  Result<> WriteAll(const Context& ctx, std::string_view key, std::string_view data,
                    const ObjectMetadata& metadata) override {
    Written.emplace_back(key);
    return Real->WriteAll(ctx, key, data, metadata);
  }

  Result<std::vector<BucketEntry>> List(const Context& ctx, std::string_view prefix) override {
    TRY(Check(prefix));
    return Real->List(ctx, prefix);
  }

  // Matches whole keys: "e/" breaks the listing of that prefix, but not access to "e/f".
  Result<> Check(std::string_view key) const { return Broken.contains(key) ? ErrBroken : Result<>(); }

  const std::unique_ptr<Bucket> Real;
  // Holds views, as do the keys of `ContentTypes`, so the strings behind them must outlive the
  // bucket.
  std::set<std::string_view> Broken;
  std::map<std::string_view, std::string> ContentTypes;
  Paths Written;
};

class BlobStorageTest : public testing::Test {
 protected:
  ObjectMetadata MetadataOf(std::string_view key) { return MUST(bucket.Attributes(ctx, key)).Metadata; }

  const Context ctx;
  const lumeris::testkit::TempFolder directory;
  // The order of these members matters: `bucket` is bound before `storage` takes the pointer, and
  // `directory` outlives both.
  std::unique_ptr<TamperedBucket> handedOver = std::make_unique<TamperedBucket>(directory.Path());
  TamperedBucket& bucket = *handedOver;
  const std::unique_ptr<FileStorage> storage = NewBlobStorage({}, std::move(handedOver), nullptr, "");
};

TEST_F(BlobStorageTest, ObjectsRecordThePathOfTheirFirstWrite) {
  const std::string recorded = "__zq_original_path__";
  Fill(*storage, {"/A/", "/a/b/c/", "/a/B/"});
  ASSERT_OK(storage->Upsert(ctx, {.Path = "/A/Readme.md", .Properties = {{{"k", "v"}, {recorded, "forged"}}}}));

  // "/a/B/" adds no fifth write, because its marker key is that of "/a/b/", which is already
  // there.
  EXPECT_EQ(bucket.Written,
            (Paths{"a/.___zq_dir_marker___", "a/b/.___zq_dir_marker___", "a/b/c/.___zq_dir_marker___", "a/readme.md"}));
  EXPECT_EQ(MetadataOf("a/b/.___zq_dir_marker___"), (ObjectMetadata{{recorded, "A/b/.___zq_dir_marker___"}}));
  EXPECT_EQ(MetadataOf("a/b/c/.___zq_dir_marker___"), (ObjectMetadata{{recorded, "a/b/c/.___zq_dir_marker___"}}));
  // The caller's "forged" value gives way to the real path, while "k" is kept.
  EXPECT_EQ(MetadataOf("a/readme.md"), (ObjectMetadata{{recorded, "A/Readme.md"}, {"k", "v"}}));
}

TEST_F(BlobStorageTest, ServesTheObjectsOfOtherTools) {
  for (const std::string_view key : {"README", "a.txt", "Docs/x", "img/logo.svg", "z", "Z", "folder-object"}) {
    directory.Write(key, "data");
  }
  ASSERT_OK(bucket.WriteAll(ctx, "tagged", "", {{"k", "v"}}));
  // The parameter after ";" must not hide that this is a folder's type; the object is missing from
  // the listing below.
  bucket.ContentTypes["folder-object"] = "application/x-directory; charset=UTF-8";

  // There are eight paths, so the sizes run from one path a page to all on one, and "z" hides "Z"
  // at each.
  for (int pageSize = 1; pageSize <= 8; ++pageSize) {
    EXPECT_EQ(ListAll(*storage, "/", Everything, pageSize),
              (Paths{"/a.txt", "/Docs/", "/Docs/x", "/img/", "/img/logo.svg", "/README", "/tagged", "/z"}));
  }
  const File logo = Read(*storage, "/IMG/logo.svg");
  EXPECT_EQ(logo.FullPath, "/IMG/logo.svg");
  EXPECT_EQ(logo.MimeType, "image/svg+xml");
  EXPECT_EQ(logo.Contents, "data");
  EXPECT_EQ(Read(*storage, "/TAGGED").FullPath, "/tagged");
  EXPECT_EQ(Read(*storage, "/tagged").Properties, (PropertyMap{{"k", "v"}}));
  EXPECT_OK(storage->List(ctx, "/", {}, {.WithContents = true}));
}

TEST_F(BlobStorageTest, TheNamesOfOtherToolsKeepTheirLetterCase) {
  directory.Write("Docs/README", "old");
  directory.Write("Docs/z", "lower");
  directory.Write("Docs/Z", "upper");
  EXPECT_EQ(Read(*storage, "/docs/readme").Contents, "old");
  // The lower-case key wins even over an exact match. This needs a file system that tells "z" from
  // "Z".
  EXPECT_EQ(Read(*storage, "/Docs/Z").Contents, "lower");

  ASSERT_OK(storage->Upsert(ctx, {.Path = "/docs/readme", .Contents = "new"}));
  Fill(*storage, {"/docs/Added"});
  // New objects go under the folder's existing "Docs", with their own names in lower case; the old
  // "README" is overwritten under its own key.
  EXPECT_EQ(bucket.Written, (Paths{"Docs/.___zq_dir_marker___", "Docs/README", "Docs/added"}));
  EXPECT_EQ(ListAll(*storage), (Paths{"/Docs/", "/docs/Added", "/Docs/README", "/Docs/z"}));
  EXPECT_EQ(Read(*storage, "/Docs/README").Contents, "new");

  ASSERT_OK(storage->Delete(ctx, "/docs/readme"));
  EXPECT_FALSE(MUST(storage->Get(ctx, "/Docs/README")));
  ASSERT_OK(storage->DeleteFolder(ctx, "/docs", {.Force = true}));
  EXPECT_EQ(ListAll(*storage), Paths());
}

TEST_F(BlobStorageTest, AFolderWithoutAMarkerIsNotFoundToBeDeleted) {
  EXPECT_FAILS(storage->DeleteFolder(ctx, "/missing"), ErrObjectNotFound);
}

TEST_F(BlobStorageTest, FailuresOfTheBucketAreNotTakenForMissingFiles) {
  Fill(*storage, {"/d/a", "/d/b", "/d/c", "/e/f", "/g/"});
  bucket.Broken = {"d/b", "e/", "g/.___zq_dir_marker___"};
  EXPECT_FAILS(storage->Get(ctx, "/d/b"), ErrBroken);
  EXPECT_FAILS(storage->Upsert(ctx, {.Path = "/d/b"}), ErrBroken);
  EXPECT_FAILS(storage->Delete(ctx, "/d/b"), ErrBroken);
  EXPECT_FAILS(storage->CreateFolder(ctx, "/g/h"), ErrBroken);
  EXPECT_FAILS(storage->List(ctx, "/d"), ErrBroken);
  EXPECT_FAILS(storage->List(ctx, "/e"), ErrBroken);
  EXPECT_FAILS(storage->DeleteFolder(ctx, "/", {.Force = true}), ErrBroken);   // While collecting: nothing goes.
  EXPECT_FAILS(storage->DeleteFolder(ctx, "/d", {.Force = true}), ErrBroken);  // While deleting: the others go.

  bucket.Broken.clear();
  // "/e/f" and "/g/" show that the first forced delete removed nothing; the missing "/d/a" and
  // "/d/c" show that the second went on past "d/b".
  EXPECT_EQ(ListAll(*storage), (Paths{"/d/", "/d/b", "/e/", "/e/f", "/g/"}));
}

}  // namespace
}  // namespace lumeris::filestorage
