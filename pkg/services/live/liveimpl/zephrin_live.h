#pragma once

#include <memory>

#include "pkg/registry/registry.h"
#include "pkg/services/live/live.h"
#include "pkg/services/live/liveimpl/decisions.h"
#include "pkg/services/live/liveimpl/origins.h"
#include "pkg/services/live/liveimpl/usage.h"

// clang-format off
namespace lumeris {
namespace managedstream { class Runner; }
namespace runstream { class Manager; }
namespace survey { class Caller; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::live {

class ZephrinLive final : public Service, public registry::BackgroundService {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    tasks::Clock& Clock;
    hub::Node& Node;
    managedstream::Runner& ManagedStreams;
    runstream::Manager& PluginStreams;
    live::Decisions& Decisions;
    usagestats::Service& UsageStats;
    survey::Caller* Surveys = nullptr;  ///< Null for a server alone.
  };

  /// Fails when the settings are malformed.
  static Result<std::unique_ptr<ZephrinLive>> New(const Services& services);
  /// Sends all clients away, as the end of `Run` does.
  ~ZephrinLive() override { Close(); }

  bool AllowsOrigin(const http::Request& request) const override { return origins.Allows(request); }
  void Connect(http::ResponseWriter& writer, const http::Request& request, const user::SignedInUser& user) override;
  Result<> Publish(const Context& ctx, const user::SignedInUser& user, std::string_view channel,
                   std::string data) override;
  Result<std::vector<managedstream::ManagedChannel>> ListChannels(const Context& ctx, int64_t orgID) override;
  void HandleDatasourceUpdate(int64_t orgID, std::string_view uid) override;
  void HandleDatasourceDelete(int64_t orgID, std::string_view uid) override;

  /// Takes samples for the usage statistics. At the end it sends all clients away.
  Result<> Run(const Context& ctx) override;

 private:
  ZephrinLive(const Services& services, Origins origins);

  void Close();

  const Services services;
  const Origins origins;
  UsageStats usage;
  const log::Logger logger = log::New("live");
};

}  // namespace lumeris::live
