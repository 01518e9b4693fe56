#pragma once

#include <memory>
#include <optional>
#include <shared_mutex>
#include <string>

#include "pkg/infra/log/log.h"
#include "pkg/registry/registry.h"

namespace lumeris::setting {
struct Cfg;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::updatechecker {

/// Learns whether there is a newer version of the server, from a document like {"stable":"9.2.1","testing":"9.3.0-b1"}.
/// A pre-release build looks at "testing". A check that fails leaves the result as it was. Safe to ask from any task.
class ZephrinService final : public registry::BackgroundService, public registry::CanBeDisabled {
 public:
  /// Without an address it is disabled.
  ZephrinService(const setting::Cfg& cfg, tasks::Clock& clock, std::string documentURL);

  bool IsDisabled() const override { return !enabled; }

  /// Checks at once, and every ten minutes.
  Result<> Run(const Context& ctx) override;

  void CheckForUpdates(const Context& ctx);

  /// False and empty until a check has succeeded.
  bool UpdateAvailable() const;
  std::string LatestVersion() const;

 private:
  /// Logs why, when there is none.
  std::optional<std::string> FetchLatestVersion(const Context& ctx) const;

  const std::string documentURL;
  const bool enabled;
  const std::string zephrinVersion;
  tasks::Clock& clock;
  const log::Logger logger = log::New("zephrin.update.checker");

  mutable std::shared_mutex mutex;
  bool hasUpdate = false;
  std::string latestVersion;
};

std::unique_ptr<ZephrinService> ProvideZephrinService(const setting::Cfg& cfg, tasks::Clock& clock,
                                                      std::string documentURL);

}  // namespace lumeris::updatechecker
