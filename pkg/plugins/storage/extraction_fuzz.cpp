#include <cstdint>

#include "base/crypto/hash.h"
#include "base/os/file.h"
#include "base/testkit/sandbox.h"
#include "base/text/byte_order.h"
#include "base/text/strings.h"
#include "base/zip/zip.h"
#include "pkg/plugins/storage/fs.h"

namespace lumeris::plugins::storage {
namespace {

std::string Number(uint64_t value, int bytes) {
  std::string number;
  for (int byte = 0; byte < bytes; ++byte) {
    number += static_cast<char>(value >> (8 * byte));
  }
  return number;
}

/// An archive with a member for each line: its type ("l" for a link, "d" for a folder, else a file), its name, a space
/// and its content.
std::string ArchiveOf(std::string_view lines) {
  std::string archive;
  std::string directory;
  uint32_t count = 0;
  for (const std::string_view line : text::SplitViews(lines, "\n")) {
    if (line.empty() || count == 100) {
      continue;
    }
    const text::Halves member = text::Cut(line.substr(1), " ");
    const uint32_t mode = line[0] == 'l' ? 0120777 : line[0] == 'd' ? 040755 : 0100644;
    const uint32_t size = member.After.size();
    const std::string common =
        text::Concat(Number(20, 2), Number(0, 8), Number(crypto::Crc32(member.After), 4), Number(size, 4),
                     Number(size, 4), Number(member.Before.size(), 2), Number(0, 2));
    directory += text::Concat("PK\x01\x02", Number(0x0314, 2), common, Number(0, 6), Number(mode << 16, 4),
                              Number(archive.size(), 4), member.Before);
    archive += text::Concat("PK\x03\x04", common, member.Before, member.After);
    ++count;
  }
  const std::string end = text::Concat("PK\x05\x06", Number(0, 4), Number(count, 2), Number(count, 2),
                                       Number(directory.size(), 4), Number(archive.size(), 4), Number(0, 2));
  return archive + directory + end;
}

void Install(const std::string& content) {
  const lumeris::testkit::TempFolder folder;
  folder.Write("plugins/other/plugin.json", "other");
  folder.Write("outside/kept", "kept");
  const Result<zip::Archive> archive = zip::Archive::Open(MUST(os::File::Open(folder.Write("a.zip", content))));
  if (!archive) {
    return;
  }
  const FS storage(folder / "plugins", log::New("installer.fs"));
  const Result<ExtractedPluginArchive> added = storage.Add("acme", *archive);
  if (MUST(os::ReadNames(folder.Path())).size() != 3 || MUST(os::ReadNames(folder / "outside")).size() != 1 ||
      MUST(os::ReadFile(folder / "outside/kept")) != "kept") {
    errors::Fail("something was written outside");
  }
  if (!added && MUST(os::ReadFile(folder / "plugins/other/plugin.json")) != "other") {
    errors::Fail("another plug-in was changed");
  }
}

}  // namespace
}  // namespace lumeris::plugins::storage

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris::plugins::storage;
  const std::string input(reinterpret_cast<const char*>(data), size);
  Install(input);
  Install(ArchiveOf(input));
  return 0;
}
