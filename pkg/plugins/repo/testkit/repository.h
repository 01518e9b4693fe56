#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/http/testkit/nginx.h"
#include "base/testkit/sandbox.h"
#include "base/zip/testkit/write.h"

namespace lumeris::plugins::repo::testkit {

/// A plug-in repository of files, served by nginx.
class Repository {
 public:
  Repository();

  std::string URL() const { return "http://" + address + "/api"; }

  /// Sets what the repository tells about a plug-in: the JSON list of its versions.
  void Describe(const std::string& id, const std::string& versions) const;

  /// Sets what the repository tells about all plug-ins: a JSON list with an entry for each.
  void List(const std::string& plugins) const;

  /// Puts an archive there, and returns its digest.
  std::string Publish(const std::string& id, const std::string& version,
                      const std::vector<zip::testkit::Entry>& entries) const;

  /// The one version of a plug-in, with the digest of its archive.
  void Offer(const std::string& id, const std::string& version, const std::vector<zip::testkit::Entry>& entries) const;

  /// Each request so far: "GET /api/repo/acme 9.1 linux amd64 lumeris 9.1".
  std::vector<std::string> Requests() const;

 private:
  const lumeris::testkit::TempFolder folder;
  const std::string address = "127.0.0.1:" + std::to_string(lumeris::testkit::FreePort());
  const http::testkit::Nginx nginx;
};

}  // namespace lumeris::plugins::repo::testkit
