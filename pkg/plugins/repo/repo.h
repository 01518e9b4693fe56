#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/http/client.h"
#include "base/zip/zip.h"
#include "pkg/infra/log/log.h"
#include "pkg/plugins/installer.h"
#include "pkg/plugins/repo/errors.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::plugins::repo {

struct PluginDownloadOptions {
  std::string PluginZipURL;
  std::string Version;
  std::string Checksum;  ///< SHA-256 in lower-case hexadecimal digits, or "" for none.
};

/// The repository from which plug-ins are installed: it tells which versions there are, and has their archives. The
/// caller's going away ends no call, and a download that breaks off, or of which nothing comes for a minute, is begun
/// anew once. Safe to use from any thread.
class Manager {
 public:
  /// `skipVerifyTLS` accepts any certificate.
  Manager(std::string baseURL, bool skipVerifyTLS, log::Logger logger, tasks::Clock& clock);

  /// An empty version is the first that fits this system. Errors: `ErrVersionUnsupported`, `ErrVersionNotFound`.
  Result<PluginDownloadOptions> GetPluginDownloadOptions(const Context& ctx, std::string_view pluginID,
                                                         std::string_view version, const CompatOpts& options) const;

  Result<zip::Archive> GetPluginArchive(const Context& ctx, std::string_view pluginID, std::string_view version,
                                        const CompatOpts& options) const;

  /// The address may also be the path of a local file, which is taken as it is. Without a checksum nothing is compared.
  Result<zip::Archive> GetPluginArchiveByURL(const Context& ctx, const std::string& pluginZipURL,
                                             std::string_view checksum, const CompatOpts& options) const;

 private:
  /// Returns the body.
  Result<std::unique_ptr<io::Reader>> Get(const Context& ctx, Duration timeout, std::string_view address,
                                          const CompatOpts& options) const;
  Result<> Download(const Context& ctx, const std::string& address, std::string_view checksum,
                    const CompatOpts& options, os::File& target) const;

  const std::string baseURL;
  const log::Logger logger;
  tasks::Clock& clock;
  const http::Sender transport;
};

}  // namespace lumeris::plugins::repo
