/*
 * Tests the bucket that keeps objects as files in a directory, both through the `Bucket` interface
 * and by planting files and links behind its back. Each test has a temporary folder of its own,
 * with the bucket one level down, so that files beside the bucket can show whether a key or a link
 * leads out of it. The last test runs several writers on one bucket.
 */
#include <unistd.h>

#include <thread>

#include "base/crypto/hash.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "pkg/infra/filestorage/bucket.h"

namespace lumeris::filestorage {
namespace {

using Keys = std::vector<std::string>;

class DirectoryBucketTest : public testing::Test {
 protected:
  DirectoryBucketTest() {
    // Opening resolves the real path, which fails for a missing directory.
    MUST(os::MakeDirectories(directory));
    bucket = MUST(OpenDirectoryBucket(directory));
  }

  Keys List(std::string_view prefix) {
    Keys keys;
    for (const BucketEntry& entry : MUST(bucket->List(ctx, prefix))) {
      // Callers tell directories by the flag or by the closing "/", so the two must agree.
      EXPECT_EQ(entry.IsDirectory, entry.Key.ends_with('/'));
      keys.push_back(entry.Key);
    }
    return keys;
  }

  const Context ctx;
  const testkit::TempFolder around;
  const std::string directory = around / "bucket";
  std::unique_ptr<Bucket> bucket;
};

TEST_F(DirectoryBucketTest, OpensOnlyADirectory) {
  EXPECT_FAILS(OpenDirectoryBucket(around / "missing"), os::ErrNotExist);
  EXPECT_FAILS(OpenDirectoryBucket(around.Write("file", "")), testing::HasSubstr("not a directory"));
}

TEST_F(DirectoryBucketTest, ListsInByteOrderWithoutItsOwnFilesOrEmptyDirectories) {
  // Common file systems allow 255 bytes for a name. Nothing could be appended to this one, so the
  // sidecar and the drafts need names that do not contain it.
  const std::string longest(255, 'n');
  for (const std::string& key : Keys{"a0", "a/x/y", "a.txt", "B", longest}) {
    ASSERT_OK(bucket->WriteAll(ctx, key, "", {}));
  }
  // This directory holds only a draft and no object, so "crashed/" must not be listed.
  around.Write("bucket/crashed/deep/~bucket.draft.tmp", "");
  // In bytes "." comes before "/" and "/" before "0", so the directory a falls between "a.txt" and
  // "a0".
  EXPECT_EQ(List(""), (Keys{"B", "a.txt", "a/", "a0", longest}));
  EXPECT_EQ(List("a/"), Keys{"a/x/"});
  EXPECT_EQ(List("a0/"), Keys());
  // A name of 256 bytes makes the system report that it is too long, which counts as missing and
  // not as a failure.
  EXPECT_FAILS(bucket->Attributes(ctx, longest + "n"), ErrObjectNotFound);
}

TEST_F(DirectoryBucketTest, ARewriteKeepsOnlyTheTimeOfCreation) {
  ASSERT_OK(bucket->WriteAll(ctx, "f", "text", {{"a", "1"}}));
  const ObjectAttributes first = MUST(bucket->Attributes(ctx, "f"));
  // The key has no extension to go by, so the sniffed type is recorded.
  EXPECT_EQ(first.ContentType, "text/plain; charset=utf-8");
  EXPECT_EQ(first.Created, first.Modified);

  // One leading "/" is dropped, so this is the same object as "f".
  ASSERT_OK(bucket->WriteAll(ctx, "/f", "GIF89a", {{"b", "2"}}));
  // A second bucket on the same directory has nothing in memory, so all it reports was read from
  // disk.
  const ObjectAttributes second = MUST(MUST(OpenDirectoryBucket(directory))->Attributes(ctx, "f"));
  EXPECT_EQ(second.ContentType, "image/gif");
  EXPECT_EQ(second.Metadata, (ObjectMetadata{{"b", "2"}}));
  EXPECT_EQ(second.Size, 6);
  EXPECT_EQ(second.Created, first.Created);
}

TEST_F(DirectoryBucketTest, LeavesNothingBehind) {
  ASSERT_OK(bucket->WriteAll(ctx, "a/b/f", "", {}));
  // Here the name is taken by a directory. A draft left in "a" by this failed write would keep "a"
  // from being removed below.
  EXPECT_FALSE(bucket->WriteAll(ctx, "a/b", "", {}));
  EXPECT_FALSE(bucket->WriteAll(ctx, "a/b/f/g", "", {}));
  EXPECT_FAILS(bucket->Delete(ctx, "a/b"), ErrObjectNotFound);
  // Removes the object and its sidecar, then the emptied "a/b" and "a", and stops at the bucket's
  // own directory.
  ASSERT_OK(bucket->Delete(ctx, "a/b/f"));
  EXPECT_THAT(MUST(os::ReadDirectory(directory)), testing::IsEmpty());
}

TEST_F(DirectoryBucketTest, NoKeyLeavesTheDirectory) {
  // The text has the form of a sidecar, so its metadata would turn up in an object if a link to it
  // were followed.
  const std::string secret = around.Write("outside/secret", R"({"metadata":{"leaked":"yes"}})");
  // The secret's path is absolute; with another "/" before it, an empty name remains after the
  // first is dropped. The last key needs its length given, or it would end at the zero byte.
  for (const std::string& key : Keys{"../outside/secret", "/../outside/secret", "a/../../outside/secret", "/" + secret,
                                     "./a", "a//b", "~bucket.x", std::string("a\0b", 3)}) {
    SCOPED_TRACE(key);
    EXPECT_FAILS(bucket->ReadAll(ctx, key), ErrInvalidKey);
    EXPECT_FAILS(bucket->Attributes(ctx, key), ErrInvalidKey);
    EXPECT_FAILS(bucket->WriteAll(ctx, key, "changed", {}), ErrInvalidKey);
    EXPECT_FAILS(bucket->Delete(ctx, key), ErrInvalidKey);
    EXPECT_FAILS(bucket->List(ctx, key + "/"), ErrInvalidKey);
  }

  // Links, as a cloned repository may bring them.
  const auto link = [&](const std::string& target, const std::string& name) {
    ASSERT_EQ(symlink(target.c_str(), (directory + "/" + name).c_str()), 0);
  };
  link(around / "outside", "folder");
  link(secret, "file");
  // Bears the exact name of the sidecar for "plain", which is then read as if it had none.
  link(secret, "~bucket." + crypto::Sha1Hex("plain") + ".json");
  around.Write("bucket/plain", "");
  EXPECT_EQ(List(""), Keys{"plain"});
  EXPECT_EQ(List("folder/"), Keys());
  EXPECT_EQ(MUST(bucket->Attributes(ctx, "plain")).Metadata, ObjectMetadata());
  // With its single leading "/" dropped, the secret's absolute path is a valid key, but one looked
  // up below the bucket, where nothing has it.
  for (const std::string& key : Keys{"folder/secret", "file", secret}) {
    EXPECT_FAILS(bucket->ReadAll(ctx, key), ErrObjectNotFound);
    EXPECT_FAILS(bucket->Delete(ctx, key), ErrObjectNotFound);
  }
  EXPECT_FAILS(bucket->WriteAll(ctx, "folder/secret", "changed", {}), testing::HasSubstr("not a directory"));
  // Publishing replaces the link itself and leaves the file it points to alone.
  EXPECT_OK(bucket->WriteAll(ctx, "file", "changed", {}));
  EXPECT_THAT(MUST(os::ReadFile(secret)), testing::HasSubstr("leaked"));
}

TEST_F(DirectoryBucketTest, SimultaneousWritesReplaceEachOtherWhole) {
  const auto write = [&](size_t size) {
    return bucket->WriteAll(ctx, "shared", std::string(size, 'x'), {{"size", std::to_string(size)}});
  };
  // The object must exist before the threads start, as each reads it straight after its own write.
  ASSERT_OK(write(10'000));
  std::vector<std::jthread> writers;
  for (size_t number = 1; number <= 4; ++number) {
    // The number is copied because the loop changes it. The other captures outlive the threads,
    // which are joined when `writers` is destroyed, before anything declared above it.
    writers.emplace_back([&, number] {
      // Its directory comes and goes with the objects of all writers.
      const std::string own = "busy/" + std::to_string(number);
      for (int round = 0; round < 15; ++round) {
        EXPECT_OK(write(number * 10'000));
        const BucketObject object = MUST(bucket->ReadAll(ctx, "shared"));
        EXPECT_THAT(object.Data.size(), testing::AnyOf(10'000, 20'000, 30'000, 40'000));
        // The size in the metadata comes from the sidecar and the length from the object's file.
        // They match only if both belong to the same write.
        EXPECT_EQ(object.Attributes.Metadata.at("size"), std::to_string(object.Data.size()));
        const ObjectAttributes attributes = MUST(bucket->Attributes(ctx, "shared"));
        EXPECT_EQ(attributes.Metadata.at("size"), std::to_string(attributes.Size));
        EXPECT_OK(bucket->WriteAll(ctx, own, "", {}));
        EXPECT_OK(bucket->Delete(ctx, own));
        EXPECT_OK(bucket->List(ctx, "busy/"));
      }
    });
  }
}

}  // namespace
}  // namespace lumeris::filestorage
