/*
 * Makes zip archives for tests by handing their members as JSON to a Python script, which writes
 * them with the zipfile module. A script that fails ends in errors::Fail with its output.
 */
#include "base/zip/testkit/write.h"

#include "base/errors/error.h"
#include "base/json/json.h"
#include "base/testkit/process.h"

namespace lumeris::zip::testkit {
namespace {

// The upper 16 bits of the attributes hold the Unix mode, and system 3 tells readers to look
// there. Mode 0 gives system 0 and the DOS archive bit, 32, instead.
constexpr const char* Script = R"(
import json, sys, zipfile
for path, members in json.load(sys.stdin).items():
    with zipfile.ZipFile(path, "w") as archive:
        for name, content, mode in members:
            member = zipfile.ZipInfo(name)
            member.create_system = 3 if mode else 0
            member.external_attr = mode << 16 if mode else 32
            member.compress_type = zipfile.ZIP_DEFLATED
            archive.writestr(member, content)
)";

}  // namespace

void Write(const std::string& path, const std::vector<Entry>& entries) {
  Write(std::map<std::string, std::vector<Entry>>{{path, entries}});
}

void Write(const std::map<std::string, std::vector<Entry>>& archives) {
  std::map<std::string, std::vector<std::vector<json::Value>>> members;
  for (const auto& [path, entries] : archives) {
    for (const Entry& entry : entries) {
      // The script unpacks name, content and mode in this order. A path without entries never gets
      // into the map, so no archive is made for it.
      members[path].push_back({entry.Name, entry.Content, int64_t{entry.Mode}});
    }
  }
  const lumeris::testkit::Outcome made =
      lumeris::testkit::Run({.Arguments = {"python3", "-c", Script}, .Input = MUST(json::Marshal(members))});
  if (made.Status != 0) {
    errors::Fail("zipfile: %s", made.Output);
  }
}

}  // namespace lumeris::zip::testkit
