#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/http/client.h"
#include "pkg/plugins/repo/protocol.h"

namespace lumeris::cli::services {

inline constexpr errors::Named ErrNotFound{"404 not found error"};

/// The payload of the repository's own refusal.
struct BadRequestError {
  std::string Message;  ///< May be empty.
  std::string Status;   ///< "400 Bad Request"

  std::string Text() const;
};

/// The answer that lists all plug-ins.
struct PluginRepo {
  std::vector<plugins::repo::Plugin> Plugins;
};
RECORD(PluginRepo);

struct ClientOptions {
  std::string Version;    ///< The product's.
  bool Insecure = false;  ///< Any certificate is good.
  bool Debug = false;
};

/// Asks a plug-in repository what there is.
class CatalogPortalClient {
 public:
  explicit CatalogPortalClient(ClientOptions options);

  Result<plugins::repo::Plugin> GetPlugin(std::string_view pluginID, std::string_view repoURL) const;
  Result<PluginRepo> ListAllPlugins(std::string_view repoURL) const;

  /// Writes an archive to `target`. `url` may also be the path of a local file. Without a checksum any archive is good.
  Result<> DownloadFile(os::File& target, const std::string& url, std::string_view checksum) const;

 private:
  Result<std::unique_ptr<io::Reader>> SendRequest(const Context& ctx, Duration timeout, const url::URL& address) const;
  Result<std::string> SendRequestGetBytes(std::string_view repoURL, std::string_view path) const;

  const ClientOptions options;
  const http::Sender transport;
};

}  // namespace lumeris::cli::services
