/*
 * Has Python write an archive with a directory, a file, a link and a member from Windows, and
 * checks how each is described and read. Then it damages the same file in two ways, to see which
 * step fails.
 */
#include "base/zip/zip.h"

#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/zip/testkit/write.h"

namespace lumeris::zip {
namespace {

Result<std::string> ContentOf(const Archive& archive, size_t index) {
  const std::unique_ptr<io::Reader> content = TRY(archive.Read(index));
  return io::ReadAll(*content);
}

TEST(Zip, ReadsWhatOthersWrite) {
  const lumeris::testkit::TempFolder folder;
  const std::string path = folder / "a.zip";
  testkit::Write(path, {{"x/", "", 040755},
                        {"x/run", std::string(300000, 'r'), 0100750},
                        {"../link", "run", 0120777},
                        {"windows", "w", 0}});

  const Archive archive = MUST(Archive::Open(MUST(os::File::Open(path))));
  const std::vector<Member>& members = archive.Members();
  ASSERT_EQ(members.size(), 4);
  EXPECT_EQ(members[0].Kind, Member::Type::Directory);
  EXPECT_EQ(members[1].Kind, Member::Type::File);
  EXPECT_EQ(members[1].Permissions, 0750U);
  EXPECT_EQ(members[2].Name, "../link");
  EXPECT_EQ(members[2].Kind, Member::Type::Link);
  EXPECT_EQ(members[3].Permissions, 0U);
  EXPECT_EQ(MUST(ContentOf(archive, 1)).size(), 300000);
  EXPECT_EQ(MUST(ContentOf(archive, 2)), "run");

  std::string damaged = MUST(os::ReadFile(path));
  // The first match is in the member's local header, directly before its data. The name has 5
  // bytes, so this flips a bit in byte 15 of the compressed data. The directory at the end is
  // intact: opening works and reading fails.
  damaged[damaged.find("x/run") + 20] ^= 1;
  folder.Write("a.zip", damaged);
  EXPECT_FALSE(ContentOf(MUST(Archive::Open(MUST(os::File::Open(path)))), 1));
  // The directory is at the end of an archive, so half a file cannot even be opened.
  folder.Write("a.zip", damaged.substr(0, damaged.size() / 2));
  EXPECT_FAILS(Archive::Open(MUST(os::File::Open(path))), testing::StartsWith("zip: "));
}

}  // namespace
}  // namespace lumeris::zip
