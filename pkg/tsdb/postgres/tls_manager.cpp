/*
 * Turns a data source's TLS options into the mode and certificate paths that a connection is
 * given. GetTLSSettings either checks the paths that were configured or, for "file-content",
 * derives a folder from the data source and has WriteCertFiles fill it through WriteCertFile. The
 * map `written`, guarded by the mutex, remembers which settings are on disk, so files are
 * rewritten only for newer ones.
 */
#include "pkg/tsdb/postgres/tls_manager.h"

#include "base/os/staged_file.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/infra/fs/exists.h"

namespace lumeris::postgres {

Result<TLSSettings> TLSManager::GetTLSSettings(const sqleng::DataSourceInfo& info) {
  const sqleng::JsonData& json = info.JsonData;
  if (json.Mode == "disable") {
    logger.Debug("Postgres TLS/SSL is disabled");
    return TLSSettings{.Mode = json.Mode};
  }
  // An empty mode would let libpq fall back to plain text.
  const std::string mode = json.Mode.empty() ? "require" : json.Mode;
  logger.Debug("Postgres TLS/SSL is enabled", "tlsMode", mode);

  if (json.ConfigurationMethod == "file-content") {
    // The UID alone is unique only within an organisation.
    const std::string name = text::Format("%d-%sgeneratedTLSCerts", info.ID, info.UID);
    // A slash would turn the one folder into nested ones. With ID 7 and UID "ab" the name is
    // "7-abgeneratedTLSCerts".
    if (name.contains('/')) {
      return errors::Format("the data source's UID %q can't name a folder for its certificates", info.UID);
    }
    const std::string folder = path::Join(dataPath, "tls", name);
    TLSSettings settings{mode, path::Join(folder, "root.crt"), path::Join(folder, "client.crt"),
                         path::Join(folder, "client.key")};
    TRY(WriteCertFiles(info, folder, settings));
    return settings;
  }

  // Empty paths are left out of the check and passed on as they are.
  for (const std::string& path : {json.RootCertFile, json.CertFile, json.CertKeyFile}) {
    if (!path.empty() && !TRY(fs::Exists(path))) {
      return errors::Format("certificate file %q doesn't exist", path);
    }
  }
  return TLSSettings{mode, json.RootCertFile, json.CertFile, json.CertKeyFile};
}

Result<> TLSManager::WriteCertFiles(const sqleng::DataSourceInfo& info, const std::string& folder,
                                    const TLSSettings& settings) {
  {
    // A request that began before the last change brings older settings.
    const std::lock_guard lock(mutex);
    // If the files date from 10:05, settings of 10:05 or 10:00 leave them alone.
    if (const auto found = written.find(info.ID); found != written.end() && found->second >= info.Updated) {
      return {};
    }
  }
  logger.Debug("Writing TLS certificate files to disk");
  const std::string root = info.SecureValue("tlsCACert");
  const std::string certificate = info.SecureValue("tlsClientCert");
  const std::string key = info.SecureValue("tlsClientKey");
  if (root.empty() && certificate.empty() && key.empty()) {
    logger.Debug("No TLS/SSL certificates provided");
  }
  TRY(os::MakeDirectories(folder, 0700));
  TRY(WriteCertFile(root, settings.RootCertFile));
  TRY(WriteCertFile(certificate, settings.CertFile));
  TRY(WriteCertFile(key, settings.CertKeyFile));
  // Reached only when all three files have been dealt with, so after a failure the next call tries
  // again. The lock is for calls about other data sources, which share the map.
  const std::lock_guard lock(mutex);
  written[info.ID] = info.Updated;
  return {};
}

Result<> TLSManager::WriteCertFile(std::string_view content, const std::string& path) const {
  // Content of nothing but white space counts as empty, and removes the file that earlier settings
  // left.
  content = text::TrimSpace(content);
  if (content.empty()) {
    logger.Debug("Deleting cert file since no content is provided", "path", path);
    if (TRY(fs::Exists(path))) {
      TRY_OR(os::Remove(path), errors::Format("failed to remove %q: %w", path, error));
    }
    return {};
  }
  logger.Debug("Writing cert file", "path", path);
  // Queries that had begun may be connecting, and must not find half a file.
  return os::ReplaceFile(path, content, {.Permissions = 0600, .Name = text::Concat(path::Base(path), ".new")});
}

}  // namespace lumeris::postgres
