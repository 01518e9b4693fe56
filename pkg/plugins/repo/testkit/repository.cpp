#include "pkg/plugins/repo/testkit/repository.h"

#include "base/crypto/hash.h"
#include "base/os/file.h"
#include "base/text/strings.h"

namespace lumeris::plugins::repo::testkit {
namespace {

constexpr std::string_view Settings = R"(
log_format asked '$request_method $request_uri $http_zephrin_version $http_zephrin_os $http_zephrin_arch $http_user_agent';
server {
  listen %s;
  root files;
  access_log requests asked;
  error_page 404 /missing;
  location = /missing { internal; return 404 '{"message": "no such plugin"}'; }
  location = /api/repo { try_files /all =404; }
  location /api/repo/silent { return 410; }
  location /api/repo/plain { return 400 'what?'; }
  location /api/repo/broken { return 500; }
})";

}  // namespace

Repository::Repository() : nginx(folder, text::Format(Settings, address)) {}

void Repository::Describe(const std::string& id, const std::string& versions) const {
  folder.Write(text::Concat("files/api/repo/", id), text::Format(R"({"id": %q, "versions": %s})", id, versions));
}

void Repository::List(const std::string& plugins) const {
  folder.Write("files/all", text::Format(R"({"plugins": %s})", plugins));
}

std::string Repository::Publish(const std::string& id, const std::string& version,
                                const std::vector<zip::testkit::Entry>& entries) const {
  const std::string path = folder.Write(text::Format("files/api/%s/versions/%s/download", id, version), "");
  zip::testkit::Write(path, entries);
  return crypto::Sha256Hex(MUST(os::ReadFile(path)));
}

void Repository::Offer(const std::string& id, const std::string& version,
                       const std::vector<zip::testkit::Entry>& entries) const {
  Describe(id, text::Format(R"([{"version": %q, "arch": {"any": {"sha256": %q}}}])", version,
                            Publish(id, version, entries)));
}

std::vector<std::string> Repository::Requests() const {
  return text::Split(text::TrimSuffix(MUST(os::ReadFile(folder / "requests")), "\n"), "\n");
}

}  // namespace lumeris::plugins::repo::testkit
