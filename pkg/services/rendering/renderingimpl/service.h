#pragma once

#include <atomic>
#include <shared_mutex>

#include "pkg/registry/registry.h"
#include "pkg/services/rendering/renderingimpl/back_end.h"
#include "pkg/services/rendering/renderingimpl/keys.h"

// clang-format off
namespace lumeris {
namespace metrics { class Catalogue; }
namespace plugins { class Plugin; class RendererManager; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::rendering {

class RemoteRenderer;

/// `Run` chooses the renderer: the server that the settings name, or else the installed plug-in. Until then, and for a
/// plug-in that comes later, there is none.
class RenderingService final : public Service, public registry::BackgroundService {
 public:
  struct Dependencies {
    const setting::Cfg& Cfg;
    tasks::Clock& Clock;
    metrics::Catalogue& Metrics;
    remotecache::RemoteCache& RemoteCache;
    const plugins::RendererManager& RendererPluginManager;
  };

  /// Makes the folders for the files.
  static Result<std::unique_ptr<RenderingService>> New(const Dependencies& dependencies);

  Result<> Run(const Context& ctx) override;

  Result<RenderResult> Render(const Context& ctx, const Opts& options) override;
  Result<RenderResult> Render(const Context& ctx, const Opts& options, Session& session) override;
  Result<RenderCSVResult> RenderCSV(const Context& ctx, const CSVOpts& options, Session* session) override;
  Result<RenderResult> RenderErrorImage(std::string_view theme, const Error& error) override;
  Result<std::unique_ptr<Session>> CreateRenderingSession(const Context& ctx, const AuthOpts& user,
                                                          const SessionOpts& options) override;
  std::optional<RenderUser> GetRenderUser(const Context& ctx, std::string_view key) override;
  bool IsAvailable(const Context& ctx) const override;
  std::string Version() const override;
  Result<CapabilitySupportRequestResult> HasCapability(const Context& ctx, const CapabilityName& name) const override;
  Result<SanitizeSVGResponse> SanitizeSVG(const Context& ctx, const SanitizeSVGRequest& request) override;

 private:
  class InProgress;

  RenderingService(const Dependencies& dependencies, Callback callback);

  Result<> RunRemote(const Context& ctx);
  Result<> RunPlugin(const Context& ctx, const std::shared_ptr<plugins::Plugin>& plugin);
  void FetchFirstVersion(const Context& ctx, const RemoteRenderer& renderer);
  void RefreshVersion(const Context& ctx, const RemoteRenderer& renderer);
  void SetVersion(std::string newVersion);

  /// Null when there is none to work with.
  const BackEnd* Renderer(const Context& ctx) const;
  void Use(std::unique_ptr<const BackEnd> renderer, const Context& ctx);

  /// Hands `work` a context that also ends with `Run`: a silent renderer must not hold up the server's end.
  template <class Work>
  auto WhileRunning(const Context& ctx, const Work& work) const;

  Result<RenderResult> RenderImage(const Context& ctx, Opts options, RenderKeyProvider& keyProvider);
  Result<RenderCSVResult> RenderCSVFile(const Context& ctx, const CSVOpts& options, RenderKeyProvider& keyProvider);
  template <class Outcome>
  Outcome Measured(std::string_view type, Instant start, Outcome outcome) const;
  RenderResult Placeholder(std::string_view name) const;

  const Dependencies services;
  const Callback callback;
  const log::Logger logger = log::New("rendering");
  const RenderKeys keys;
  PerRequestRenderKeyProvider perRequestKeys{keys};
  std::atomic<int32_t> inProgressCount = 0;

  std::unique_ptr<const BackEnd> chosen;
  Context running;                                ///< That of `Run`.
  std::atomic<const BackEnd*> backEnd = nullptr;  ///< `chosen`, once `Run` has set that and `running`.

  mutable std::shared_mutex versionMutex;
  std::string version;
};

}  // namespace lumeris::rendering
