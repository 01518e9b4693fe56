/*
 * Renders pages to images and CSV files and sanitizes SVGs through one back end, which `Run` picks
 * and publishes in an atomic pointer. A render passes the concurrency limit, looks up the back
 * end, gets a key for the browser, is counted while it works, and ends early if `Run` does. Its
 * outcome and duration then go to the metrics. `Run` also keeps the renderer's version up to date,
 * and that version decides which capabilities the service reports.
 */
#include "pkg/services/rendering/renderingimpl/service.h"

#include <algorithm>
#include <cmath>
#include <mutex>

#include "base/os/file.h"
#include "base/semver/version.h"
#include "base/tasks/ticker.h"
#include "base/tasks/wait.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "base/url/url.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/middleware/logger.h"
#include "pkg/plugins/plugin.h"
#include "pkg/plugins/renderer_manager.h"
#include "pkg/services/rendering/renderingimpl/plugin_renderer.h"
#include "pkg/services/rendering/renderingimpl/remote_renderer.h"
#include "pkg/setting/cfg.h"

namespace lumeris::rendering {
namespace {

// Serves both as the pause between version checks and as the time limit of one version request.
constexpr Duration RefreshInterval = 15min;

struct Capability {
  // Refers to the name without copying it, so the name must outlive the table.
  const CapabilityName& Name;
  std::string_view Since;
};

// A name that isn't listed gives `ErrUnknownCapability`. `Since` has to be a full semantic
// version, because `HasCapability` parses it with `MUST`.
const Capability Capabilities[] = {
    {FullHeightImages, "3.4.0"},
    {ScalingDownImages, "3.4.0"},
    {SvgSanitization, "3.5.0"},
};

// Tells the renderer's browser where to find this server. A remote renderer gets the configured
// callback address, and its domain is the host without the port: `console.example:8080` gives
// `console.example`. A plug-in gets an address made from the listening settings.
Result<Callback> CallbackOf(const setting::Cfg& cfg) {
  if (!cfg.RendererUrl.empty()) {
    const url::URL address = TRY(url::Parse(cfg.RendererCallbackUrl));
    return Callback{.Domain = std::string(address.Hostname()), .Root = cfg.RendererCallbackUrl};
  }
  const std::string domain = cfg.HTTPAddr == "0.0.0.0" ? "localhost" : cfg.HTTPAddr;
  return Callback{.Domain = domain,
                  .Root = text::Concat(cfg.Protocol == setting::Scheme::HTTP2 ? "https" : String(cfg.Protocol), "://",
                                       domain, ":", cfg.HTTPPort, cfg.ServeFromSubPath ? cfg.AppSubURL : "", "/")};
}

template <class Options>
AuthOpts UserOf(const Options& options) {
  return {.OrgID = options.OrgID, .UserID = options.UserID, .OrgRole = options.OrgRole};
}

/// There are two sets of placeholders. The theme may come from a request, and so must not become part of a path.
std::string_view ThemeOf(std::string_view theme) {
  // Only an exact match counts: both an empty theme and `../light` give `dark`.
  return theme == "light" ? theme : "dark";
}

}  // namespace

/// Counts a render that the renderer is working on, and ends its key afterwards.
class RenderingService::InProgress {
 public:
  InProgress(RenderingService& service, const Context& ctx, const AuthOpts& user, RenderKeyProvider& keyProvider,
             const std::string& key)
      : service(service), ctx(ctx), user(user), keyProvider(keyProvider), key(key) {
    Count(1);
  }
  // A copy would count down twice and end the key twice.
  InProgress(const InProgress&) = delete;
  InProgress& operator=(const InProgress&) = delete;
  // Runs on each way out of a render, errors and time-outs included, so that a key made for one
  // request doesn't outlast it. A session's provider keeps its key here.
  ~InProgress() {
    Count(-1);
    keyProvider.AfterRequest(ctx, user, key);
  }

 private:
  void Count(int32_t change) const {
    // The atomic addition returns the new total, so the gauge needs no second read that could
    // already include another render's change.
    service.services.Metrics.RenderingQueueSize.Set(service.inProgressCount += change);
  }

  // `user` and `key` are locals of the render method. It declares this object after them, so they
  // still exist when the destructor uses them.
  RenderingService& service;
  const Context& ctx;
  const AuthOpts& user;
  RenderKeyProvider& keyProvider;
  const std::string& key;
};

Result<std::unique_ptr<RenderingService>> RenderingService::New(const Dependencies& dependencies) {
  const setting::Cfg& cfg = dependencies.Cfg;
  // Mode 0700 lets only the server's own account open the rendered files.
  TRY_OR(os::MakeDirectories(cfg.ImagesDir, 0700),
         errors::Format("failed to create images directory %q: %w", cfg.ImagesDir, error));
  TRY_OR(os::MakeDirectories(cfg.CSVsDir, 0700),
         errors::Format("failed to create CSVs directory %q: %w", cfg.CSVsDir, error));
  // The constructor is private, so `std::make_unique` can't call it. A callback address that can't
  // be parsed fails here, before there is a service.
  return std::unique_ptr<RenderingService>(new RenderingService(dependencies, TRY(CallbackOf(cfg))));
}

// `perRequestKeys` refers to `keys`, so the class has to declare `keys` first.
RenderingService::RenderingService(const Dependencies& dependencies, Callback callback)
    : services(dependencies), callback(std::move(callback)), keys(dependencies.RemoteCache) {}

// A configured server wins over an installed plug-in, which isn't even looked up then.
Result<> RenderingService::Run(const Context& ctx) {
  if (!services.Cfg.RendererUrl.empty()) {
    return RunRemote(ctx);
  }
  if (const std::shared_ptr<plugins::Plugin> plugin = services.RendererPluginManager.Renderer(ctx)) {
    return RunPlugin(ctx, plugin);
  }
  // Having no renderer is no error: `Run` returns at once, and renders get a placeholder or
  // `ErrRenderUnavailable`.
  logger.Debug("No image renderer found/installed.");
  return {};
}

Result<> RenderingService::RunRemote(const Context& ctx) {
  auto remote = std::make_unique<RemoteRenderer>(services.Cfg, callback, logger.New("renderer", "http"));
  // Taken before the move. The object stays where it is when its owner changes, so the reference
  // remains valid.
  const RemoteRenderer& renderer = *remote;
  // Comes before the version is known, so renders needn't wait for the retries below.
  Use(std::move(remote), ctx);
  // Starts before the first fetch, so the time spent on retries counts towards the first interval.
  tasks::Ticker ticker(services.Clock, RefreshInterval);
  FetchFirstVersion(ctx, renderer);
  while (ticker.Wait(ctx)) {
    RefreshVersion(ctx, renderer);
  }
  renderer.Logger.Debug("Lumeris is shutting down - stopping image-renderer version refresh");
  return {};
}

// Tries up to four times, pausing 15 s after a failure. If three tries fail at once and the fourth
// succeeds, the version is there after 45 s.
void RenderingService::FetchFirstVersion(const Context& ctx, const RemoteRenderer& renderer) {
  constexpr int Attempts = 4;
  Result<std::string> fetched;
  for (int attempt = 0; attempt < Attempts && !ctx.IsDone(); ++attempt) {
    fetched = renderer.GetVersion(ctx.WithTimeout(RefreshInterval));
    if (fetched) {
      break;
    }
    renderer.Logger.Info("Couldn't get remote renderer version, retrying", "err", fetched.Err(), "try", attempt);
    // The result doesn't matter, as the loop's condition checks `ctx` itself.
    tasks::Sleep(ctx, services.Clock, 15s).Ignore();
  }
  if (!fetched) {
    renderer.Logger.Info("Couldn't get remote renderer version", "err", fetched.Err());
  }
  // Without an answer the version is empty. `HasCapability` then reports `ErrInvalidPluginVersion`
  // until a refresh brings a version.
  SetVersion(fetched.Or(""));
  renderer.Logger.Info("Backend rendering via external http server", "version", Version());
}

// A failed request or an empty answer leaves the last known version in place.
void RenderingService::RefreshVersion(const Context& ctx, const RemoteRenderer& renderer) {
  const log::Logger& log = renderer.Logger;
  const std::string newVersion = TRY_OR(renderer.GetVersion(ctx.WithTimeout(RefreshInterval)),
                                        log.Info("Failed to refresh remote plugin version", "err", error));
  if (newVersion.empty()) {
    log.Debug("Received empty version when trying to refresh remote plugin version");
  } else if (const std::string current = Version(); current != newVersion) {
    log.Info("Updating remote plugin version", "currentVersion", current, "newVersion", newVersion);
    // Reading and writing take the lock separately, which is enough because only the task of `Run`
    // changes the version.
    SetVersion(newVersion);
  }
}

Result<> RenderingService::RunPlugin(const Context& ctx, const std::shared_ptr<plugins::Plugin>& plugin) {
  const log::Logger pluginLogger = logger.New("renderer", "plugin");
  // A plug-in that fails to start is not put to use, and the error ends `Run`.
  TRY(plugin->Start(ctx));
  Use(std::make_unique<PluginRenderer>(services.Cfg, callback, plugin, pluginLogger), ctx);
  // Must follow `Use`: `SanitizeSVG` takes a readable version as proof that `backEnd` is set.
  SetVersion(plugin->Info.Version);
  // Holds `Run` open until shutdown, as the log is to be removed only after the plug-in's working
  // time.
  std::ignore = tasks::WaitForEnd(ctx);

  // The log of the plug-in's browser. The signature doesn't cover it, so the next check would fail.
  const std::string debugLog = path::Join(plugin->PluginDir, "chrome-win/debug.log");
  if (os::Stat(debugLog)) {
    // A failure here is only logged and doesn't make `Run` fail.
    if (const Result<> removed = os::Remove(debugLog); !removed) {
      pluginLogger.Warn(
          "Couldn't remove debug.log file, the renderer plugin will not be able to pass the signature check until this "
          "file is deleted",
          "err", removed.Err());
    }
  }
  return {};
}

// `backEnd` is stored last, because readers take no lock: whoever loads a pointer from it also
// sees `chosen` and `running`. A second call would destroy a renderer that may be in use.
void RenderingService::Use(std::unique_ptr<const BackEnd> renderer, const Context& ctx) {
  chosen = std::move(renderer);
  running = ctx;
  backEnd = chosen.get();
}

// Needs `running`, so callers first make sure that `backEnd` is set. The return type is deduced,
// which is why the definition stands above its callers.
template <class Work>
auto RenderingService::WhileRunning(const Context& ctx, const Work& work) const {
  const CancelScope limited = ctx.WithCancel();
  // Declared after `limited` and so destroyed first: the callback is gone before the scope it
  // cancels.
  const Subscription end = running.OnDone([&] { limited.Cancel(); });
  return work(limited);
}

// Tells whether a renderer is configured or installed, not whether it answers or whether `Run` has
// taken it up.
bool RenderingService::IsAvailable(const Context& ctx) const {
  return !services.Cfg.RendererUrl.empty() || services.RendererPluginManager.Renderer(ctx) != nullptr;
}

// Also null while `Run` has yet to choose, so callers need a single check for both cases.
const BackEnd* RenderingService::Renderer(const Context& ctx) const {
  return IsAvailable(ctx) ? backEnd.load() : nullptr;
}

// Returns a copy, since a refresh may replace the string as soon as the lock is released.
std::string RenderingService::Version() const {
  const std::shared_lock lock(versionMutex);
  return version;
}

void RenderingService::SetVersion(std::string newVersion) {
  const std::lock_guard lock(versionMutex);
  version = std::move(newVersion);
}

Result<RenderResult> RenderingService::Render(const Context& ctx, const Opts& options) {
  // Taken in a statement of its own: C++ doesn't fix the order in which arguments are evaluated,
  // so as an argument it could be read after the render.
  const Instant start = services.Clock.Monotonic();
  return Measured("png", start, RenderImage(ctx, options, perRequestKeys));
}

Result<RenderResult> RenderingService::Render(const Context& ctx, const Opts& options, Session& session) {
  const Instant start = services.Clock.Monotonic();
  // The session itself provides the key, which therefore serves several renders.
  return Measured("png", start, RenderImage(ctx, options, session));
}

Result<RenderCSVResult> RenderingService::RenderCSV(const Context& ctx, const CSVOpts& options, Session* session) {
  const Instant start = services.Clock.Monotonic();
  // The two providers are of different types, so the cast to their common base gives the
  // conditional one type.
  RenderKeyProvider& keyProvider = session != nullptr ? static_cast<RenderKeyProvider&>(*session) : perRequestKeys;
  return Measured("csv", start, RenderCSVFile(ctx, options, keyProvider));
}

// Placeholders count as `success`, as they are results without an error. An error other than
// `ErrTimeout`, even an exceeded deadline of another kind, counts as `failure`.
template <class Outcome>
Outcome RenderingService::Measured(std::string_view type, Instant start, Outcome outcome) const {
  const std::string_view status = outcome.Ok() ? "success" : outcome.Is(ErrTimeout) ? "timeout" : "failure";
  services.Metrics.RenderingRequest.With({status, type}).Inc();
  services.Metrics.RenderingRequestDuration.With({status, type})
      .Observe(static_cast<double>(services.Clock.Since(start) / 1ms));
  return outcome;
}

// `limit_dark` becomes `public/img/rendering_limit_dark.png` below the home path. Whether the file
// exists isn't checked here.
RenderResult RenderingService::Placeholder(std::string_view name) const {
  return {.FilePath = path::Join(services.Cfg.HomePath, text::Concat("public/img/rendering_", name, ".png"))};
}

// Takes `options` by value because it may correct the scale factor.
Result<RenderResult> RenderingService::RenderImage(const Context& ctx, Opts options, RenderKeyProvider& keyProvider) {
  // The count doesn't include this render yet. With a limit of 1 and one render under way, 1 > 1
  // is false and this one starts; with a limit of 0 it is refused. A limit of -1 refuses even when
  // nothing runs.
  if (inProgressCount > options.ConcurrentLimit) {
    logger.Warn("Could not render image, hit the currency limit", "concurrencyLimit", options.ConcurrentLimit, "path",
                middleware::WithoutSecrets(options.Path));
    if (options.ErrorConcurrentLimitReached) {
      return ErrConcurrentLimitReached;
    }
    return Placeholder(text::Concat("limit_", ThemeOf(options.Theme)));
  }
  const BackEnd* renderer = Renderer(ctx);
  if (renderer == nullptr) {
    logger.Warn("Could not render image, no image renderer found/installed.");
    if (options.ErrorRenderUnavailable) {
      return ErrRenderUnavailable;
    }
    return Placeholder("plugin_not_installed");
  }
  renderer->Logger.Info("Rendering", "path", middleware::WithoutSecrets(options.Path));
  // Zero, NaN and infinity become 1; other values, such as 2.5, pass unchanged.
  if (!std::isfinite(options.DeviceScaleFactor) || options.DeviceScaleFactor == 0) {
    options.DeviceScaleFactor = 1;
  }
  const AuthOpts user = UserOf(options);
  // If there is no key, the method returns before anything is counted, so nothing has to be
  // undone.
  const std::string key = TRY(keyProvider.Get(ctx, user));
  // Needs a name: an unnamed temporary would end the key before the render starts.
  const InProgress counted(*this, ctx, user, keyProvider, key);
  return WhileRunning(ctx, [&](const Context& limited) { return renderer->Render(limited, key, options); });
}

// Takes the same steps as `RenderImage`, but has no placeholder to offer, so the limit and a
// missing renderer are errors here.
Result<RenderCSVResult> RenderingService::RenderCSVFile(const Context& ctx, const CSVOpts& options,
                                                        RenderKeyProvider& keyProvider) {
  if (inProgressCount > options.ConcurrentLimit) {
    return ErrConcurrentLimitReached;
  }
  const BackEnd* renderer = Renderer(ctx);
  if (renderer == nullptr) {
    return ErrRenderUnavailable;
  }
  renderer->Logger.Info("Rendering", "path", middleware::WithoutSecrets(options.Path));
  const AuthOpts user = UserOf(options);
  const std::string key = TRY(keyProvider.Get(ctx, user));
  const InProgress counted(*this, ctx, user, keyProvider, key);
  return WhileRunning(ctx, [&](const Context& limited) { return renderer->RenderCSV(limited, key, options); });
}

Result<RenderResult> RenderingService::RenderErrorImage(std::string_view theme, const Error& error) {
  // `Is` also finds an `ErrTimeout` that is wrapped in another error.
  const RenderResult image = Placeholder(text::Concat(error.Is(ErrTimeout) ? "timeout_" : "error_", ThemeOf(theme)));
  const Result<os::FileInfo> info = os::Stat(image.FilePath);
  // Only a missing file is reported. After other errors of `Stat` the path is still returned.
  if (info.Is(os::ErrNotExist)) {
    return info.Err();
  }
  return image;
}

Result<std::unique_ptr<Session>> RenderingService::CreateRenderingSession(const Context& ctx, const AuthOpts& user,
                                                                          const SessionOpts& options) {
  // The key is made before the session, so a failure leaves the caller with an error and no
  // session.
  std::string key = TRY(keys.Make(ctx, user, options.Expiry));
  return std::make_unique<LongLivedRenderKeyProvider>(keys, std::move(key), options);
}

std::optional<RenderUser> RenderingService::GetRenderUser(const Context& ctx, std::string_view key) {
  return keys.Find(ctx, key);
}

// Checks availability, then the name, then the version, so the error tells which of them is
// missing.
Result<CapabilitySupportRequestResult> RenderingService::HasCapability(const Context& ctx,
                                                                       const CapabilityName& name) const {
  if (!IsAvailable(ctx)) {
    return ErrRenderUnavailable;
  }
  const auto* const capability =
      std::ranges::find_if(Capabilities, [&](const Capability& each) { return each.Name == name; });
  if (capability == std::end(Capabilities)) {
    return ErrUnknownCapability;
  }
  // One copy serves both the parser and the log, even if a refresh comes in between.
  const std::string current = Version();
  // The details go to the log, and the caller gets just `ErrInvalidPluginVersion`. An empty
  // version ends up here too.
  const auto unreadable = [&](const Error& error) {
    logger.Error("Failed to parse plugin version", "version", current, "error", error);
    return Error(ErrInvalidPluginVersion);
  };
  const semver::Version parsed = TRY_OR(semver::Parse(current), unreadable(error));
  // The first version itself counts: for 3.4.0, a renderer of 3.4.0 passes and one of 3.3.9
  // doesn't.
  return CapabilitySupportRequestResult{.IsSupported = parsed >= MUST(semver::Parse(capability->Since)),
                                        .SemverConstraint = text::Concat(">= ", capability->Since)};
}

// Uses no render key and is neither counted against the limit nor measured in the metrics; its
// duration goes to the log.
Result<SanitizeSVGResponse> RenderingService::SanitizeSVG(const Context& ctx, const SanitizeSVGRequest& request) {
  const CapabilitySupportRequestResult capability = TRY(HasCapability(ctx, SvgSanitization));
  if (!capability.IsSupported) {
    return errors::Format("svg sanitization unsupported, requires image renderer version: %s",
                          capability.SemverConstraint);
  }
  const Instant start = services.Clock.Monotonic();
  // `HasCapability` has read a version, which there is only once a renderer was chosen.
  const BackEnd& renderer = *backEnd.load();
  Result<SanitizeSVGResponse> response =
      WhileRunning(ctx, [&](const Context& limited) { return renderer.SanitizeSVG(limited, request); });
  logger.Info("svg sanitization finished", "duration", services.Clock.Since(start), "filename", request.Filename,
              "isError", !response.Ok());
  return response;
}

}  // namespace lumeris::rendering
